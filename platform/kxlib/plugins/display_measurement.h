/*
 * Declares the C entry points for measuring a display or the ambient light. The handle from
 * MonitorCal_Open goes into the other calls, except MonitorCal_PutCustomData, which works on a
 * settings store alone.
 */
#pragma once
// The interface of display measurement.

#include "kxlib/plugins/instrument.h"

enum : int { DISPLAYKIND_AMBIENT = 1 };  // any other kind: the light of the display itself
// The callback is a plain function pointer and can't carry state of its own; message_user is there
// to hand it some.
KX_PLUGIN void* MonitorCal_Open(const USERGUI* settings, void* unused, int display_kind,
                                SPECTRO_MESSAGE_CALLBACK message, void* message_user);
KX_PLUGIN void MonitorCal_Close(void* instrument);
KX_PLUGIN int MonitorCal_NeedsCalibration(void* instrument, std::string& prompt);  // 1: Calibrate first
// The call can only watch cancel, as it is const here, so another thread has to set it.
KX_PLUGIN int MonitorCal_Calibrate(void* instrument, const ABORTFLAG& cancel, SPECTRO_MESSAGE_CALLBACK message,
                                   void* message_user);
KX_PLUGIN int MonitorCal_CalibrateWhitePoint(void* instrument);
KX_PLUGIN int MonitorCal_CalibrateBlackPoint(void* instrument);
// 0 to 2
KX_PLUGIN int MonitorCal_SetDisplayType(void* instrument, int display_type, SPECTRO_MESSAGE_CALLBACK message,
                                        void* message_user);
// written on success only
KX_PLUGIN int MonitorCal_ReadXYZ(void* instrument, double& X, double& Y, double& Z, SPECTRO_MESSAGE_CALLBACK message,
                                 void* message_user);
KX_PLUGIN int MonitorCal_SetRGB(void* instrument, int red, int green, int blue);
// INSTRUMENT_DISPLAY_SETTINGS, all three
KX_PLUGIN std::optional<USERGUI> MonitorCal_GetCustomData(void* instrument, const KXRegistry& store);
KX_PLUGIN int MonitorCal_PutCustomData(KXRegistry& store, const USERGUI& settings);
// Takes the open instrument, whereas the call above has only the store and no handle.
KX_PLUGIN int MonitorCal_SetCustomData(void* instrument, const USERGUI* settings);
