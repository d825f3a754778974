// The stand-in of HP's raster library. It writes each page as a PAM image whose comments are the job's and the page's
// settings; a page without a raster becomes a single pixel without ink.
//
// Its data have a row for each model under "models"; a name that ends in "*" stands for all that begin like it. A row's
// "info" is the file that describes the print modes. Media settings that are such a description take its place; other
// markup is refused, and any other text brings the file back.

#include "kits/common/kit.h"
#include "kits/common/pam.h"
#include "kits/hpldrlgl/hpldrlgl.h"

#include <QStringList>
#include <QXmlStreamReader>
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <memory>

using standin::number;

namespace {

enum RESULT : int { SUCCESS = 0, UNKNOWN_MODEL = 1, BAD_ARGUMENT = 2, OUT_OF_ORDER = 3, WRITE_FAILED = 38 };

standin::KIT kit("hpldrlgl");

// By model. Callers of the library hold a lock.
std::map<std::string, std::string> reconfigured;

// The exact name wins, then the longest pattern: for "AB12" a row "AB*" is found before "A*", and
// "*" alone comes last. Without a match the row is empty, which QueryPrinterInfo reports as an
// unknown model.
QJsonObject rowOf(const QString& model)
{
    const QJsonObject models = kit["models"].toObject();
    if (models.contains(model)) return models[model].toObject();
    for (int length = model.size(); length >= 0; --length)
        if (const QString pattern = model.left(length) + '*'; models.contains(pattern))
            return models[pattern].toObject();
    return {};
}

void fill(HPPAPERSOURCE& source, const QJsonValue& data)
{
    // Cuts a longer name to 27 bytes and the terminator.
    std::snprintf(source.name, sizeof source.name, "%s", data["name"].toString().toUtf8().constData());
    for (int type = 0; type < 3; ++type) {
        const auto side = [&](int i) { return std::uint32_t(number(data["margins"][type][i])); };
        source.margins[type] = {side(0), side(1), side(2), side(3)};
    }
}

void fill(HPPRINTERINFO& info, const QJsonObject& row)
{
    // This also zeroes the fields not named, among them paperSourceCount, from which the loop
    // below counts up.
    info = {.size = sizeof info};
    info.capabilities1 = std::uint32_t(number(row["capabilities1"]));
    info.capabilities2 = std::uint32_t(number(row["capabilities2"]));
    info.continuousPrinting = std::uint32_t(number(row["continuousPrinting"]));
    const auto side = [&](int i) { return std::uint16_t(number(row["overspray"][i])); };
    info.overspray = {side(0), side(1), side(2), side(3)};
    for (const QJsonValue source : row["paperSources"].toArray())
        if (info.paperSourceCount < std::size(info.paperSources))
            fill(info.paperSources[info.paperSourceCount++], source);
}

// The texts and attributes of a document by their paths, as "JobInfo/MarginType" and "JobInfo/MarginType@method". There
// are none when it isn't well-formed.
standin::COMMENTS leavesOf(const char* document)
{
    standin::COMMENTS leaves;
    // The names of the elements now open: a start adds one, its end takes it off, so joining them
    // gives the current path.
    QStringList path;
    QXmlStreamReader reader{QByteArray(document)};
    while (!reader.atEnd()) {
        reader.readNext();
        if (reader.isStartElement()) {
            path << reader.name().toString();
            for (const QXmlStreamAttribute& attribute : reader.attributes())
                leaves.emplace_back((path.join('/') + '@' + attribute.name()).toStdString(),
                                    attribute.value().toUtf8());
        } else if (reader.isEndElement()) {
            path.removeLast();
        } else if (reader.isCharacters() && !reader.isWhitespace()) {
            // Indentation between elements is no leaf. Text interrupted by a child element gives
            // several leaves with the same path.
            leaves.emplace_back(path.join('/').toStdString(), reader.text().toUtf8());
        }
    }
    // An error further on also discards the leaves already found. Callers thus see a broken
    // document as an empty one and refuse it.
    return reader.hasError() ? standin::COMMENTS() : leaves;
}

// A print job as a sequence of stages. Its public calls pass through step(), which checks the
// stage they need and moves to the next: IN_JOB, IN_PAGE, IN_RASTER, AFTER_RASTER and back to
// IN_JOB for another page. Pictures leave through the caller's callback in write(), and after one
// failed write each further step fails too.
class JOB {
public:
    // The result is null for a document without a callback.
    static JOB* start(const char* document)
    {
        auto job = std::make_unique<JOB>();
        for (const auto& [path, value] : leavesOf(document)) {
            // Base 0 takes both the "0x" form of a pointer and a decimal cadence. The callback's
            // three attributes stay out of the settings, so no addresses reach the picture's
            // comments.
            const std::uintptr_t numeric = std::strtoull(value.c_str(), nullptr, 0);
            if (path.ends_with("Callback@address")) job->write_ = reinterpret_cast<HPDRLGLWRITE>(numeric);
            else if (path.ends_with("Callback@userData")) job->user_data_ = reinterpret_cast<void*>(numeric);
            else if (path.ends_with("Callback@cadence")) job->cadence_ = numeric;
            else job->settings_.emplace_back(path, value);
        }
        // A cadence of 0 is refused because write() advances by it and would never end. Ownership
        // passes to the handle, which JobEnd or JobAbort deletes; a refused job is freed here.
        return job->write_ && job->cadence_ ? job.release() : nullptr;
    }

    int startPage(const char* document)
    {
        const standin::COMMENTS size = leavesOf(document);
        if (size.empty()) return BAD_ARGUMENT;
        // Built afresh from the job's settings, so that nothing of the previous page carries over.
        page_settings_ = settings_;
        page_settings_.insert(page_settings_.end(), size.begin(), size.end());
        return step(IN_JOB, IN_PAGE);
    }

    int startRaster(const char* document, unsigned width, unsigned height)
    {
        // The planes' layouts are joined, and each distinct letter is a channel, in the order of
        // first appearance. The bits per channel are the letters divided by the channels: four
        // planes of eight letters, one letter to a plane, make 32 / 4 = 8. This presumes that all
        // channels have equally many bits.
        std::string layout, channels;
        for (const auto& [path, value] : leavesOf(document))
            if (path.ends_with("/Plane@layout")) layout += value;
        for (const char letter : layout)
            if (channels.find(letter) == channels.npos) channels += letter;
        // Also keeps the division below from dividing by zero. Refusing before step() leaves the
        // job IN_PAGE, so the caller can start the raster again.
        if (channels.empty() || !width || !height) return BAD_ARGUMENT;
        if (const int result = step(IN_PAGE, IN_RASTER)) return result;
        startPicture(width, height, unsigned(layout.size() / channels.size()), channels);
        return SUCCESS;
    }

    int row(const void* data)
    {
        // Moves nowhere; it only checks the stage and that no write has failed.
        if (const int result = step(IN_RASTER, IN_RASTER)) return result;
        if (picture_->full()) return OUT_OF_ORDER;
        return picture_->row(data) ? SUCCESS : WRITE_FAILED;
    }

    unsigned rows() const { return picture_ ? picture_->rows() : 0; }
    // A raster that lacks rows is refused by way of NOWHERE and stays open, so the missing rows
    // can still come.
    int endRaster() { return step(IN_RASTER, picture_ && picture_->full() ? AFTER_RASTER : NOWHERE); }
    // Accepted before or after the page's raster, but not during it or between pages.
    int preview() { return stage_ == IN_PAGE ? step(IN_PAGE, IN_PAGE) : step(AFTER_RASTER, AFTER_RASTER); }

    int endPage()
    {
        // A page without a raster gets its picture here. The stage is set directly, and the step()
        // below still reports a failure to write that picture.
        if (stage_ == IN_PAGE) {
            startPicture(1, 1, 8, "K");
            picture_->blankRow(0);
            stage_ = AFTER_RASTER;
        }
        return step(AFTER_RASTER, IN_JOB);
    }

    // Fails while a page is open or after a failed write. In the latter case only JobAbort can
    // release the job.
    int end() { return step(IN_JOB, IN_JOB); }

private:
    // NOWHERE is never the job's stage, only a target that makes step() refuse.
    enum STAGE { IN_JOB, IN_PAGE, IN_RASTER, AFTER_RASTER, NOWHERE };

    int step(STAGE from, STAGE to)
    {
        // Checked first, so that a failed write is reported even to a call that is out of order as
        // well.
        if (write_failed_) return WRITE_FAILED;
        if (stage_ != from || to == NOWHERE) return OUT_OF_ORDER;
        stage_ = to;
        return SUCCESS;
    }

    void startPicture(unsigned width, unsigned height, unsigned bits, const std::string& channels)
    {
        // The callback keeps this pointer, so a JOB must not be moved or copied. start() puts it
        // on the heap, where its address stays the same.
        picture_.emplace(standin::PAMPAGE{width, height, bits, channels, page_settings_, kit.discardsPictures()},
                         [this](const std::uint8_t* data, std::size_t length) { return write(data, length); });
    }

    bool write(const std::uint8_t* data, std::size_t length)
    {
        // Hands the data over in pieces of at most cadence_ bytes: 10000 bytes at a cadence of
        // 4096 go out as 4096, 4096 and 1808. An answer other than the piece's length ends the
        // loop and marks the job as failed.
        for (std::size_t done = 0; done < length && !write_failed_; done += cadence_) {
            const unsigned piece = unsigned(std::min(cadence_, length - done));
            write_failed_ = write_(data + done, piece, user_data_) != piece;
        }
        return !write_failed_;
    }

    HPDRLGLWRITE write_ = nullptr;
    void* user_data_ = nullptr;
    std::size_t cadence_ = 0;
    bool write_failed_ = false;
    STAGE stage_ = IN_JOB;
    standin::COMMENTS settings_, page_settings_;
    std::optional<standin::PAMWRITER> picture_;
};

// Nothing is checked: the handle must come from a successful JobStart and must not have been
// freed.
JOB& jobOf(void* handle) { return *static_cast<JOB*>(handle); }

}  // namespace

STANDIN_EXPORT int HPDRLGL_QueryPrinterInfo(const char* model, HPPRINTERINFO* info, int)
{
    kit.reload();
    return kit.call(__func__, {{"model", model}}, [&]() -> int {
        const QJsonObject row = rowOf(model);
        if (row.isEmpty()) return UNKNOWN_MODEL;
        // The caller sets the size before the call, as proof that both sides mean the same
        // structure.
        if (info->size != sizeof *info) return BAD_ARGUMENT;
        fill(*info, row);
        return SUCCESS;
    });
}

STANDIN_EXPORT int HPDRLGL_QueryPrinterInfoXML(const char* model, char* buffer, std::uint32_t* size, int)
{
    return kit.call(__func__, {{"model", model}}, [&]() -> int {
        // A description set by Reconfigure goes before the file. It is kept under the exact model
        // name, not under a pattern.
        const std::optional<std::string> document = reconfigured.contains(model)
                                                        ? reconfigured[model]
                                                        : kit.file(rowOf(model)["info"].toString().toStdString());
        if (!document) return UNKNOWN_MODEL;
        const auto needed = std::uint32_t(document->size() + 1);
        // Without a buffer the caller learns the size, terminator included: 501 for 500 bytes of
        // text. A buffer that is too small gets nothing, and *size stays as it was.
        if (buffer && *size < needed) return BAD_ARGUMENT;
        if (buffer) std::memcpy(buffer, document->c_str(), needed);
        *size = needed;
        return SUCCESS;
    });
}

STANDIN_EXPORT int HPDRLGL_ReconfigureMediaSettingsByBuffer(const char* model, const void* settings, unsigned length)
{
    return kit.call(__func__, {{"model", model}, {"settings", kit.bytes(settings, length)}}, [&]() -> int {
        const std::string text(static_cast<const char*>(settings), length);
        // Judged by its beginning alone; the description isn't parsed here. It stays in force
        // across jobs until other settings for the same model replace or erase it.
        const bool is_description = text.starts_with("<PrinterInfo");
        if (text.starts_with('<') && !is_description) return BAD_ARGUMENT;
        if (is_description) reconfigured[model] = text;
        else reconfigured.erase(model);
        return SUCCESS;
    });
}

STANDIN_EXPORT int HPDRLGL_JobStart(void** job, const char* document)
{
    kit.reload();  // callers ask for a printer's description once, and then start any number of jobs
    return kit.call(__func__, {{"text", document}}, [&]() -> int {
        *job = JOB::start(document);
        return *job ? SUCCESS : BAD_ARGUMENT;
    });
}

STANDIN_EXPORT int HPDRLGL_PageStart(void* job, const char* document)
{
    return kit.call(__func__, {{"text", document}}, [&] { return jobOf(job).startPage(document); });
}

STANDIN_EXPORT int HPDRLGL_RasterStart(void* job, const char* document, int, int, int, unsigned width, unsigned height,
                                       unsigned width2, unsigned height2)
{
    return kit.call(__func__, {{"text", document}, {"width", int(width)}, {"height", int(height)}}, [&]() -> int {
        if (width2 != width || height2 != height) return BAD_ARGUMENT;
        return jobOf(job).startRaster(document, width, height);
    });
}

// Only a row that fails is recorded; the others are counted at the raster's end.
STANDIN_EXPORT int HPDRLGL_RasterRow(void* job, const void* row)
{
    // A played result, even 0, takes the place of the row, which then never reaches the picture.
    // The raster is short of it at its end.
    const std::optional<std::int64_t> played = kit.play(__func__);
    const int result = played ? int(*played) : jobOf(job).row(row);
    if (result != SUCCESS) kit.record(__func__, {{"rows", int(jobOf(job).rows())}, {"result", result}});
    return result;
}

STANDIN_EXPORT int HPDRLGL_RasterEnd(void* job)
{
    return kit.call(__func__, {{"rows", int(jobOf(job).rows())}}, [&] { return jobOf(job).endRaster(); });
}

STANDIN_EXPORT int HPDRLGL_EmbedPrintPreview(void* job, const void* jpeg, unsigned length)
{
    return kit.call(__func__, {{"jpeg", kit.bytes(jpeg, length)}}, [&] { return jobOf(job).preview(); });
}

STANDIN_EXPORT int HPDRLGL_PageEnd(void* job)
{
    return kit.call(__func__, {}, [&] { return jobOf(job).endPage(); });
}

STANDIN_EXPORT int HPDRLGL_JobEnd(void* job)
{
    return kit.call(__func__, {}, [&] {
        const int result = jobOf(job).end();
        // After a failure the handle stays valid, and the caller still has to abort the job.
        if (result == SUCCESS) delete &jobOf(job);
        return result;
    });
}

STANDIN_EXPORT int HPDRLGL_JobAbort(void* job)
{
    // Outside the call's work, so that the job is freed even when another result is played.
    delete &jobOf(job);
    return kit.call(__func__, {}, []() -> int { return SUCCESS; });
}
