#pragma once
// Items as JSON: default items, fixtures and the command-line client.

#include "kxlib/items/packet.h"

#include <QJsonValue>
#include <functional>
#include <optional>
#include <string>

QJsonValue toJson(const PACKETITEM& item);
std::optional<PACKETITEM> fromJson(unsigned type, const QJsonValue& json, std::string& error,   // error: the field or the item that is not there
                                   const std::function<KXKEY_ELEMENT(unsigned storage_class, const std::string& name)>& key_of);
