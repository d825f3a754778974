/*
 * Declares the C entry points of measuring instruments and the callback types through which they
 * report. SpectrophotometerOpen gives an untyped handle for the calls that work on an open
 * instrument, and SpectrophotometerClose ends its use. Charts are made without a handle, from a
 * list of colours, and are read back with a list of the same type. Measurements reach the caller
 * through callbacks, not through the int that a reading returns.
 */
#pragma once
// The interface of measuring instruments.

#include "kxlib/items/setup.h"
#include "kxlib/plugins/loader.h"
#include "kxlib/threads/abort.h"

#include <memory>
#include <optional>
#include <vector>

// A declaration is enough here, but whoever receives a painter needs the full class, since
// std::unique_ptr can't delete an incomplete type.
class KXPAINTER;   // draw/painter.h
class KXRegistry;  // kxapp/registry.h; passed on here, never used
using SPECTRO_MESSAGE_CALLBACK = int (*)(void* user, SPECTRO_MESSAGE_TYPE type, const char* source,
                                         const char* function, const char* format, ...);
using SPECTRO_MEASUREMENT_CALLBACK = void (*)(void* user, const SPECTROMEASUREMENT& measurement);
using SPECTRO_DENSITY_CALLBACK = void (*)(void* user, const SPECTRO_DENSITY& reading);

KX_PLUGIN std::optional<SPECTROPHOTOMETERINFO> SpectrophotometerGetInfo();
KX_PLUGIN void* SpectrophotometerOpen(const USERGUI* settings, SPECTRO_MESSAGE_CALLBACK message, void* message_user);
KX_PLUGIN void SpectrophotometerClose(void* instrument);
// Writes the flag that the reading calls only watch, hence a pointer here and a const reference
// there. Pass the same flag to both, and keep it alive until the reading has returned.
KX_PLUGIN int SpectrophotometerAbort(void* instrument, ABORTFLAG* cancel);  // from another thread; sets it to 1
// The caller owns the painter. Settings take the place of a handle, so no instrument has to be
// open.
KX_PLUGIN std::unique_ptr<KXPAINTER> SpectrophotometerGetComboColourChart(const USERGUI* settings,
                                                                          const std::vector<KXCOMBOCOLOUR>& colours,
                                                                          unsigned patches_per_row,
                                                                          SPECTROREADMODE mode, bool one_plane);
// Epson drivers
KX_PLUGIN std::unique_ptr<KXPAINTER> SpectrophotometerGetComboColourChartForPagesetup(
    const std::vector<KXCOMBOCOLOUR>& colours, const PAGESETUP* pagesetup, unsigned patches_per_row,
    SPECTROREADMODE mode, bool one_plane, unsigned job_id);
// Only colours and patches_per_row tell this call how the patches lie, so both must be those of
// the chart: 50 colours at 12 in a row make four full rows and one of 2.
KX_PLUGIN int SpectrophotometerReadComboColourChart(void* instrument, const ABORTFLAG& cancel,
                                                    const std::vector<KXCOMBOCOLOUR>& colours, unsigned patches_per_row,
                                                    unsigned skip, SPECTRO_MEASUREMENT_CALLBACK patch, void* patch_user,
                                                    SPECTRO_MESSAGE_CALLBACK message, void* message_user);
KX_PLUGIN int SpectrophotometerReadSpotLab(void* instrument, const ABORTFLAG& cancel, SPECTRO_MEASUREMENT_CALLBACK spot,
                                           void* spot_user, SPECTRO_MESSAGE_CALLBACK message,
                                           void* message_user);  // SPOT_LAB
// The channel is an atomic taken by reference, so another thread can change it during the reading;
// it must outlive the call.
KX_PLUGIN int SpectrophotometerReadSpotDensities(void* instrument, const ABORTFLAG& cancel, int standard,
                                                 const std::atomic<unsigned>& channel, SPECTRO_DENSITY_CALLBACK density,
                                                 void* density_user, SPECTRO_MESSAGE_CALLBACK message,
                                                 void* message_user);  // SPOT_DENSITY
KX_PLUGIN std::unique_ptr<KXPAINTER> SpectrophotometerGetLinChart();   // always null
KX_PLUGIN int SpectrophotometerReadLinearisation();
// The store is const here, so fetching the settings can't change it;
// SpectrophotometerPutCustomData is the call that can.
KX_PLUGIN std::optional<USERGUI> SpectrophotometerGetCustomData(void* instrument, const KXRegistry& store);
KX_PLUGIN int SpectrophotometerPutCustomData(KXRegistry& store, const USERGUI& settings);
KX_PLUGIN int SpectrophotometerSetCustomData(void* instrument, const USERGUI* settings);
KX_PLUGIN SPECTRO_ILLUMINATION_CONDITION SpectrophotometerIllumCondition(void* instrument);
KX_PLUGIN int SpectrophotometerSetSpectroReadMode(void* instrument, SPECTROREADMODE mode,
                                                  SPECTRO_MESSAGE_CALLBACK message, void* message_user);  // READ_MODE
