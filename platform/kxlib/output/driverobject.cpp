/*
 * Keeps a driver's page together with the print files it writes. Creation copies the settings,
 * works out the line sizes and reserves a first file; opening, writing and OutputDriverUpdateKXJOB
 * follow in that order. The list file_names decides who owns the files: whatever it still holds is
 * deleted with the object, and emptying it without deleting hands the files over. Functions that
 * fail leave the names in place, so a page that is given up cleans up after itself.
 */
#include "kxlib/output/driverobject.h"

#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/system/start.h"

#include <sys/stat.h>
#include <unistd.h>

namespace {

bool isContone(unsigned bits) { return bits >= 8; }

// Line sizes follow from the width and the depth of each plane.
void setLineSizes(OutputDriverObject& object)
{
    // Only the first plane sets bytes_per_plane_line. For contone that is the width whatever the
    // depth: 10 pixels of 16 bits give 10 here, but a plane_stride of 20.
    const unsigned first_bits = object.bits_per_plane.empty() ? 8 : object.bits_per_plane.front();
    object.bytes_per_plane_line = isContone(first_bits) ? object.width : (object.width + 7) / 8;
    object.plane_stride = unsigned(OutputDriverPlaneOffset(object, 1));
    object.bytes_per_line = unsigned(OutputDriverPlaneOffset(object, object.planes));
}

void removeFiles(OutputDriverObject& object)
{
    object.files.clear();
    // A file that is already gone is no error here.
    for (const std::string& name : object.file_names) ::unlink(name.c_str());
    object.file_names.clear();
}

}  // namespace

OutputDriverObject::~OutputDriverObject() { removeFiles(*this); }

std::size_t OutputDriverPlaneOffset(const OutputDriverObject& object, unsigned plane)
{
    std::size_t offset = 0;
    // Stops at the last band, so a plane number beyond it gives the length of the whole line.
    for (unsigned i = 0; i < plane && i < object.bits_per_plane.size(); ++i) {
        const unsigned bits = object.bits_per_plane[i];
        // Contone takes whole bytes per pixel. Otherwise each bit is a plane of its own, rounded
        // up to bytes: at 10 pixels, 4 bits take 4 * 2 = 8. For depths 4, 4, 2 and 6 the planes
        // begin at 0, 8, 16 and 20, and the line has 32 bytes.
        offset += isContone(bits) ? std::size_t(bits / 8) * object.width : std::size_t(bits) * ((object.width + 7) / 8);
    }
    return offset;
}

std::unique_ptr<OutputDriverObject> CreateOutputDriverObject(const PAPERPROFILE& profile, const PAGESETUP& pagesetup,
                                                             const KXJOB& job, unsigned width, unsigned height,
                                                             SERVER_COLOURSPACE colourspace, double xdpi, double ydpi,
                                                             int intent, int imaging_model,
                                                             const std::string& extension)
{
    std::unique_ptr<OutputDriverObject> object(new OutputDriverObject{});
    object->colourspace = colourspace;
    object->intent = intent;
    object->driver_options_key = pagesetup.driver_options_key;
    object->job = job;
    object->pagesetup = pagesetup;
    object->paper_profile = profile;
    object->planes = unsigned(profile.bands.size());
    // Has to come before OutputDriverUpdateDimensions, which works out the line sizes from these
    // depths.
    for (const PAPERPROFILEBAND& band : profile.bands) object->bits_per_plane.push_back(band.bits);
    object->job_id = job.id;
    object->imaging_model = imaging_model;
    object->extension = extension;
    // The size is checked first, so a page without one leaves no file behind.
    if (OutputDriverUpdateDimensions(*object, width, height, xdpi, ydpi) != 0 ||
        AddOutputDriverScratchFile(*object, job.name, extension) != 0)
        return nullptr;
    return object;
}

int OutputDriverUpdateDimensions(OutputDriverObject& object, unsigned width, unsigned height, double xdpi, double ydpi)
{
    // Written as a negation, so that a resolution that isn't a number is refused too. A refused
    // call leaves the object as it was.
    if (width == 0 || height == 0 || !(xdpi > 0) || !(ydpi > 0)) {
        KXLOG(LOG_LEVEL_ERROR, "Invalid page dimensions: %u x %u pixels, %g x %g dpi", width, height, xdpi, ydpi);
        return -1;
    }
    object.width = width;
    object.height = height;
    object.x_resolution = xdpi;
    object.y_resolution = ydpi;
    setLineSizes(object);
    return 0;
}

int AddOutputDriverScratchFile(OutputDriverObject& object, const std::string& base, const std::string& suffix)
{
    return AddOutputDriverScratchFileWithDir(object, base, suffix, "");
}

int AddOutputDriverScratchFileWithDir(OutputDriverObject& object, const std::string& base, const std::string& suffix,
                                      const std::string& directory)
{
    std::string path = KXGetVariables()->print_dir + "/";
    if (!directory.empty()) path += MakeValidFilename(directory) + "/";
    // Directory and base are each made into a valid name by themselves, so a slash in a job name
    // doesn't choose another folder.
    path = GetScratchFile(path + MakeValidFilename(base), suffix);
    if (path.empty()) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot create print file for %s", base.c_str());
        return -1;
    }
    object.file_names.push_back(path);
    return 0;
}

int FreeAllOutputDriverScratchFiles(OutputDriverObject& object)
{
    removeFiles(object);
    return 0;
}

int OpenOutputDriverScratchFiles(OutputDriverObject& object)
{
    // This is the case after FreeAllOutputDriverScratchFiles, which also removes the file made at
    // creation.
    if (object.file_names.empty() && AddOutputDriverScratchFile(object, object.job.name, object.extension) != 0)
        return -1;
    // Opening again starts over: "wb" empties what was written before.
    object.files.clear();
    for (const std::string& name : object.file_names) {
        KXFILE file = KX_fopen(name, "wb");
        if (!file) {
            KXLOG(LOG_LEVEL_ERROR, "Cannot open print file %s", name.c_str());
            object.files.clear();
            return -1;
        }
        object.files.push_back(std::move(file));
    }
    return 0;
}

int OutputDriverUpdateKXJOB(OutputDriverObject& object, KXJOB& job)
{
    int result = 0;
    // Buffered data may reach the disk only on closing, so a full disk can show up here first. The
    // loop goes on after an error, so the remaining files are closed as well.
    for (KXFILE& file : object.files)
        if (file && KX_fclose(file) != 0) result = -1;
    object.files.clear();
    if (result != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Error writing to file, Disk full?");
        return -1;
    }

    RIPJOBPAGE page;
    page.type = PAGE_PRINT;
    page.width = object.width;
    page.height = object.height;
    page.x_resolution = object.x_resolution;
    page.y_resolution = object.y_resolution;
    page.intent = object.intent;
    for (const std::string& name : object.file_names) {
        // The size is right only because the files were closed above. A missing file returns
        // before the job is touched.
        struct stat status;
        if (::stat(name.c_str(), &status) != 0) {
            KXLOG(LOG_LEVEL_ERROR, "Print file %s is missing", name.c_str());
            return -1;
        }
        page.files.push_back(PAGEFILE{.path = name, .size = std::uint64_t(status.st_size)});
        page.size += std::uint64_t(status.st_size);
    }
    job.output_pages.push_back(std::move(page));
    // The job has the names now; left here, they would make the destructor delete its files.
    object.file_names.clear();
    return 0;
}

void DestroyOutputDriverObject(std::unique_ptr<OutputDriverObject> object, bool remove_files)
{
    // The object was passed by value and ends with this call. Its destructor deletes just the
    // files still named.
    if (object && !remove_files) object->file_names.clear();
}
