#pragma once
// What a render node asks of its master while it works on one job, and what it reports. It gets only what that job
// needs: the files that the job names, what its driver reads of the installation, the items that the job names or an
// item that was given before, and their profiles and logos. Nothing here changes the job but its progress, so the node
// may go at any moment.

#include "kxlib/store/earlier_items.h"
#include "shared/daemon/job_needs.h"
#include "shared/daemon/rpc_service.h"

#include <functional>
#include <set>
#include <string>
#include <vector>

bool isToPrint(const RIPJOBPAGE& page);  // alone or on a sheet

class NODECALLS {
public:
    // As they were sent to the node. `page_imaged` gets the pages of a document, each while the node images the next
    // one. It answers the job of that next page, on which the node works from there on; without one the node's step
    // fails.
    NODECALLS(KXJOB job, const SYSTEMSETTINGS& settings, const PAGENEEDS& needs,
              std::function<std::optional<KXJOB>(const KXJOB& page)> page_imaged);
    NODECALLS(const NODECALLS&) = delete;
    ~NODECALLS();  // removes the node's files that nobody has kept

    void serve(KXRPC& node, const ABORTFLAG& abort);  // until the node is done or gone
    void keepFilesOf(KXJOB result);                   // they belong to a job of the queue now

    struct REPORT {
        bool done = false;
        bool failed = false, cancelled = false;
        bool lacks_room = false;     // on the node's disk, which is why it has failed
        bool node_stops = false;     // in good order, and the job is still to be done
        bool other_fonts = false;    // than the page in work needs
        std::vector<KXJOB> results;  // every path in them is a file of the job, or one that the node has sent
    };
    const REPORT& report() const { return report_; }
    const KXEARLIERITEMS::ITEMS& givenItems() const { return given_; }  // as the node has read them

private:
    void allowWhatIsNamedBy(PACKETITEM item);
    bool gives(const std::string& path, const std::string& real) const;

    int getItem(KXRPC& node);
    int getFile(KXRPC& node);
    int getFileDigest(KXRPC& node);
    int listData(KXRPC& node);
    int putFile(KXRPC& node);
    int jobUpdate(KXRPC& node);
    int jobFailed(KXRPC& node);
    int jobCancelled(KXRPC& node);
    int finalise(KXRPC& node);

    KXJOB job_;
    const SYSTEMSETTINGS settings_;
    const unsigned started_id_;  // by which the node calls the job
    const std::function<std::optional<KXJOB>(const KXJOB& page)> page_imaged_;
    std::set<ITEMNAME> items_;
    std::set<std::string> job_files_, profiles_, logos_;
    KXEARLIERITEMS::ITEMS given_;
    std::set<std::string> data_, data_files_;  // what the page reads of the installation
    std::set<std::string> received_;           // that no job names yet
    REPORT report_;
};
