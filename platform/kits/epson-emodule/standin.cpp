// Stands in for Epson's E-modules. A page becomes a PAM picture as wide as its bands and as long as the job's
// printable length, with the fields of all records as comments. "emodule.json" only records and plays.

#include "kits/common/kit.h"
#include "kits/common/pam.h"
#include "kits/epson-emodule/epson_emodule.h"

#include <algorithm>
#include <fstream>

namespace {

// Turns the bands of a print job into a picture that goes out through the caller's write function.
// InitJob checks the job record and makes a JOB, which InitPage, BandOut, TerminatePageEx and
// DestroyJob then get as their handle. JOB holds the open page and the next line it expects, and
// refuses calls that come out of order. The records are flattened into named fields, which serve
// both the record of a call and the comments of the picture.
standin::KIT kit("emodule");

enum : std::int32_t { DONE = 0, OUT_OF_ORDER = 1, BAD_ARGUMENT = 2, WRITE_FAILED = 3 };

// The records as named fields. What a null pointer stands for is left out.

void addText(QJsonObject& fields, const char* name, const char* text)
{
    if (text) fields[name] = text;
}

void addText(QJsonObject& fields, const char* name, const EMODULETEXT& text)
{
    // The text is bounded by its length and need not end with a zero.
    if (text.data) fields[name] = QString::fromUtf8(static_cast<const char*>(text.data), int(text.length));
}

void addBytes(QJsonObject& fields, const char* name, const EMODULETEXT& bytes)
{
    // Written as hexadecimal digits, since these bytes need not be readable text.
    if (bytes.data) fields[name] = QByteArray(static_cast<const char*>(bytes.data), int(bytes.length)).toHex().data();
}

void addNumbers(QJsonObject& fields, std::initializer_list<std::pair<const char*, qint64>> numbers)
{
    // A qint64 holds each unsigned 32-bit field unchanged: 0xFFFFFFFF stays 4294967295, where an
    // int would show -1.
    for (const auto& [name, value] : numbers) fields[name] = value;
}

// clang-format off
void add(QJsonObject& fields, const tagMEDIAADJUST& adjust)
{
    // All fields are listed, whether or not their bit is in the mask. Feed and suction are read as
    // signed, so 0xFFFF shows as -1.
    addNumbers(fields, {{"adjust.version", adjust.version}, {"adjust.mask", adjust.mask},
        {"adjust.inkDuty", adjust.inkDuty}, {"adjust.feed", std::int16_t(adjust.feed)},
        {"adjust.dryPerPass", adjust.dryPerPass}, {"adjust.thickness", adjust.thickness},
        {"adjust.suction", std::int16_t(adjust.suction)}, {"adjust.dryTime", adjust.dryTime},
        {"adjust.platenGap", adjust.platenGap}, {"adjust.rollTension", adjust.rollTension}});
    QStringList duties;
    // The 16 duties become one field, with spaces between them.
    for (const std::uint32_t duty : adjust.channelDuty) duties << QString::number(duty);
    fields["adjust.channelDuty"] = duties.join(' ');
}

void add(QJsonObject& fields, const tagJOBINFO& job)
{
    // The prefix keeps fields of the same name apart: "version" belongs to the job record,
    // "job.version" to this one.
    addNumbers(fields, {{"job.version", job.version}, {"job.jobId", job.jobId}});
    addBytes(fields, "job.one", job.one);
    addText(fields, "job.application", job.application);
    addText(fields, "job.document", job.document);
    addText(fields, "job.host", job.host);
    addText(fields, "job.maker", job.maker);
    addText(fields, "job.system", job.system);
    addText(fields, "job.paper", job.paper);
    addBytes(fields, "job.output", job.output);
}

void add(QJsonObject& fields, const tagPATHINFO& paths)
{
    addNumbers(fields, {{"paths.version", paths.version}});
    addText(fields, "paths.module4", paths.module4);
    addText(fields, "paths.module5", paths.module5);
    addText(fields, "paths.address", paths.address);
    addText(fields, "paths.folder", paths.folder);
}

// Joins the job record and the options in one flat object. InitJob uses it for its call, and
// beginPage builds it anew for each picture.
QJsonObject fieldsOf(const _tagPRTSTRUCT3& job, const tagOPTION& option)
{
    QJsonObject fields;
    addNumbers(fields, {{"version", job.version}, {"format", job.format}, {"output", job.output},
        {"xdpi", job.xdpi}, {"ydpi", job.ydpi}, {"modeXdpi", job.modeXdpi}, {"modeYdpi", job.modeYdpi},
        {"paperWidth", job.paperWidth}, {"paperLength", job.paperLength}, {"width", job.width}, {"length", job.length},
        {"width2", job.width2}, {"length2", job.length2}, {"top", job.top}, {"bottom", job.bottom},
        {"media", job.media}, {"bits", job.bits}, {"modeFlags", job.modeFlags}, {"jobFlags", job.jobFlags},
        {"source", job.source}, {"sheet", job.sheet}, {"allOnes", job.allOnes}, {"output2", job.output2},
        {"extra", job.extra}, {"identifier", job.identifier}, {"kind", option.kind}});
    addText(fields, "module1", job.module1);
    addText(fields, "module2", option.module2);
    addText(fields, "module3", option.module3);
    // These parts are optional, and a null pointer leaves out all fields of its part.
    if (job.borderless) addNumbers(fields, {{"borderless", job.borderless->code}});
    if (job.adjust) add(fields, *job.adjust);
    if (job.job) add(fields, *job.job);
    if (job.paths) add(fields, *job.paths);
    return fields;
}

QJsonObject fieldsOf(const tagHTSTRUCT3& page)
{
    QJsonObject fields;
    addNumbers(fields, {{"page.version", page.version}, {"page.colour", page.colour}, {"page.page", page.page},
        {"page.intent", page.intent}});
    // Only pages with the black-and-white settings carry these fields.
    if (const tagABWPINFO* const abwp = page.abwp)
        addNumbers(fields, {{"abwp.one", abwp->one}, {"abwp.x", abwp->x}, {"abwp.y", abwp->y},
            {"abwp.gamma", abwp->gamma}, {"abwp.brightness", abwp->brightness}, {"abwp.contrast", abwp->contrast},
            {"abwp.shadow", abwp->shadow}, {"abwp.highlight", abwp->highlight}, {"abwp.density", abwp->density},
            {"abwp.highlightPoint", abwp->highlightPoint}});
    return fields;
}
// clang-format on

// Like a module, it reads the caller's records again at each page.
class JOB {
public:
    // Keeps references, not copies, so both records must live and stay in place until DestroyJob.
    JOB(const _tagPRTSTRUCT3& record, const tagOPTION& option) : record_(record), option_(option) {}

    std::int32_t beginPage(const tagHTSTRUCT3& page)
    {
        // A page is open exactly while page_ has a value.
        if (page_) return OUT_OF_ORDER;
        // The width is still missing, because it is taken from the first band. Bit 0x80 of the
        // format selects 16 bits: 0x87 is RGB with 16 bits, 4 is CMYK with 8.
        page_ = {.height = record_.length,
                 .bits = record_.format & 0x80 ? 16u : 8u,
                 .channels = isRgb() ? "RGB" : "CMYK",
                 .discard = kit.discardsPictures()};
        for (const QJsonObject& fields : {fieldsOf(record_, option_), fieldsOf(page)})
            for (auto field = fields.begin(); field != fields.end(); ++field) {
                // toString() gives an empty text for a JSON number, so numbers are converted
                // separately.
                const QString text = field->isString() ? field->toString() : QString::number(standin::number(*field));
                page_->comments.emplace_back(field.key().toStdString(), text.toStdString());
            }
        next_line_ = 0;
        return DONE;
    }

    std::int32_t band(const _RECT& band, const tagBANDBMP& bitmap, const _RECT& on_page)
    {
        if (!page_ || on_page.top != next_line_) return OUT_OF_ORDER;
        const auto width = unsigned(band.right - band.left);
        // Each pixel has four samples, also in RGB. A band 100 pixels wide thus needs 400 bytes
        // per line with 8 bits and 800 with 16. All bands of a page must be as wide as the first.
        if (bitmap.bytesPerLine < width * SAMPLES * (page_->bits / 8) || (picture_ && width != page_->width))
            return BAD_ARGUMENT;
        if (!picture_) {
            page_->width = width;
            // Made only now that the width is known. The cast drops const because the caller's
            // function takes plain char pointers.
            picture_.emplace(*page_, [this](const std::uint8_t* data, std::size_t length) {
                return option_.write(option_.context, const_cast<char*>(reinterpret_cast<const char*>(data)),
                                     unsigned(length));
            });
        }
        // Moves on by the place on the page, not by the number of lines in the bitmap, which may
        // be smaller.
        next_line_ = on_page.bottom;
        // Lines below the printable length are dropped: with a length of 100, the band from 64 to
        // 128 adds 36 rows.
        for (std::int32_t y = band.top; y < band.bottom && !picture_->full(); ++y)
            if (!picture_->row({{lineOf(bitmap, y), SAMPLES, unsigned(page_->channels.size())}})) return WRITE_FAILED;
        return DONE;
    }

    std::int32_t endPage()
    {
        if (!page_) return OUT_OF_ORDER;
        // Missing lines are filled up so that the picture gets its full height, with 0xFF as white
        // in RGB and 0 as no ink in CMYK. Filling stops at the first failed write. A page without
        // bands has no picture and still succeeds.
        bool written = true;
        while (picture_ && written && !picture_->full()) written = picture_->blankRow(isRgb() ? 0xFF : 0);
        // Both are emptied after a failed write too, so that the next page can begin.
        picture_.reset();
        page_.reset();
        return written ? DONE : WRITE_FAILED;
    }

    static const std::uint8_t* lineOf(const tagBANDBMP& bitmap, std::int32_t y)
    {
        // The line number is widened before multiplying, so that the offset isn't computed in 32
        // bits.
        return static_cast<const std::uint8_t*>(bitmap.data) + std::size_t(y) * bitmap.bytesPerLine;
    }

private:
    static constexpr unsigned SAMPLES = 4;
    // The depth bit is masked off first, so 7 and 0x87 both count as RGB.
    bool isRgb() const { return (record_.format & 0x7F) == 7; }

    const _tagPRTSTRUCT3& record_;
    const tagOPTION& option_;
    std::optional<standin::PAMPAGE> page_;
    std::optional<standin::PAMWRITER> picture_;
    std::int32_t next_line_ = 0;
};

JOB& jobOf(void* handle) { return *static_cast<JOB*>(handle); }

// Passes the call through the kit under its name, with OUT_OF_ORDER as its own answer.
std::int32_t refuse(const char* call)
{
    return kit.call(call, {}, []() -> std::int32_t { return OUT_OF_ORDER; });
}

}  // namespace

STANDIN_EXPORT std::int32_t InitJob(void** job, _tagPRTSTRUCT3* record, tagOPTION* option)
{
    kit.reload();
    // The fields are read before any check, so neither record may be null.
    return kit.call("InitJob", fieldsOf(*record, *option), [&]() -> std::int32_t {
        // Without the depth bit only 4 and 7 are left as valid: 0x84 passes, 0x85 is refused.
        // After a refusal the caller's handle is not set.
        const std::uint32_t colours = record->format & ~0x80u;
        if ((colours != 4 && colours != 7) || record->length == 0 || !option->write) return BAD_ARGUMENT;
        *job = new JOB(*record, *option);
        return DONE;
    });
}

STANDIN_EXPORT std::int32_t InitPage(void* job, tagHTSTRUCT3* record)
{
    return kit.call("InitPage", fieldsOf(*record), [&] { return jobOf(job).beginPage(*record); });
}

STANDIN_EXPORT std::int32_t TerminatePageEx(void* job, tagTPINFOSTRUCT* info)
{
    return kit.call("TerminatePageEx", {{"one", int(info->one)}}, [&] { return jobOf(job).endPage(); });
}

// The job is deleted on return, after the call has been passed to the kit. A page that is still
// open goes with it, without being filled up.
STANDIN_EXPORT std::int32_t DestroyJob(void* job)
{
    const std::unique_ptr<JOB> owned(&jobOf(job));  // also when a failure is played, since nobody asks again
    return kit.call("DestroyJob", {}, []() -> std::int32_t { return DONE; });
}

// No driver calls these.
STANDIN_EXPORT std::int32_t TerminatePage(void*) { return refuse("TerminatePage"); }
STANDIN_EXPORT std::int32_t ResetJob(void**, _tagPRTSTRUCT3*, tagOPTION*) { return refuse("ResetJob"); }
STANDIN_EXPORT std::int32_t BandOut2(void*, int, void**, tagOSDEP3*) { return refuse("BandOut2"); }

#ifndef WITHOUT_OPTIONAL_CALLS

STANDIN_EXPORT std::int32_t BandOut(void* job, const _RECT* band, tagBANDBMP* bitmap, tagBANDBMP*, const _RECT* page,
                                    tagOSDEP3*)
{
    // A band may cover more of the page than it has lines. The rest must be zeros.
    const bool clean = std::all_of(JOB::lineOf(*bitmap, band->bottom),
                                   JOB::lineOf(*bitmap, std::max(band->bottom, page->bottom - page->top)),
                                   [](std::uint8_t byte) { return byte == 0; });
    return kit.call("BandOut",
                    {{"width", band->right}, {"lines", band->bottom}, {"top", page->top}, {"bottom", page->bottom}},
                    [&] { return clean ? jobOf(job).band(*band, *bitmap, *page) : BAD_ARGUMENT; });
}

STANDIN_EXPORT std::int32_t GetCalibData(tag_CalibDataReq_1* request, const char* xio_plugin)
{
    // This call needs no job, so InitJob may not have run and the data are read here as well.
    kit.reload();
    const QJsonObject fields{
        {"tool", request->tool}, {"address", request->address}, {"folder", request->folder}, {"xio", xio_plugin}};
    // A part of the data has come before anything goes wrong.
    std::ofstream file(std::filesystem::path(request->folder) / "calibration.txt");
    // Flushed at once, so that the address is in the file even if the call then fails.
    file << request->address << std::flush;
    // The stream keeps an earlier error, so a file that couldn't be opened is also answered with
    // WRITE_FAILED.
    return kit.call("GetCalibData", fields, [&]() -> std::int32_t { return file << std::endl ? DONE : WRITE_FAILED; });
}

STANDIN_EXPORT std::int32_t GetInkAmount(void*, std::uint32_t*) { return refuse("GetInkAmount"); }

#endif
