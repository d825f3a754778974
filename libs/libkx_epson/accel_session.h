#pragma once
// One document in the maker's measuring library, from opening the printer to closing it. One thread calls it, while the
// library reports from another.

#include "libs/libkx_epson/chart_layout.h"

#include "kxlib/jobs/standstill.h"
#include "kxlib/log/log.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <string>

namespace epson {

// How a step has ended. Failures are logged where they are found. STOPPED: by the worker's flag, or since the printer
// was switched off.
enum class STEP { DONE, STOPPED, FAILED, NOT_BEGUN, BROKEN_OFF };  // after the last two it is tried again

class ACCELSESSION {
public:
    ACCELSESSION(int printer_id, const ABORTFLAG& abort) : abort_(abort), standstill_(printer_id) {}
    ACCELSESSION(const ACCELSESSION&) = delete;
    ~ACCELSESSION();  // stops the document if it wasn't finished

    // These are called in this order, as long as they answer DONE. The label may be left out.
    [[nodiscard]] STEP open(const std::string& printer_name, const std::string& address);
    [[nodiscard]] STEP printChart(const CHARTLAYOUT& layout, const PAGEFILE& file, KXJOB& job);
    [[nodiscard]] STEP printLabel(const std::string& path, int top);
    [[nodiscard]] STEP finish();

    // This gives the CGATS text of the chart, if the printer has measured it.
    std::optional<std::string> measurement() const;

private:
    STEP startLibrary();
    STEP startPage(const CHARTLAYOUT& layout);
    STEP send(FILE* file, std::uint64_t size, unsigned job_id);
    STEP waitUntilPrinted();
    STEP endPage();
    STEP waitForReport();
    bool pause();
    int askStatus(void* context, int document, int& code) const;

    static int Accel_StatusCallBack(void* context, int document, void* session);
    int takeReport(void* context, int document);
    int takeMeasurement(void* context, int document);

    const ABORTFLAG& abort_;
    STANDSTILL standstill_;
    const ACCELFUNCTIONS* kit_ = nullptr;  // set while this session uses the library
    void* context_ = nullptr;
    bool connected_ = false, labelling_ = false;
    std::optional<int> document_;
    ACCELDOCUMENT document_record_{};  // the library may look at both records until the document ends
    std::unique_ptr<ACCELMEASUREMENT> measurement_record_;
    const unsigned logs_for_ = KXLOGJOB::current();  // the job, also on the library's thread

    // The library's thread writes these; `reported_` comes last.
    mutable std::mutex mutex_;
    std::optional<std::string> measurement_;
    std::atomic<bool> failed_ = false, cancelled_ = false, reported_ = false;
};

}  // namespace epson
