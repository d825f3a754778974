/*
 * Declares the C entry points of light booths, whose features and properties are asked for by
 * number on the handle from displayPlugin_open.
 */
#pragma once
// The interface of light booths.

#include "kxlib/plugins/instrument.h"

#include <span>

// Features and properties share this enum but not their numbering: BOOTH_HAS_INTENSITY is for
// displayPlugin_hasFeature, BOOTH_INTENSITY for the property calls.
enum : int {
    BOOTH_INTENSITY = 5,  // property: percent
    BOOTH_READONLY_20 = 20,
    BOOTH_READONLY_21 = 21,  // properties: always 0.0
    BOOTH_HAS_INTENSITY = 1  // feature
};
KX_PLUGIN std::vector<DISPLAYPLUGININFO> displayPlugin_getInfo();
KX_PLUGIN void* displayPlugin_open(void* unused, SPECTRO_MESSAGE_CALLBACK message, void* message_user);
KX_PLUGIN void displayPlugin_close(void* booth);
KX_PLUGIN int displayPlugin_hasFeature(void* booth, int feature);  // 1 or 0
KX_PLUGIN int displayPlugin_save(void* booth);
KX_PLUGIN int displayPlugin_reset(void* booth);
// A span can be filled but not grown, so the caller must provide the room beforehand.
KX_PLUGIN int displayPlugin_getProperty(void* booth, int property, SPECTRO_MESSAGE_CALLBACK message, void* message_user,
                                        std::span<double> values);
KX_PLUGIN int displayPlugin_setProperty(void* booth, int property, SPECTRO_MESSAGE_CALLBACK message, void* message_user,
                                        std::span<const double> values);
