// Prints a chart through the maker's library, waits while it dries and is measured, and keeps the
// text of the measurement. The caller's thread sends the file in pieces and then asks at
// intervals, while the library calls Accel_StatusCallBack on a thread of its own. They meet in the
// atomic flags: takeReport sets `failed_` or `cancelled_` before `reported_`, so whoever sees
// `reported_` can rely on the others. The STEP that each stage answers decides whether the next
// one may follow.
#define KX_LOG_SOURCE "spectroproofer"
#include "libs/libkx_epson/accel_session.h"

#include "kits/bundle.h"
#include "kxlib/files/files.h"
#include "kxlib/jobs/jobs.h"
#include "kxlib/threads/guarded.h"
#include "kxlib/threads/device_time.h"

#include <filesystem>

#define FAILURE(step, ...) (KXLOG(LOG_LEVEL_ERROR, __VA_ARGS__), STEP::step)

namespace epson {
namespace {

// Codes up to LAST_AT_WORK, such as 0x100, keep waitUntilPrinted waiting. A higher one ends that
// wait, as a failure if it is PRINTER_ERROR, CANCELLED or UNKNOWN_ERROR.
enum STATUSCODE : int {
    LAST_AT_WORK = 0x1ff,
    MEASURED = 0x520,
    LABEL_DRAWN = 0x580,
    ENDED = 0x800,
    PRINTER_ERROR = 0xb00,
    CANCELLED = 0xb10,
    UNKNOWN_ERROR = 0xf00
};
// BUSY is an answer of the library, after which endPage tries again; the other two are what the
// callback hands back to it.
enum RESULT : int { NO_MEASUREMENT = 0x20001, INVALID_ARGUMENT = 0x20002, BUSY = 0x400002 };

// The library is one for all printers: the first session starts it, and the last one ends it.
std::mutex library_mutex;
unsigned library_users = 0;

}  // namespace

// Undoes just what was reached: a session that failed early has no document, connection or
// context. `kit_` is set only once startLibrary has counted this session, so one that failed there
// doesn't end the library for the others.
ACCELSESSION::~ACCELSESSION()
{
    if (document_) {
        kit_->stopDocument(context_, *document_);
        kit_->deleteDocument(context_, *document_);
    }
    if (connected_) kit_->closeConnection(context_);
    if (context_) kit_->releaseContext(context_, 0);
    const std::lock_guard lock(library_mutex);
    if (kit_ && --library_users == 0) kit_->terminate(0);
}

STEP ACCELSESSION::startLibrary()
{
    const std::string directory = pathInInstallation("lib/epson/plugins/ACCEL_SDK"), temporary = getOSTempDirectory();
    if (std::error_code unreadable; !std::filesystem::exists(directory, unreadable))
        return FAILURE(FAILED, "Cannot find SpectroProofer dlls: %s is missing", directory.c_str());
    const ACCELFUNCTIONS* const kit = accel();
    if (!kit) return FAILURE(FAILED, "Cannot open plugin/dll %s/Library/libACCEL.so", directory.c_str());

    constexpr int interface_version = 256;
    const std::lock_guard lock(library_mutex);
    // The lock is held during initialise, so a second session can't use the library before it is
    // ready. The count rises only after success, so after a failed start the next session tries
    // afresh.
    if (library_users == 0 && kit->initialise(interface_version, directory.c_str(), directory.size(), temporary.c_str(),
                                              temporary.size(), 0x80000000, 0) != 0)
        return FAILURE(FAILED, "Error while initialising dll");
    ++library_users;
    kit_ = kit;
    return STEP::DONE;
}

STEP ACCELSESSION::open(const std::string& printer_name, const std::string& address)
{
    if (const STEP step = startLibrary(); step != STEP::DONE) return step;
    context_ = kit_->createContext(0);
    if (!context_) return FAILURE(FAILED, "Error while initialising dll");
    if (kit_->setPrinterModel(context_, printer_name.c_str(), printer_name.size()) != 0)
        return FAILURE(FAILED, "Error while setting printer");
    constexpr int over_the_network = 4;
    connected_ = kit_->openConnection(context_, over_the_network, address.c_str(), address.size()) == 0;
    // Nothing is on paper yet, so a printer that doesn't answer is worth another attempt; one
    // without the instrument isn't.
    if (!connected_) return FAILURE(NOT_BEGUN, "Error while openning printer connection");
    ACCELINFO info{};
    if (kit_->printerInfo(context_, &info) != 0) return FAILURE(NOT_BEGUN, "Error while fetching printer information");
    if (!info.spectroProofer) return FAILURE(FAILED, "Printer does not have a SpectroProofer unit installed");
    return STEP::DONE;
}

STEP ACCELSESSION::printChart(const CHARTLAYOUT& layout, const PAGEFILE& file, KXJOB& job)
{
    const KXFILE stream = KX_fopen(file.path, "rb");
    if (!stream) return FAILURE(FAILED, "Cannot open %s", file.path.c_str());
    STEP step = startPage(layout);
    if (step == STEP::DONE) step = send(stream.get(), file.size, job.id);
    if (step != STEP::DONE) return step;

    step = waitUntilPrinted();
    // A stopped job gets a single attempt to end its page, without the retries of endPage, which
    // would wait again.
    if (step == STEP::STOPPED) kit_->endPage(context_, *document_);
    if (step == STEP::DONE) step = endPage();
    if (step != STEP::DONE) return step;
    // The page has ended by now, so it is noted before the long wait, whatever becomes of the
    // measurement.
    notePrintedPage(job);
    return waitForReport();
}

STEP ACCELSESSION::startPage(const CHARTLAYOUT& layout)
{
    int document = 0;
    if (kit_->createDocument(context_, &document) != 0)
        return FAILURE(NOT_BEGUN, "Cannot create SpectroProofer document");
    // Kept at once, so that the destructor deletes the document if a later step fails.
    document_ = document;
    document_record_ = layout.document(document);
    if (kit_->startDocument(context_, document, &document_record_) != 0)
        return FAILURE(FAILED, "Cannot start SpectroProofer document");
    if (kit_->setStatusCallback(context_, document, Accel_StatusCallBack, this) != 0)
        return FAILURE(FAILED, "Cannot print SpectroProofer document");
    measurement_record_ = layout.measurement();
    std::vector<ACCELSEGMENT> segments = layout.dryingSegments();
    if (kit_->startPage(context_, document, segments.data(), int(segments.size()), measurement_record_.get(), 1) != 0)
        return FAILURE(FAILED, "Cannot start SpectroProofer page");
    return STEP::DONE;
}

// A size of 0 is unknown, and shows no progress.
STEP ACCELSESSION::send(FILE* file, std::uint64_t size, unsigned job_id)
{
    std::vector<char> piece(65536);
    std::uint64_t sent = 0, shown = 0;
    while (const std::size_t length = std::fread(piece.data(), 1, piece.size(), file)) {
        if (abort_) return STEP::STOPPED;
        if (reported_ && !labelling_) return STEP::DONE;  // the printer takes no more of the chart
        if (kit_->write(context_, *document_, piece.data(), length) != 0)
            return FAILURE(BROKEN_OFF, "Error while writing to printer");
        standstill_.end();
        sent += length;
        // Progress moves in steps of at least 5%. Of 10,000,000 bytes, seven pieces of 65,536 make
        // 4%; the eighth makes 5% and is shown. A file that has grown beyond `size` shows nothing
        // more.
        if (size == 0 || sent > size || sent * 100 / size < shown + 5) continue;
        shown = sent * 100 / size;
        KXJobSetPercentage(job_id, static_cast<unsigned>(shown));
    }
    // fread gives 0 at the end as well as on an error, so the two are told apart here. A file
    // shorter than announced fails too.
    if (std::ferror(file) || sent < size) return FAILURE(FAILED, "Error while reading from file");
    return STEP::DONE;
}

STEP ACCELSESSION::waitUntilPrinted()
{
    if (abort_) return STEP::STOPPED;
    do {
        int code = 0;
        if (askStatus(context_, *document_, code) != 0) return FAILURE(FAILED, "Cannot retrieve SpectroProofer status");
        if (code == PRINTER_ERROR || code == CANCELLED || code == UNKNOWN_ERROR)
            return FAILURE(FAILED, "The printer has not printed the chart, status = %x", code);
        if (code > LAST_AT_WORK || reported_) return STEP::DONE;
    } while (pause());
    return STEP::STOPPED;
}

STEP ACCELSESSION::endPage()
{
    do {
        const int result = kit_->endPage(context_, *document_);
        if (result == 0) return STEP::DONE;
        if (result != BUSY || failed_) return FAILURE(FAILED, "Cannot end SpectroProofer document");
    } while (pause());
    return STEP::STOPPED;
}

// Drying alone may take a day, so this wait has no time limit. Whoever switches the printer off meanwhile, as for
// another paper, mustn't get the page twice. It is given up only if it doesn't answer either.
STEP ACCELSESSION::waitForReport()
{
    int code = 0;
    // pause() also answers false when the printer seems to be switched off. Then askStatus
    // decides: a result of 0 keeps the loop going.
    while (!reported_)
        if (!pause() && (abort_ || askStatus(context_, *document_, code) != 0)) return STEP::STOPPED;
    return failed_ ? STEP::FAILED : STEP::DONE;
}

STEP ACCELSESSION::printLabel(const std::string& path, int top)
{
    labelling_ = true;
    // Cleared before the label is set up, since the chart's own report has left it true and would
    // end the wait for the label at once.
    reported_ = false;
    if (const int error = kit_->setupLabel(context_, *document_, 1, 1, top))
        return FAILURE(FAILED, "Cannot setup calcheck label, error = %d", error);
    const KXFILE stream = KX_fopen(path, "rb");
    if (!stream) return FAILURE(FAILED, "Cannot open %s for read", path.c_str());
    // The chart isn't printed a second time for its label's sake.
    if (const STEP step = send(stream.get(), 0, 0); step != STEP::DONE)
        return step == STEP::BROKEN_OFF ? STEP::FAILED : step;
    if (failed_) return STEP::FAILED;
    if (cancelled_) {
        KXLOG(LOG_LEVEL_WARNING, "The job was cancelled at the printer; the chart stays without its label");
        return STEP::DONE;
    }
    if (const int error = kit_->drawLabel(context_, *document_, 1))
        return FAILURE(FAILED, "Cannot draw calcheck label, error = %d", error);
    return waitForReport();
}

STEP ACCELSESSION::finish()
{
    if (kit_->endDocument(context_, *document_) != 0) return FAILURE(FAILED, "Cannot end SpectroProofer document");
    if (kit_->deleteDocument(context_, *document_) != 0)
        return FAILURE(FAILED, "Cannot delete SpectroProofer document");
    // Only now has the destructor no document left to stop; after a failure above it still stops
    // and deletes it.
    document_.reset();
    return STEP::DONE;
}

std::optional<std::string> ACCELSESSION::measurement() const
{
    const std::lock_guard lock(mutex_);
    return measurement_;
}

// The answer is false when the job was stopped meanwhile, or its printer switched off.
bool ACCELSESSION::pause()
{
    // The sleep comes first, so a loop that goes on despite a standstill still waits between its
    // questions.
    return !KX_sleepCancelAllowed(deviceTime(std::chrono::seconds(1)), &abort_) && !standstill_.isFinalWhileMeasuring();
}

int ACCELSESSION::askStatus(void* context, int document, int& code) const
{
    ACCELSTATUS status{.one = 1};
    const int result = kit_->status(context, document, &status);
    code = status.code;
    return result;
}

int ACCELSESSION::Accel_StatusCallBack(void* context, int document, void* session)
{
    if (!context || document < 0 || !session) return INVALID_ARGUMENT;
    ACCELSESSION& self = *static_cast<ACCELSESSION*>(session);
    const KXLOGJOB logging(self.logs_for_);
    return self.takeReport(context, document);
}

// A failure stays one, whatever the printer reports after it.
int ACCELSESSION::takeReport(void* context, int document)
{
    int code = 0;
    int result = askStatus(context, document, code);
    if (result != 0) {
        KXLOG(LOG_LEVEL_ERROR, "Cannot retrieve SpectroProofer status");
    } else if (code == MEASURED) {
        // The measurement is taken once; a repeated report of it is ignored.
        if (reported_) return 0;
        result = takeMeasurement(context, document);
    } else if (code == ENDED || code == CANCELLED) {
        kit_->acknowledge(context, document);
        if (code == CANCELLED) cancelled_ = true;
    } else if (code == UNKNOWN_ERROR || code == PRINTER_ERROR) {
        KXLOG(LOG_LEVEL_ERROR, "An unknown error occured");
        kit_->acknowledge(context, document);
        failed_ = true;
    } else if (code != LABEL_DRAWN) {
        // Any other code must not set `reported_`, which would end the wait too early.
        return 0;
    }
    if (result != 0) failed_ = true;
    // ENDED gets here without a measurement, so a wait that ended well doesn't prove that
    // measurement() has a text.
    reported_ = true;
    return result;
}

int ACCELSESSION::takeMeasurement(void* context, int document)
{
    ACCELRESULT* const measured = kit_->measurement(context, document, 1, 0, -1);
    if (!measured) {
        KXLOG(LOG_LEVEL_ERROR, "Error initiating patch measurement");
        return NO_MEASUREMENT;
    }
    const int result = guarded<int>(NO_MEASUREMENT, [&] {
        const std::lock_guard lock(mutex_);
        // Copied with its length, as the library's buffer is released below. An empty result is no
        // error here, and leaves `measurement_` as it was.
        if (measured->data && measured->length > 0) measurement_.emplace(measured->data, measured->length);
        return 0;
    });
    kit_->releaseMeasurement(context, document, measured);
    return result;
}

}  // namespace epson
