#pragma once
// A page in an output driver: its geometry, and the print files that it makes. One thread at a time uses an object.
// An int is 0 or, after logging why, -1.

#include "kxlib/plugins/output_driver.h"

#include <memory>
#include <string>
#include <vector>

// Copies all it is given. The profile's bands give planes and bits: 8 and more are contone, fewer are bit planes of
// (width + 7) / 8 bytes. file_names[0] exists from here on. Null: no file could be made, or the page has no size.
std::unique_ptr<OutputDriverObject> CreateOutputDriverObject(const PAPERPROFILE&, const PAGESETUP&, const KXJOB&,
                                                             unsigned width, unsigned height, SERVER_COLOURSPACE,
                                                             double xdpi, double ydpi, int intent, int imaging_model,
                                                             const std::string& extension);

// Unique files in the print directory; names become one safe component. Open opens them for writing, or a new one with
// the object's extension when there are none.
int OpenOutputDriverScratchFiles(OutputDriverObject&);
int AddOutputDriverScratchFile(OutputDriverObject&, const std::string& base, const std::string& suffix);
int AddOutputDriverScratchFileWithDir(OutputDriverObject&, const std::string& base, const std::string& suffix,
                                      const std::string& directory);  // below the print directory
int FreeAllOutputDriverScratchFiles(OutputDriverObject&);

// Where a plane begins in the line that a driver gets, in bytes; also right when planes differ in depth. The number of
// planes gives the whole line.
std::size_t OutputDriverPlaneOffset(const OutputDriverObject&, unsigned plane);

// Between sides; line sizes follow.
int OutputDriverUpdateDimensions(OutputDriverObject&, unsigned width, unsigned height, double xdpi, double ydpi);

// Closes the files and fails on their first write error; appends a page of type 2 with geometry, intent, files and
// their sizes. From then on the files are the job's.
int OutputDriverUpdateKXJOB(OutputDriverObject&, KXJOB&);

// An object that merely goes away removes its files.
void DestroyOutputDriverObject(std::unique_ptr<OutputDriverObject>, bool remove_files);

// Every ".so" that gives an info, with its file name; a broken one is logged and left out.
std::vector<OUTPUTDRIVERINFO> KXGetOutputDriverList(const std::string& directory);

// From kxdrivers; null when unknown. Only these files are ever loaded as drivers.
const OUTPUTDRIVERINFO* GetOutputDriverInfoByDllname(const std::string& file_name);

// Asks the media set-up's driver, when that reports margins. MEDIA_MARGINS_CHANGED tells whether they differ from
// before.
int loadHardwareMarginsIntoMedia(MEDIASETUP&);
