#pragma once
// A print job in HP's raster library, which writes the printer's data into a print file. One thread at a time uses a
// job; jobs of several threads take turns in the library. An int is 0 or, after logging why, -1.

#include "kxlib/items/job.h"
#include "libs/hp_common/row_converter.h"
#include "libs/libkx_hp/options.h"

#include <cstdio>
#include <memory>

namespace hpraster {

// The lines that a page comes in.
struct PAGEFORMAT {
    unsigned width = 0, height = 0;
    hp::RESOLUTION resolution;
    unsigned bits = 0;     // of a sample
    std::string channels;  // a letter for each plane
    hp::RGBNUMBERS numbers = hp::RGBNUMBERS::SRGB;
};

class RASTERJOB {
public:
    // The first page's channels choose the raster format. The file must outlive the job, which never closes it. The
    // result is null after logging.
    static std::unique_ptr<RASTERJOB> startJob(const HPRasterlib& printer, const KXJOB& job, const USERGUI* options,
                                               const PAGEFORMAT& first_page, FILE* file);
    ~RASTERJOB();  // aborts a job that hasn't ended
    RASTERJOB(const RASTERJOB&) = delete;

    int startPage(const PAGEFORMAT& page);
    int writeScanline(const std::uint8_t* line);
    // Printers that show a preview get one from that file, unless the path is empty. A page without lines is blank.
    int endPage(const std::string& preview_path);
    int endJob();

private:
    RASTERJOB(const HpldrlglKit& kit, PRINTMODE mode, FILE* file) : kit_(kit), mode_(std::move(mode)), file_(file) {}
    static std::size_t hpdrlgl_write_file(const void* data, unsigned length, void* job);
    bool takesDepthOf(const PAGEFORMAT& page) const;
    int startRaster();
    int embedPrintPreview(const std::string& path);

    const HpldrlglKit& kit_;
    const PRINTMODE mode_;
    FILE* const file_;
    void* handle_ = nullptr;  // the library's, until the job has ended
    hp::MARGINS margins_;     // that the library wants added to the size of each page
    bool takes_preview_ = false;

    PAGEFORMAT page_;
    std::optional<hp::ROWCONVERTER> converter_;  // there while a page is open
    std::vector<std::uint8_t> row_;
    unsigned rows_written_ = 0;
};

}  // namespace hpraster
