/*
 * Collects pop-up annotations that have an /Open entry, whatever its value; change() then removes
 * the entry from each.
 */
#include "comment_windows.h"

USES COMMENTWINDOWS::annotation(QPDFObjectHandle annotation)
{
    if (annotation.getKey("/Subtype").isNameAndEquals("/Popup") && annotation.hasKey("/Open"))
        open_.push_back(annotation);
    return 0;
}

bool COMMENTWINDOWS::change()
{
    for (QPDFObjectHandle& window : open_) window.removeKey("/Open");
    return !open_.empty();
}
