#pragma once
// A job in the SDK: start, then for each page startPage, its lines from the top and endPage, then endJob. A job that
// is destroyed before its end is cancelled. One thread at a time uses a job. An int is 0 or, after logging, -1.

#include "libs/hp_common/row_converter.h"
#include "libs/libkx_hplfp/settings.h"
#include "libs/libkx_hplfp/sinks.h"

namespace hplfp {

struct JOBSETUP {
    std::string model;
    USERGUI options;
    std::string name;
    std::string colourspace = "RGB";  // of the lines: a letter for each plane
    unsigned bits = 8;                // of their samples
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

    // The steps of a start: opening the SDK for the setup, and then taking over a packer of its device.
    int select(const JOBSETUP& setup);
    HPLFPSDK::IPacker::IJobSettings* adopt(HPLFPSDK::IPacker& packer, std::function<void()> discard);
    int begun(unsigned new_job_result);

    // Cancels a running job and gives the packer back. The destructor of whoever owns the sink calls it.
    void abandon();

    bool isRunning() const { return running_; }
    const DEVICE& device() const { return printer_->device(); }
    const char* rasterConfigKey() const { return selection_.mode.raster_config_key.c_str(); }

private:
    struct PAGE {
        unsigned id = 0, width = 0, height = 0;  // the width is that of the printer's rows
        hp::ROWCONVERTER converter;
        std::vector<std::uint8_t> band;  // the rows that the SDK is about to get
        unsigned rows_written = 0, rows_in_band = 0;
    };
    int passBand(PAGE& page);

    std::unique_ptr<HPLFPSDKlib> printer_;
    SELECTION selection_;
    std::string name_, colourspace_;
    HPLFPSDK::IPacker* packer_ = nullptr;
    std::function<void()> discard_;
    bool running_ = false;
    std::optional<PAGE> page_;
};

// A job that is packed into a print file. It needs no printer.
class PRINTJOB final : public PACKEDJOB {
public:
    static std::unique_ptr<PRINTJOB> startJob(const JOBSETUP& setup, WRITER write);  // null after logging
    ~PRINTJOB() override { abandon(); }

private:
    explicit PRINTJOB(WRITER write) : file_(std::move(write)) {}
    int checkSink() const override;

    HPLFPSDKDataSink file_;
};

}  // namespace hplfp
