#pragma once

#include "kxlib/raster/screening.h"

constexpr unsigned THRESHOLD_MATRIX_SIZE = 167;

// Dispersed dots for a plate; its angle names the ink and so the turn of the matrix: 15 cyan, 75 magenta, 90 yellow,
// any other black.
THRESHOLDMATRIX thresholdMatrix(double angle);
