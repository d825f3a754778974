/*
 * Collects pictures that have a /Mask beside an /SMask stream, and in change() removes only the
 * /Mask.
 */
#include "double_masks.h"

USES DOUBLEMASKS::picture(QPDFObjectHandle picture)
{
    if (picture.isStream() && picture.getDict().getKey("/SMask").isStream() && picture.getDict().hasKey("/Mask"))
        pictures_.push_back(picture);
    return 0;
}

bool DOUBLEMASKS::change()
{
    for (QPDFObjectHandle& picture : pictures_) picture.getDict().removeKey("/Mask");
    return !pictures_.empty();
}
