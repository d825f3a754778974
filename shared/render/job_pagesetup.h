#pragma once
// A step works with a copy of the page set-up that fits the job. What imaging and rendering change alike stands here.

#include "kxlib/draw/draxel.h"
#include "kxlib/items/setup.h"

void setRotation(PAGESETUP& pagesetup, PAGEROTATION rotation);
void setScaling(PAGESETUP& pagesetup, PAGESCALING scaling);
void clearScales(PAGESETUP& pagesetup);                   // extra factors and scales
void clearColourAdjustments(PAGESETUP& pagesetup);
void turnLikeFrame(PAGESETUP& pagesetup, DRAXELFRAME& frame);   // a free angle that is a right one becomes that in the frame too
