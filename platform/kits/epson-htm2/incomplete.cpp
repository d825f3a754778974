// A module that lacks all entry points but the first, for tests.

#include "kits/epson-htm2/epson_htm2.h"

extern "C" __attribute__((visibility("default"))) int EPHR_CreateInstance(void**, const char*, EPHRWRITE, void*)
{
    return 0;
}
