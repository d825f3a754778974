#pragma once
// What printing and previews both ask about the colours of a page.

#include "kxlib/colour/plates.h"
#include "shared/render/pipeline/stage.h"

// That of the page's lines: the one that an earlier stage has left, else the driver's. Empty after logging.
std::optional<PAPERPROFILE> paperProfileOf(const RENDEROBJECT& page, PAGESETUP& pagesetup);

// Gives the request the stored curve of each of its colours. False after logging.
bool loadDotgainCurves(PLATESREQUEST& request);

// Screen printing takes a page of one plate. False after logging.
bool isSingleSeparation(const RENDEROBJECT& page);
