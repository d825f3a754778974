#pragma once
// Pages that stand in a file just as a driver takes them. Sheets and duplex jobs are made of them.

#include "kxlib/plugins/input_filter.h"

#include <memory>
#include <optional>

// A page of a job, read through the filter of imaged pages. One thread at a time.
class DRIVERPAGE {
public:
    static std::unique_ptr<DRIVERPAGE> open(const KXJOB& job, RIPJOBPAGETYPE type);  // null after logging
    DRIVERPAGE(const DRIVERPAGE&) = delete;
    ~DRIVERPAGE();

    // The next line, over what `to` holds. It may be wider and has the page's planes without alpha.
    int read(SCANLINEBUF& to);

    RIPJOBPAGE page;
    SCANLINEBUF format;  // of its lines, without alpha

private:
    DRIVERPAGE() = default;
    bool openFilter(const INPUTFILTERINFO& info);
    void describeLines();

    KXJOB job_;
    PAGESETUP pagesetup_;
    InputFilterObject filter_;
    void* reader_ = nullptr;
    std::unique_ptr<SCANLINEBUF> line_;  // as it is stored
    std::unique_ptr<SCANLINEBUF> flat_;  // without its alpha, where it has one
    unsigned next_ = 0;
};

// The page set-up that the job was rendered with. Empty after logging: it has none.
std::optional<PAGESETUP> renderedPagesetup(const KXJOB& job);
