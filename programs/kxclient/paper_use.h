#pragma once
// What `print` tells at a terminal of the paper that its pages take, so that somebody can still cancel them.

#include "programs/kxclient/connection.h"

#include <map>
#include <set>
#include <string>
#include <unistd.h>
#include <utility>

class PAPERUSE {
public:
    // Each thing is told once for all files of the command.
    void tell(SERVERCONNECTION& server, const std::string& file, const KXJOB& job);

private:
    bool tellOfRoomBeside(const KXJOB& job);

    bool told_of_size_ = !::isatty(STDERR_FILENO), told_of_room_ = told_of_size_;
    std::set<unsigned> counted_;                         // jobs
    std::map<std::pair<long, long>, unsigned> printed_;  // pages and copies, by width and height in mm
};
