/*
 * Turns result codes of the maker's library into text for messages, by looking them up in one
 * table. Positive codes are warnings and negative ones are errors, which fits the callers: they
 * treat only results below zero as failures.
 */
#include "plugins/meters/myiro1/errors.h"

#include "plugins/meters/common/messages.h"

namespace myiro1 {

// The texts are set into longer messages after a comma, so they are phrases without a capital or a
// full stop. Some codes are also looked up without the library having returned them:
// EVENTS::trouble() uses -9999, -9997 and -9791, and Myiro1Info::fetch() uses -9985. Those entries
// are needed even if the library should stop reporting them.
constexpr meters::ERRORTEXT texts[] = {
    {1, "calibration temperature warning"},
    {2, "battery low warning"},
    {4, "calibration date warning"},
    {-9999, "unknown error"},
    {-9998, "connection to instrument failed"},
    {-9997, "instrument has been disconnected"},
    {-9996, "connection timeout"},
    {-9995, "instrument in use"},
    {-9994, "instrument unavailable"},
    {-9993, "error getting instrument information"},
    {-9992, "incorrect argument"},
    {-9991, "communication send error"},
    {-9990, "communication receive error"},
    {-9989, "communication checksum error"},
    {-9988, "communication parameter error"},
    {-9987, "communication timeout"},
    {-9986, "currently unavailable"},
    {-9985, "no measurement data"},
    {-9984, "calculation error"},
    {-9983, "not calibrated"},
    {-9982, "out of range"},
    {-9981, "cmos overflow"},
    {-9899, "patch could not detected"},
    {-9898, "the number of RAW data is fewer than required for patch detection"},
    {-9897, "the number of patches is different from the definition data"},
    {-9896, "scanning speed is too fast"},
    {-9895, "scanning speed is too slow"},
    {-9894, "scan started too early"},
    {-9893, "scan started too late"},
    {-9892, "inappropriate measurement operation"},
    {-9799, "communication packet error"},
    {-9798, "unavailable"},
    {-9797, "not supported"},
    {-9796, "combinations of parameters are incorrect"},
    {-9795, "no data registered"},
    {-9794, "unimplemented"},
    {-9793, "measurement request critical"},
    {-9792, "measurement failed"},
    {-9791, "measurement was cancelled"},
    {-9790, "measuring instrument error (VF voltage error)"},
    {-9789, "measuring instrument error (AD conversion error)"},
};

// For example, -9995 yields "instrument in use". A code that isn't in the table is left to
// errorText().
std::string Myiro1ErrorCodeToString(int code) { return meters::errorText(texts, code); }

}  // namespace myiro1
