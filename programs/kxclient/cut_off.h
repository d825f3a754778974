#pragma once
// What `print` tells at a terminal of pages that wait, since they don't fit on their paper.

#include "kxlib/items/job.h"
#include "programs/kxclient/connection.h"

#include <string>
#include <vector>

class PAGESCUTOFF {
public:
    void add(const KXJOB& job);
    void tellHowTheyGoOn(SERVERCONNECTION& server) const;

private:
    void tellOfA3(SERVERCONNECTION& server, const std::string& numbers) const;
    void tellHowTheyFit(SERVERCONNECTION& server, const std::string& numbers) const;

    std::vector<unsigned> ids_;
    KXJOB last_;
    bool all_fit_on_a3_ = true;
    int percent_ = 100;            // at which all fit; 0: that can't be told
    KXKEY_ELEMENT pagesetup_key_;  // of all, unless `percent_` is 0
    KXKEY_ELEMENT media_key_;      // of the last one
    bool on_roll_ = false, by_frame_ = false;
};
