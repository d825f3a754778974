/*
 * Gathers what a module needs to know of a job apart from its pixels: the printer's address, texts
 * cut to a length in bytes and a small preview. The functions are independent of each other and
 * keep no state.
 */
#include "plugins/drivers/epson_modules/common/job.h"

#include "libs/libovserver/network.h"

#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "kxlib/raster/thumbnail.h"

namespace epson_modules {

std::string printerAddressOf(const KXJOB& job)
{
    // An address that was sent with the page data goes before the one in the job's printer id.
    if (const auto sent = KXPageData()) return addressAsFileName(sent->printer_address);
    std::string address;
    extractTCPIPAddressFromPrinterid(KXJobPrinterId(job), address);
    return addressAsFileName(address);
}

std::string cutToBytes(std::string_view text, std::size_t bytes)
{
    // UTF-8 marks continuation bytes with the top bits 10. A cut of "aé", 3 bytes, to 2 would
    // split the é, so it moves back to 1 and leaves "a".
    const auto continuesCharacter = [](unsigned char byte) { return (byte & 0xc0) == 0x80; };
    while (bytes > 0 && bytes < text.size() && continuesCharacter(text[bytes])) --bytes;
    return std::string(text.substr(0, bytes));
}

std::optional<std::vector<std::uint8_t>> thumbnailOf(const KXJOB& job)
{
    constexpr unsigned side = 54;  // pixels
    if (job.imaged_preview.empty()) return std::vector<std::uint8_t>();
    std::vector<std::uint8_t> jpeg = previewToJpeg(job.imaged_preview, side, side);
    if (!jpeg.empty()) return jpeg;
    KXLOG(LOG_LEVEL_ERROR, "Could not open preview file %s", job.imaged_preview.c_str());
    return std::nullopt;
}

}  // namespace epson_modules
