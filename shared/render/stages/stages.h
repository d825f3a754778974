#pragma once
// One Init a stage. Their order stands in tables.cpp.

#include "shared/render/pipeline/stage.h"

#define STAGE_INIT(NAME)                                                                                           \
    std::unique_ptr<RENDEROBJECT> NAME([[maybe_unused]] const RENDEROBJECT& producer, [[maybe_unused]] KXJOB& job, \
                                       [[maybe_unused]] PAGESETUP& pagesetup,                                      \
                                       [[maybe_unused]] std::unique_ptr<RENDEROBJECT> earlier)

STAGE_INIT(ifilterInit);       // pages of a document, through its input filter
STAGE_INIT(ovsepsOutputInit);  // writes the imaged-page file
STAGE_INIT(ovsepsInputInit);   // composes the page from that file and what is printed with it
STAGE_INIT(convertTo8BitInit);
STAGE_INIT(convertTo16BitInit);
STAGE_INIT(mirrorInit);
STAGE_INIT(negativeInit);
STAGE_INIT(renderEffectInit);          // plug-ins that change the page
STAGE_INIT(previewInit);               // the thumbnail of an imaged page
STAGE_INIT(printPreviewInit);          // a smaller copy of a rendered page, in its own plates, and its thumbnail
STAGE_INIT(NColourShufflePlatesInit);  // plates in the order of the press inks
STAGE_INIT(colourspaceInit);
STAGE_INIT(colourspaceScreenprintInit);  // in its place for single plates
STAGE_INIT(maxCoverageInit);
STAGE_INIT(screeningInit);
STAGE_INIT(screenprintInit);  // the film of a screen, printed with the chosen inks
STAGE_INIT(calculateInkUsageInit);
STAGE_INIT(NColourShuffleInit);      // plates in the order of the driver's inks
STAGE_INIT(ovsepsDumpPipelineInit);  // what the lines are at this point, in a file
STAGE_INIT(printerInit);             // hands the lines to the output driver
STAGE_INIT(nestingInit);             // keeps them in a file, to print the page on a sheet with others
STAGE_INIT(duplexingInit);           // or as one side of a sheet
