#pragma once
// The library of Techkon's strip and spot instruments.

using DENSEVENT = void (*)(int event, void* user);  // 1 error, 4 spot, 5 strip; a thread of the kit
struct TechkonKit {  // exports "dens" + name; arrays are the kit's, valid until its next call
    int (*Init)(DENSEVENT, void* user);
    void (*Close)();
    int (*IsConnected)();            // non-zero: usable
    int (*SetMeasurementMode)(int);  // 27 strips, 10 spots, 1 densities; these six: non-zero on success
    int (*SetIlluminant)(int);
    int (*SetObserver)(int);
    int (*SetMeasurementCondition)(int);
    int (*SetDensityFilter)(int);
    int (*SetWhiteReference)(int);
    // 4, 3, 31, 31, or null
    double* (*SampleCMYK)();
    double* (*SampleLab)();
    double* (*SampleRemission)();
    double* (*SampleGraphD)();
    int (*ScanSampleCount)();
    double* (*ScanSampleCMYK)(int);
    double* (*ScanSampleLab)(int);
    double* (*ScanSampleRemission)(int);
    double* (*ScanSampleGraphD)(int);
    const char* (*LastError)();
};

const TechkonKit* techkon();  // null: not installed
