// A stand-in for the library of the measuring tables. Its data have the keys
//   "model": "Spectro LFP qb", "aperture": 2, "home": [0, 0], "maxX": 1000
//   "line_ms": 50, "spot_ms": 500   the time that a row or a spot takes
// A played result of 1 for a measurement is a success without results.

#include "kits/common/measurements.h"
#include "kits/speclib/speclib.h"

using namespace standin;

namespace {

// State shared by the exports below. Spectro_GetInstrument reloads the data and sets model,
// aperture and spots from them, so it comes before the other calls.
KIT kit("speclib");
std::string model;
double aperture;
unsigned spots;
// The one record for spot measurements. Being static it starts zeroed, and each successful spot
// overwrites it.
SPECLIBPATCH spot;

// Writes colour and spectrum and leaves the other bytes alone. The spectrum is requested with
// exactly the 41 values that the record holds, since the copy has no bound of its own.
void fill(SPECLIBPATCH& record, unsigned patch)
{
    const auto [L, a, b] = patchLab(kit, patch);
    record.L = L;
    record.a = a;
    record.b = b;
    std::ranges::copy(patchSpectrum(kit, patch, std::size(record.spectrum)), record.spectrum);
}

// It is false after a cancel.
bool takeTime(const char* key, int otherwise)
{
    return kit.wait(std::chrono::milliseconds(number(kit[key], otherwise)));
}

// A step of the instrument, which succeeds unless it is cancelled.
int step(const char* name, const QJsonObject& arguments = {})
{
    // The empty wait takes no time and serves just to ask whether a cancel is pending.
    return kit.call(name, arguments, [] { return int(kit.wait({})); });
}

// Unlike step(), this does not ask about a cancel. The result is computed by the caller before
// kit.call starts.
int answer(const char* name, int result, const QJsonObject& arguments = {})
{
    return kit.call(name, arguments, [&] { return result; });
}

void note(const char* name, const QJsonObject& arguments = {})
{
    kit.call(name, arguments, [] {});
}

// Records whether a handler was given, then drops the pointer; nothing here calls it later.
void noteHandler(const char* name, SPECTROHANDLER handler) { note(name, {{"handler", handler != nullptr}}); }

// Measures one row into target.results, which must be null or come from an earlier measurement.
// Patches are numbered row by row: with 10 per row, row 2 and column 3 give patch 23.
int measureRow(SPECLIBTARGET& target, int row)
{
    // The range is checked first, so a wrong row costs no time. A cancel during the wait returns
    // before anything is allocated or changed.
    if (row < 0 || row >= target.rows || !takeTime("line_ms", 50)) return 0;
    // The trailing parentheses set all row pointers to null. The next line and Spectro_FreeTarget
    // rely on that to tell rows not yet measured; a row measured again reuses its memory.
    if (!target.results) target.results = new SPECLIBPATCH*[target.rows]();
    if (!target.results[row]) target.results[row] = new SPECLIBPATCH[target.perRow]();
    for (int column = 0; column < target.perRow; ++column)
        fill(target.results[row][column], row * target.perRow + column);
    return 1;
}

}  // namespace

// Starts a session afresh. The data are reloaded before they are read, and a cancel left from an
// earlier session is withdrawn, as it would make the following steps fail. Spot numbering restarts
// at 0.
STANDIN_EXPORT int Spectro_GetInstrument(int, int)
{
    kit.reload();
    kit.cancel(false);
    model = kit["model"].toString("Spectro LFP qb").toStdString();
    aperture = kit["aperture"].toDouble(2);
    spots = 0;
    return answer("Spectro_GetInstrument", 1);
}

STANDIN_EXPORT void Spectro_Set_s_pSpectroPath(const char* path)
{
    note("Spectro_Set_s_pSpectroPath", {{"path", path}});
}

STANDIN_EXPORT int Spectro_OpenTcpConnection(const char* host, int port)
{
    return answer("Spectro_OpenTcpConnection", 1, {{"host", host}, {"port", port}});
}

STANDIN_EXPORT void Spectro_Set_s_nEnableSocket(int on) { note("Spectro_Set_s_nEnableSocket", {{"on", on}}); }
STANDIN_EXPORT void Spectro_CloseTcpConnection() { note("Spectro_CloseTcpConnection"); }
STANDIN_EXPORT int Spectro_Init(int, int) { return answer("Spectro_Init", 1); }
STANDIN_EXPORT void Spectro_Close() { note("Spectro_Close"); }

// The pointer belongs to model and holds until the next Spectro_GetInstrument assigns a new
// string.
STANDIN_EXPORT const char* Spectro_Get_s_pModel()
{
    return kit.call("Spectro_Get_s_pModel", {}, [] { return model.c_str(); });
}

// Reaches the calls that wait on the kit, which are the steps and the measurements. Those made
// with answer() or note() go on as before.
STANDIN_EXPORT void Spectro_Set_s_bCancel(int on)
{
    kit.call("Spectro_Set_s_bCancel", {{"on", on}}, [&] { kit.cancel(on); });
}

STANDIN_EXPORT void Spectro_SetErrorHandler(SPECTROHANDLER handler) { noteHandler(__func__, handler); }
STANDIN_EXPORT void Spectro_SetDebugMessageHandler(SPECTROHANDLER handler) { noteHandler(__func__, handler); }
STANDIN_EXPORT void Spectro_SetProgressor(SPECTROHANDLER handler) { noteHandler(__func__, handler); }
STANDIN_EXPORT void Spectro_SetDoEventsHandler(SPECTROHANDLER handler) { noteHandler(__func__, handler); }
STANDIN_EXPORT int Spectro_SendCommand(const char* text) { return answer("Spectro_SendCommand", 1, {{"text", text}}); }

STANDIN_EXPORT double Spectro_GetAperture()
{
    return kit.call("Spectro_GetAperture", {}, [] { return aperture; });
}

// The new aperture is stored after a successful step, so after a cancel Spectro_GetAperture still
// reports the former one.
STANDIN_EXPORT int Spectro_SetAperture(int millimetres)
{
    const int result = step("Spectro_SetAperture", {{"mm", millimetres}});
    if (result) aperture = millimetres;
    return result;
}

STANDIN_EXPORT int Spectro_SetReflection(int) { return step(__func__); }
STANDIN_EXPORT int Spectro_SetTransmission(int) { return step(__func__); }
STANDIN_EXPORT int Spectro_Calibrate() { return step(__func__); }
// A missing "home" entry gives 0, and a missing "maxX" below gives 1000.
STANDIN_EXPORT int Spectro_Get_s_nXYTableHomeX() { return answer(__func__, kit["home"][0].toInt()); }
STANDIN_EXPORT int Spectro_Get_s_nXYTableHomeY() { return answer(__func__, kit["home"][1].toInt()); }
STANDIN_EXPORT int Spectro_Get_s_nXYTableMaxX() { return answer(__func__, kit["maxX"].toInt(1000)); }
// The coordinates are recorded but neither kept nor compared with "maxX".
STANDIN_EXPORT int Spectro_moveabsxy(int x, int y) { return answer(__func__, 1, {{"x", x}, {"y", y}}); }

// Reads the target without changing it; results are allocated by the first measured row. "record"
// covers all 7072 bytes, so the fields known just by their offset are included.
STANDIN_EXPORT int Spectro_InitTarget(SPECLIBTARGET* target)
{
    return step(__func__, {{"perRow", target->perRow},
                           {"rows", target->rows},
                           {"width", target->width},
                           {"height", target->height},
                           {"aperture", target->aperture},
                           {"condition", target->condition},
                           {"record", kit.bytes(target, sizeof *target)}});
}

STANDIN_EXPORT int Spectro_AutoPositioning(SPECLIBTARGET*, int) { return step(__func__); }

// Stops at the first row that fails and returns 0, while rows already measured stay in results
// until Spectro_FreeTarget. At the default 50 ms a row, 20 rows take about a second.
STANDIN_EXPORT int Spectro_MeasureTarget(SPECLIBTARGET* target)
{
    return kit.call("Spectro_MeasureTarget", {}, [&] {
        for (int row = 0; row < target->rows; ++row)
            if (!measureRow(*target, row)) return 0;
        return 1;
    });
}

// Rows may come in any order or repeatedly: the patch number depends on row and perRow alone, so
// the values match those of Spectro_MeasureTarget.
STANDIN_EXPORT int Spectro_MeasureLine(SPECLIBTARGET* target, int row)
{
    return kit.call("Spectro_MeasureLine", {{"row", row}}, [&] { return measureRow(*target, row); });
}

// Frees the rows and their array, but not the target, which is the caller's. The field rows must
// still have the value it had while measuring, since it bounds the loop over the array.
STANDIN_EXPORT void Spectro_FreeTarget(SPECLIBTARGET* target)
{
    note(__func__);
    for (int row = 0; target->results && row < target->rows; ++row) delete[] target->results[row];
    delete[] target->results;
    // Makes a second call harmless and lets the next measurement allocate anew.
    target->results = nullptr;
}

// Successive spots take patches 0, 1, 2 and so on. A cancelled one returns before the counter
// moves, so its patch comes next time.
STANDIN_EXPORT int Spectro_MeasureSpotMode()
{
    return kit.call("Spectro_MeasureSpotMode", {}, [] {
        if (!takeTime("spot_ms", 500)) return 0;
        fill(spot, spots++);
        return 1;
    });
}

// Gives the same address each time, so a caller that wants to keep a reading copies it before the
// next spot.
STANDIN_EXPORT const SPECLIBPATCH* Spectro_Get_s_SpectroData()
{
    return kit.call("Spectro_Get_s_SpectroData", {}, [] { return &spot; });
}
