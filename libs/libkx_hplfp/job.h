#pragma once
// A job in the SDK: start, then for each page startPage, its lines from the top and endPage, then endJob. A job that
// is destroyed before its end is cancelled. One thread at a time uses a job. An int is 0 or, after logging, -1.

#include "kxlib/threads/pool.h"
#include "libs/hp_common/row_converter.h"
#include "libs/libkx_hplfp/calls.h"
#include "libs/libkx_hplfp/settings.h"
#include "libs/libkx_hplfp/sinks.h"

namespace hplfp {

struct JOBSETUP {
    std::string model;
    std::string address;  // the printer's, as the name of a file
    USERGUI options;
    std::string name;
    std::string colourspace = "RGB";  // of the lines: a letter for each plane
    unsigned bits = 8;                // of their samples
    hp::RESOLUTION resolution = {};   // of pages that were drawn earlier; else they follow the print mode
    hp::RGBNUMBERS numbers = hp::RGBNUMBERS::SRGB;
};

// What print jobs and measurement jobs share.
class PACKEDJOB {
public:
    PACKEDJOB(const PACKEDJOB&) = delete;

    int startPage(unsigned width, unsigned height);  // pixels at the print mode's resolution
    int writeScanline(const std::uint8_t* line);
    int endPage();
    int endJob();  // it ends an open page first

protected:
    PACKEDJOB() = default;
    virtual ~PACKEDJOB() = default;

    // Tells whether all bytes that the packer has made so far have got through.
    virtual int checkSink() const = 0;

    // Calls to the packer, which own what they use. `pack` gives the SDK's result. `packBehind` may go on while the
    // next rows come; its result comes from the next call of either.
    using CALL = std::function<unsigned()>;
    virtual unsigned pack(const CALL& call) { return call(); }
    virtual unsigned packBehind(const CALL& call) { return call(); }

    // The steps of a start: opening the SDK for the setup, and then taking over a packer of its device.
    int select(const JOBSETUP& setup);
    HPLFPSDK::IPacker::IJobSettings* adopt(HPLFPSDK::IPacker& packer, std::function<void(const DEVICE&)> discard);
    int begun(unsigned new_job_result);

    // What cancels a running job and gives the packer back; empty if there is none. Whoever owns the sink runs it.
    std::function<void()> takeEnd();

    bool isRunning() const { return running_; }
    const DEVICE& device() const { return printer_->device(); }
    const char* rasterConfigKey() const { return selection_.mode.raster_config_key.c_str(); }

private:
    struct PAGE {
        unsigned id = 0, width = 0, height = 0;  // the width is that of the printer's rows
        hp::ROWCONVERTER converter;
        std::shared_ptr<std::vector<std::uint8_t>> rows, rows_in_work;  // that come, and that the SDK packs
        unsigned most_rows = 0, rows_collected = 0, rows_written = 0;
        std::shared_ptr<std::atomic<unsigned>> rows_packed;
    };
    int passRows(PAGE& page);
    int checkPacked(unsigned result) const;

    std::shared_ptr<HPLFPSDKlib> printer_;
    SELECTION selection_;
    std::string name_, colourspace_;
    HPLFPSDK::IPacker* packer_ = nullptr;
    std::function<void(const DEVICE&)> discard_;
    bool running_ = false;
    std::optional<PAGE> page_;
};

// A job that is packed into a print file. It needs no printer. Should the SDK never return from a call, the job fails
// after a time limit, or with its thread's task.
class PRINTJOB final : public PACKEDJOB {
public:
    static std::unique_ptr<PRINTJOB> startJob(const JOBSETUP& setup, WRITER write);  // null after logging
    ~PRINTJOB() override;

private:
    explicit PRINTJOB(WRITER write) : file_(std::make_shared<HPLFPSDKDataSink>(std::move(write))) {}
    int checkSink() const override;
    unsigned pack(const CALL& call) override;
    unsigned packBehind(const CALL& call) override;
    unsigned endOfCall();

    const std::shared_ptr<HPLFPSDKDataSink> file_;
    const std::shared_ptr<SDKCALLS> calls_ = std::make_shared<SDKCALLS>();
    const ABORTFLAG* const stop_ = threadpoolOwnAbortFlag();
    std::shared_ptr<SDKCALLS::CALL> call_;  // in work
    std::shared_ptr<unsigned> result_;      // of that call
};

}  // namespace hplfp
