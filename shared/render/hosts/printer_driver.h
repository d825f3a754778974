#pragma once
// The host of output drivers. A driver is loaded and bound anew for every question and every page; only the table of
// descriptions stays. Any thread may call any function here; a PRINTERDRIVEROBJECT is used by one thread at a time.
// Failures are logged here.

#include "kxlib/plugins/output_driver.h"

#include <memory>
#include <optional>
#include <string>
#include <vector>

// A loaded driver. An optional entry point is null unless the driver's flags promise it.
// Its destructor cleans up and removes the files of a page that did not complete, then lets the driver go.
struct PRINTERDRIVEROBJECT {
    PRINTERDRIVEROBJECT() = default;
    PRINTERDRIVEROBJECT(const PRINTERDRIVEROBJECT&) = delete;
    PRINTERDRIVEROBJECT& operator=(const PRINTERDRIVEROBJECT&) = delete;
    ~PRINTERDRIVEROBJECT();
    void cleanup();  // OutputDriverCleanup, when the driver holds state for the current page

    double x_resolution = 0, y_resolution = 0;  // the page set-up's, once the driver has had its say
    std::string path;
    void* handle = nullptr;
    const OUTPUTDRIVERINFO* info = nullptr;      // the driver table's
    std::unique_ptr<OutputDriverObject> object;  // the current page

    decltype(&::OutputDriverInit) OutputDriverInit = nullptr;
    decltype(&::OutputDriverClose) OutputDriverClose = nullptr;
    decltype(&::OutputDriverWriteScanline) OutputDriverWriteScanline = nullptr;
    decltype(&::OutputDriverCleanup) OutputDriverCleanup = nullptr;
    decltype(&::OutputDriverGetImagingModel) OutputDriverGetImagingModel = nullptr;

    decltype(&::OutputDriverInit6Colour) OutputDriverInit6Colour = nullptr;
    decltype(&::OutputDriverConvert6Colour) OutputDriverConvert6Colour = nullptr;
    decltype(&::OutputDriverFree6Colour) OutputDriverFree6Colour = nullptr;
    decltype(&::OutputDriverGetScreenLevels) OutputDriverGetScreenLevels = nullptr;
    decltype(&::OutputDriverGetPaperProfile) OutputDriverGetPaperProfile = nullptr;
    decltype(&::OutputDriverGetLuts) OutputDriverGetLuts = nullptr;
    decltype(&::OutputDriverBeginJob) OutputDriverBeginJob = nullptr;
    decltype(&::OutputDriverBeginFrontPage) OutputDriverBeginFrontPage = nullptr;
    decltype(&::OutputDriverBeginBackPage) OutputDriverBeginBackPage = nullptr;
    decltype(&::OutputDriverEndPage) OutputDriverEndPage = nullptr;
    decltype(&::OutputDriverEndJob) OutputDriverEndJob = nullptr;
    decltype(&::OutputDriverColourSepsInit) OutputDriverColourSepsInit = nullptr;
    decltype(&::OutputDriverColourSepsConvert) OutputDriverColourSepsConvert = nullptr;
    decltype(&::OutputDriverColourSepsFree) OutputDriverColourSepsFree = nullptr;
    decltype(&::OutputDriverCreateNozzleCheckJob) OutputDriverCreateNozzleCheckJob = nullptr;
    decltype(&::OutputDriverCreatePrinterFunctionJob) OutputDriverCreatePrinterFunctionJob = nullptr;
    decltype(&::OutputDriverDownloadExtrasPath) OutputDriverDownloadExtrasPath = nullptr;
};

// Null: not in the driver table, not loadable, or an entry point that its flags promise is missing.
// With a page set-up, a driver whose options decide the resolution writes it there.
std::unique_ptr<PRINTERDRIVEROBJECT> CreatePrinterDriverObjectUsingDll(PAGESETUP* pagesetup,
                                                                       const std::string& file_name);
std::unique_ptr<PRINTERDRIVEROBJECT> CreatePrinterDriverObject(PAGESETUP& pagesetup);  // the driver of its printer

// The files and directories of the installation that a page needs of that driver beside its own file; none of a driver
// that can't be loaded. The page set-up is merged with its media set-up; the address is empty or fit to be a file name.
std::vector<std::string> neededOfInstallation(const std::string& driver_file_name, const PAGESETUP& pagesetup,
                                              const std::string& address);

int GetResolutionFromOutputDriver(PAGESETUP& pagesetup);
void GetResolutionFromOutputDriverUsingMediasetup(MEDIASETUP& media);  // changes nothing when it fails

enum class PROFILEBANDS {
    AS_DESCRIBED,  // by the driver
    OF_LINES,      // a contone driver's bands all have the bits of the page's lines
    SEPARATED      // the same after the driver's colour separation, which may put its own profile in place
};
// The paper profile that shapes rendering: the driver's, else one made from its description. Merges job ticket and
// media set-up into the page set-up, unless that has been done. `bits`: of the page's lines.
std::optional<PAPERPROFILE> GetPaperProfileFromOutputDriver(PRINTERDRIVEROBJECT& driver, PAGESETUP& pagesetup,
                                                            unsigned bits, PROFILEBANDS bands = PROFILEBANDS::OF_LINES);
// For a page whose colours were converted earlier: the driver's inks, in the order of the page's plates where those
// name them.
std::optional<PAPERPROFILE> paperProfileOfPlates(PRINTERDRIVEROBJECT& driver, PAGESETUP& pagesetup, unsigned bits,
                                                 const std::vector<CMYKCOLOUR>& plates);
std::optional<PAPERPROFILE> GetPaperProfileForPagesetup(PAGESETUP& pagesetup);
// of the pipeline's working colour space
std::optional<PAPERPROFILE> getColourspacePaperProfileForPagesetup(PAGESETUP& pagesetup);

// The driver of the printer that this copy of a page set-up names, whatever has become of the stored one. Or null.
const OUTPUTDRIVERINFO* GetOutputDriverInfoByPagesetup(const PAGESETUP& pagesetup);
std::vector<PLUGINENTRY> GetOutputDriverInfoList();  // "%s Rev %s" of each, ordered without regard to case

// The path of the driver of a page set-up, printer or media set-up; empty text: it names none, or an unknown one. Empty
// optional: no such item.
std::optional<std::string> getOutputdriverDllnameFromItemid(int item_id);

// Bits and tone levels of the first `plates` plates. -1: the profile has fewer.
int printerGetBPPandScreenlevels(const PAPERPROFILE& profile, unsigned plates, std::vector<unsigned>& bits,
                                 std::vector<unsigned>& levels);
