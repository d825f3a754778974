#pragma once
// Which stages a page passes, from top to bottom.

#include "shared/render/pipeline/stage.h"

#include <span>

extern const std::span<const STAGEROW> imaging_pipeline;  // a document's page into an imaged-page file
extern const std::span<const STAGEROW> asset_pipeline;    // the same for an image that layouts use
// that file into print data, or a page for nesting or duplexing
extern const std::span<const STAGEROW> rendering_pipeline;
// a nested Draxel sheet, whose colours are already converted
extern const std::span<const STAGEROW> draxel_rendering_pipeline;
