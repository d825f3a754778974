// sample_media ROOT MODEL...: writes the small media library of the tests for these printer models.

#include "libs/libkx_canon/testing/media_fixture.h"

int main(int count, char** arguments)
{
    for (int i = 2; i < count; ++i) canon::fixture::writeMediaLibrary(arguments[1], arguments[i]);
}
