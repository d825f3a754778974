#pragma once
// How fast this machine is, as one number: render nodes are ordered by it, and clients see it.

double KXOVmips();      // measured once, by the first call
double KXFakeOVmips();  // fixes the figure at 20 without measuring
