#pragma once
// The connection to a MYIRO-1. It outlasts the handles, because the instrument's calibration ends with it.

#include "plugins/meters/common/messages.h"
#include "plugins/meters/common/waits.h"

#include <array>

namespace myiro1 {

// What the library's thread has reported.
struct EVENTS {
    bool ready = false, measured = false, aborted = false, disconnected = false;
    bool calibration_begun = false, calibration_done = false, calibration_failed = false;
    int error = 0;  // negative when there was one

    bool troubled() const { return error < 0 || disconnected || calibration_failed || aborted; }
    std::string trouble() const;
    void forgetTrouble();
};

enum CALIBRATION : int { WHITE_TILE = 0, AMBIENT_LIGHT = 1, DISPLAY_LIGHT = 2 };

// Apart from the events it is used by one thread at a time.
class CONNECTION {
public:
    // This keeps a connection that serves the choice. After it has succeeded, the maker's library is loaded.
    bool connect(const std::string& choice, const meters::MESSAGES& messages);
    void disconnect();

    meters::REPORTED<EVENTS> events;
    std::array<bool, 3> calibrated{};  // for each CALIBRATION
    // An instrument that says it is ready counts as calibrated, unless a calibration on the white tile has failed.
    bool white_tile_failed = false;

private:
    std::string name_;  // empty while nothing is connected
};

CONNECTION& connection();

}  // namespace myiro1
