// A page on its way through the module: the job's parameters, the description of the page, and its lines in bands.

#include "plugins/drivers/epson_modules/common/band.h"
#include "plugins/drivers/epson_modules/common/job.h"
#include "plugins/drivers/epson_modules/htm2/driver.h"

#include "kxlib/colour/spaces.h"
#include "kxlib/output/page_data.h"
#include "kxlib/raster/kernels.h"

#include <cmath>
#include <cstring>
#include <filesystem>

namespace htm2 {
namespace {

using epson_modules::BAND;

// The module's numbers for the samples of a pixel; with 16 bits they are negative.
enum PIXELCODE : int { PIXELS_RGB = 1, PIXELS_CMYK = 2, PIXELS_PLATES = 3 };
enum INKSET : std::int32_t {
    INKSET_RGB = 50,
    INKSET_CMYK = 51,
    INKSET_PRINTER = 100,
    INKSET_WHITE = 218,
    INKSET_METALLIC = 219
};

// One image of the page: the colours, or a layer of white or metallic ink above or below them.
struct LAYER {
    PIXELCODE code = PIXELS_CMYK;
    unsigned samples = 4;  // of a pixel
    std::int32_t inks_given = INKSET_CMYK, inks_printed = INKSET_PRINTER;
    std::int32_t index = 0;  // its place in the order of printing
};

// How the planes of the host's lines become the module's pixels.
struct LINEFORMAT {
    enum SOURCE { BLACK, RGB, INKS } source = INKS;
    unsigned width = 0, bits = 8;
    unsigned colour_planes = 4;  // with the fluorescent inks; the plane of a spot layer follows them
    LAYER colour;
    std::optional<LAYER> spot;

    unsigned bytesPerSample() const { return bits / 8; }
    std::size_t bytesPerPlane() const { return std::size_t{width} * bytesPerSample(); }
};

bool takesColourspace(SERVER_COLOURSPACE page)
{
    if (page == CS_BLACK || page == CS_CMYK || page == CS_SEPARATIONS || (page == CS_RGB && model.module.rgb_bundle))
        return true;
    KXLOG(LOG_LEVEL_ERROR, "Unsupported colourspace %s", colourspaceHumanReadableName(page));
    return false;
}

LINEFORMAT formatOf(const OutputDriverObject& object, const PRINTER_CONFIG& config)
{
    LINEFORMAT format{.width = object.width, .bits = object.bits_per_plane.at(0)};
    if (object.colourspace == CS_RGB) {
        format.source = LINEFORMAT::RGB;
        format.colour_planes = 3;
        format.colour = {.code = PIXELS_RGB, .inks_given = INKSET_RGB};
    } else if (object.colourspace == CS_BLACK || (object.colourspace == CS_SEPARATIONS && object.planes == 1)) {
        format.source = LINEFORMAT::BLACK;
        format.colour_planes = 1;
    }
    if (config.printmode.six_inks) {
        format.colour_planes += 2;
        format.colour = {.code = PIXELS_PLATES, .samples = 6, .inks_given = INKSET_PRINTER};
    }
    if (config.spot_layer != BAND_UNKNOWN) {
        const INKSET ink = config.spot_layer == BAND_WHITE ? INKSET_WHITE : INKSET_METALLIC;
        format.spot = {.code = PIXELS_PLATES, .samples = 1, .inks_given = ink, .inks_printed = ink};
        (config.settings[SPOT_LAYER_FIRST] ? format.colour : *format.spot).index = 1;
    }
    return format;
}

bool linesHave(const LINEFORMAT& format, const OutputDriverObject& object)
{
    const unsigned planes = format.colour_planes + (format.spot ? 1 : 0);
    const bool contone = (format.bits == 8 || format.bits == 16) &&
                         std::ranges::all_of(object.bits_per_plane, [&](unsigned bits) { return bits == format.bits; });
    if (contone && object.planes >= planes) return true;
    KXLOG(LOG_LEVEL_ERROR, "The paper profile has %u bands of %u bits; the printer takes %u of 8 or 16 bits",
          object.planes, format.bits, planes);
    return false;
}

// The parameters of a job

int sendTexts(HTM2Drv& module, const KXJOB& job, const PRINTER_CONFIG& config)
{
    const struct {
        EPHR_PARAM_ID id;
        std::string_view text;
        std::size_t limit;
    } rows[] = {
        {PARAM_JOB_NAME, job.name, 126},
        {PARAM_USER_NAME, "orvane", 62},
        {PARAM_HOST_NAME, "localhost", 32},
        {PARAM_APPLICATION, "Kelvaro Orvane version 9.1", 40},
        {PARAM_SYSTEM, "Mac OS X", 10},
        {PARAM_MEDIA_NAME, findOption(model.options, PAPER_TYPE).row.choices[std::size_t(config.settings[PAPER_TYPE])],
         10},
    };
    for (const auto& row : rows)
        if (module.SetStringParameter(row.id, row.text, row.limit) != 0) return -1;
    return 0;
}

int sendNumbers(HTM2Drv& module, const PRINTER_CONFIG& config)
{
    for (const PARAMETER& parameter : model.parameters) {
        const std::optional<int> value = parameter.value(config);
        if (value && module.SetIntegerParameter(parameter.id, *value) != 0) return -1;
    }
    return 0;
}

// The option's range keeps the density within the module's 128 to 8192.
int sendInkDensity(HTM2Drv& module, double factor)
{
    constexpr int neutral = 1024;
    if (factor == 1.0) return 0;
    const int inks = model.asks_for_ink_count ? module.countOfValues(PARAM_INK_DENSITY) : 4;
    if (inks < 0) return -1;
    return module.SetIntegerArrayParameter(PARAM_INK_DENSITY, std::vector(std::size_t(inks), int(factor * neutral)));
}

// The status monitor saves what the printer reports of its loaded media; the module gets it as it is. The monitor may
// replace the file at any moment, so only what is read tells its size.
int sendMediaData(HTM2Drv& module, const KXJOB& job)
{
    constexpr std::size_t most_bytes = 512;
    const std::string address = model.media_directory ? epson_modules::printerAddressOf(job) : "";
    if (address.empty()) return 0;
    const std::string path = KXPageDataPath(std::string(model.media_directory) + '/' + address);
    if (std::error_code error; !std::filesystem::is_regular_file(path, error)) return 0;

    const KXFILE file = KX_fopen(path, "rb");
    if (!file) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot open %s", path.c_str());
        return -1;
    }
    std::vector<std::uint8_t> bytes(most_bytes + 1);
    bytes.resize(std::fread(bytes.data(), 1, bytes.size(), file.get()));
    if (std::ferror(file.get())) {
        KXLOG(LOG_LEVEL_ERROR, "Failed to read data from %s", path.c_str());
        return -1;
    }
    return bytes.size() > most_bytes ? 0 : module.SetUcharArrayParameter(PARAM_MEDIA_DATA, bytes);
}

int embedPrintThumbnail(HTM2Drv& module, const KXJOB& job)
{
    const std::optional<std::vector<std::uint8_t>> jpeg = epson_modules::thumbnailOf(job);
    if (jpeg && jpeg->empty()) return 0;
    if (jpeg && module.SetUcharArrayParameter(PARAM_THUMBNAIL, *jpeg) == 0 &&
        module.SetUcharArrayParameter(PARAM_THUMBNAIL_END, {}) == 0)
        return 0;
    KXLOG(LOG_LEVEL_ERROR, "Failed to embed thumbnail into the print file");
    return -1;
}

int startJob(HTM2Drv& module, const KXJOB& job, const PRINTER_CONFIG& config)
{
    if (sendTexts(module, job, config) != 0) return -1;
    if (module.StartJob() != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Call to StartJob failed");
        return -1;
    }
    if (sendNumbers(module, config) != 0 || sendInkDensity(module, config.settings.number(MULTI_DUTY_FACTOR)) != 0 ||
        sendMediaData(module, job) != 0)
        return -1;
    return model.thumbnail ? embedPrintThumbnail(module, job) : 0;
}

// The page

// The paper is the page and a margin on either side, in the module's unit.
std::int32_t paperSize(unsigned pixels, double dpi)
{
    constexpr double margins = 0.394;  // inches
    const double with_margins = pixels + std::floor(dpi * margins + 0.5);
    return std::int32_t(with_margins * model.paper_unit / dpi + 0.5);
}

class EPSONHTM2INFO final : public PAGEWRITER {
public:
    EPSONHTM2INFO(const OutputDriverObject& object, const LINEFORMAT& format)
        : format_(format), colour_band_(format.bytesPerPlane() * format.colour.samples, object.height),
          spooler_(object.file_names.at(0))
    {
        base_.paperWidth = paperSize(object.width, object.x_resolution);
        base_.paperLength = paperSize(object.height, object.y_resolution);
        describe(format_.colour, colour_band_, object);
        if (!format_.spot) return;
        describe(*format_.spot, spot_band_.emplace(format.bytesPerPlane(), object.height), object);
        base_.groups = most_layers;
        base_.group = groups_;
    }

    int start(const MODULEPATHS& paths, const KXJOB& job, const PRINTER_CONFIG& config)
    {
        module_ = HTM2Drv::CreateInstance(paths, &spooler_);
        if (!module_ || startJob(*module_, job, config) != 0) return -1;
        if (module_->StartPage(base_, {images_, layers()}, conversions_) == 0) return 0;
        KXLOG(LOG_LEVEL_ERROR, "Called to StartPage failed");
        return -1;
    }

    int writeLine(OutputDriverObject& object, const std::uint8_t* line) override
    {
        if (band_refused_) {
            KXLOG(LOG_LEVEL_ERROR, "Band buffer overflow, band height = %u, current line = %u", BAND::HEIGHT,
                  colour_band_.bottom() - colour_band_.top());
            return -1;
        }
        if (colour_band_.pageIsComplete() || !module_) {
            KXLOG(LOG_LEVEL_ERROR, "line %u is larger than the print height of %u lines", colour_band_.linesTaken(),
                  object.height);
            return -1;
        }
        convertColours(line, colour_band_.row());
        if (spot_band_) {
            std::memcpy(spot_band_->row(), line + format_.colour_planes * format_.bytesPerPlane(),
                        format_.bytesPerPlane());
            spot_band_->addRow();
        }
        if (!colour_band_.addRow()) return 0;
        const tagEPHR_AREA_INFO area{.left = 0,
                                     .top = std::int32_t(colour_band_.top()),
                                     .right = std::int32_t(format_.width),
                                     .bottom = std::int32_t(colour_band_.bottom())};
        band_refused_ = module_->BandOut(area, {bitmaps_, layers()}) != 0;
        return band_refused_ ? -1 : 0;
    }

    int close(OutputDriverObject&) override
    {
        const bool ended = module_ && !band_refused_ && module_->EndPageAndJob() == 0;
        module_.reset();
        const bool written = spooler_.Close() == 0;
        return ended && written ? 0 : -1;
    }

private:
    static constexpr int most_layers = 2;
    std::size_t layers() const { return format_.spot ? most_layers : 1; }

    // Fills the records of a layer, which point into it and into its band.
    void describe(const LAYER& layer, const BAND& band, const OutputDriverObject& object)
    {
        constexpr std::int32_t reproduction = 4;
        tagEPHR_IMAGE_INFO& image = images_[layer.index];
        image.xdpi = std::int32_t(object.x_resolution);
        image.ydpi = std::int32_t(object.y_resolution);
        image.width = std::int32_t(object.width);
        image.height = std::int32_t(object.height);
        image.cspace = format_.bits == 16 ? -layer.code : layer.code;
        image.inks = 1;
        image.inkset = &layer.inks_given;
        image.bytesPerPixel = std::int32_t(layer.samples * format_.bytesPerSample());
        conversions_[layer.index] = {
            .index = layer.index, .inks = 1, .inkset = &layer.inks_printed, .reprod = reproduction};
        groups_[layer.index] = {.inks = 1, .inkset = &layer.inks_printed, .indexes = 1, .index = &layer.index};
        bitmaps_[layer.index] = {.data = band.data(), .bytesPerLine = band.bytesPerLine()};
    }

    void convertColours(const std::uint8_t* line, std::uint8_t* pixels) const
    {
        const unsigned width = format_.width, planes = format_.colour_planes, bits = format_.bits;
        switch (format_.source) {
        case LINEFORMAT::BLACK: return epson_modules::blackLineToInks(line, pixels, width, planes, bits);
        case LINEFORMAT::RGB: return KX_interleavedLineToRGBA(line, pixels, width, 1, bits);
        case LINEFORMAT::INKS: return KX_interleavedLineToPixel(line, pixels, width, 1, planes, bits);
        }
    }

    const LINEFORMAT format_;
    BAND colour_band_;
    std::optional<BAND> spot_band_;
    bool band_refused_ = false;
    tagEPHR_BASE_INFO base_{};
    tagEPHR_IMAGE_INFO images_[most_layers]{};
    tagEPHR_CONVERT_INFO conversions_[most_layers]{};
    tagEPHR_GROUP_INFO groups_[most_layers]{};
    tagEPHR_BANDBMP_INFO bitmaps_[most_layers]{};
    epson_modules::CFileSpooler spooler_;
    std::unique_ptr<HTM2Drv> module_;  // last: it has pointers to all of the above
};

}  // namespace

std::unique_ptr<PAGEWRITER> beginPage(OutputDriverObject& object)
{
    if (!takesColourspace(object.colourspace)) return nullptr;
    if (object.width == 0 || object.height == 0 || !(object.x_resolution > 0) || !(object.y_resolution > 0)) {
        KXLOG(LOG_LEVEL_ERROR, "Uninitialised variables detected");
        return nullptr;
    }
    const std::optional<PRINTER_CONFIG> config = storedConfig(object.driver_options_key, object.colourspace);
    if (!config) return nullptr;
    const std::optional<MODULEPATHS> paths = setupHTMPluginPaths(object.colourspace, config->settings);
    const LINEFORMAT format = formatOf(object, *config);
    if (!paths || !linesHave(format, object)) return nullptr;
    auto page = std::make_unique<EPSONHTM2INFO>(object, format);
    if (page->start(*paths, object.job, *config) != 0) return nullptr;
    return page;
}

}  // namespace htm2
