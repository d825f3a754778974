#pragma once

#include "kxlib/store/store.h"

// Opens the item store that the configuration names; once in a process, before anything reads an item.
// `remove`: what is stored is thrown away first. 0, or -1 after logging the step that failed.
int InitialiseDatabase(bool remove, KXDBMODE mode, KXDBCALLBACKS callbacks);
