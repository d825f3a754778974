#include "groups.h"

USES GROUPS::page(QPDFObjectHandle page)
{
    group(page);
    return 0;
}

// A mask is made of light, and so are the groups in it.
USES GROUPS::form(QPDFObjectHandle form, bool in_mask)
{
    if (!in_mask) group(form.getDict());
    return 0;
}

void GROUPS::group(QPDFObjectHandle owner)
{
    QPDFObjectHandle group = owner.getKey("/Group");
    if (!group.isDictionary() || !group.getKey("/S").isNameAndEquals("/Transparency")) return;
    QPDFObjectHandle space = group.getKey("/CS");
    if (!space.isNull() && !space.isNameAndEquals("/DeviceCMYK")) groups_.push_back(group);
}

bool GROUPS::change()
{
    for (QPDFObjectHandle& group : groups_) group.replaceKey("/CS", QPDFObjectHandle::newName("/DeviceCMYK"));
    return !groups_.empty();
}
