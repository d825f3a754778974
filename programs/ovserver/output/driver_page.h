#pragma once
// Pages that stand in a file just as a driver takes them. Sheets and duplex jobs are made of them.

#include "kxlib/plugins/input_filter.h"
#include "kxlib/store/earlier_items.h"
#include "shared/render/hosts/printer_driver.h"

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
// Its media set-up and the driver's options, as they were then.
KXEARLIERITEMS::ITEMS renderedSetups(const KXJOB& job);
// The driver that it was rendered for. Null after logging.
std::unique_ptr<PRINTERDRIVEROBJECT> renderedDriver(const KXJOB& job, PAGESETUP& pagesetup);
// By the same driver, with the same options and for the same paper: only such pages are printed together.
bool renderedAlike(const KXJOB& a, const KXJOB& b);
