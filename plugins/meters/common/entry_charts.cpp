// The entry points of every instrument that reads charts.

#include "kxapp/usergui_store.h"
#include "kxlib/draw/painter.h"
#include "kxlib/threads/guarded.h"
#include "plugins/meters/common/instrument.h"

using namespace meters;

// The host owns the instrument from here and gives it back through SpectrophotometerClose. The
// handle is made from an INSTRUMENT pointer and must be cast back to just that type.
void* SpectrophotometerOpen(const USERGUI* settings, SPECTRO_MESSAGE_CALLBACK message, void* message_user)
{
    const MESSAGES messages(message, message_user, __func__);
    return guarded<INSTRUMENT*>(nullptr, [&] { return chart_functions.open(settings, messages).release(); });
}

void SpectrophotometerClose(void* instrument) { delete static_cast<INSTRUMENT*>(instrument); }

int SpectrophotometerAbort(void*, ABORTFLAG* cancel)
{
    if (!cancel) return -1;
    // The flag is set before the interrupt, so that a read woken by it already finds itself
    // cancelled.
    KXAbort(*cancel);
    if (chart_functions.interrupt) chart_functions.interrupt();
    return 0;
}

std::unique_ptr<KXPAINTER> SpectrophotometerGetComboColourChart(const USERGUI* settings,
                                                                const std::vector<KXCOMBOCOLOUR>& colours,
                                                                unsigned patches_per_row, SPECTROREADMODE,
                                                                bool one_plane)
{
    // Painters can count on at least one patch, as an empty chart ends here.
    if (colours.empty()) return nullptr;
    return guarded<std::unique_ptr<KXPAINTER>>(
        nullptr, [&] { return chart_functions.paint(settings, colours, patches_per_row, one_plane); });
}

// Only the number of colours goes to the reader, not their values. The patches per row must be
// those the chart was painted with, or measurements are assigned to the wrong patches.
int SpectrophotometerReadComboColourChart(void* instrument, const ABORTFLAG& cancel,
                                          const std::vector<KXCOMBOCOLOUR>& colours, unsigned patches_per_row,
                                          unsigned skip, SPECTRO_MEASUREMENT_CALLBACK patch, void* patch_user,
                                          SPECTRO_MESSAGE_CALLBACK message, void* message_user)
{
    CHARTREADER* const reader = behindHandle<CHARTREADER>(instrument);
    const READ read{cancel, {message, message_user, __func__}, patch, patch_user};
    const CHARTREQUEST chart{unsigned(colours.size()), patches_per_row, skip};
    return reader ? guarded(-1, [&] { return reader->readChart(read, chart); }) : -1;
}

// No chart is returned in either case; the flag only decides whether the log says why.
std::unique_ptr<KXPAINTER> SpectrophotometerGetLinChart()
{
    if (chart_functions.refuses_linearisation)
        METER_LOG("Density linearisation charts are not supported by this instrument");
    return nullptr;
}

int SpectrophotometerReadLinearisation()
{
    // An instrument that doesn't refuse linearisation reports success without reading anything.
    if (!chart_functions.refuses_linearisation) return 0;
    METER_LOG("%s is not supported by this instrument", __func__);
    return -1;
}

std::optional<USERGUI> SpectrophotometerGetCustomData(void*, const KXRegistry& store)
{
    return guarded<std::optional<USERGUI>>({}, [&] {
        // The instrument's defaults come first and the stored values are loaded over them. Loading
        // and saving both use description.name, so renaming an instrument cuts it off from its
        // stored settings.
        USERGUI settings = chart_functions.settings();
        USERGUI_CC::loadFromRegistry(store, description.name, settings);
        return settings;
    });
}

int SpectrophotometerPutCustomData(KXRegistry& store, const USERGUI& settings)
{
    return guarded(-1, [&] { return USERGUI_CC::saveToRegistry(store, description.name, settings); });
}

// Unlike SpectrophotometerPutCustomData, this stores nothing and passes the settings to the open
// instrument.
int SpectrophotometerSetCustomData(void* instrument, const USERGUI* settings)
{
    CHARTREADER* const reader = behindHandle<CHARTREADER>(instrument);
    return reader ? guarded(-1, [&] { return reader->apply(settings); }) : -1;
}

SPECTRO_ILLUMINATION_CONDITION SpectrophotometerIllumCondition(void* instrument)
{
    const CHARTREADER* const reader = behindHandle<CHARTREADER>(instrument);
    // Without a reader the host gets the instrument's standard condition instead of an error.
    return reader ? reader->condition() : chart_functions.standard_condition;
}
