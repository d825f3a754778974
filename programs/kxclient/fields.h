#pragma once
// The fields of stored items, as JSON and as assignments such as image_width=600mm.

#include "kxlib/items/packet.h"
#include "programs/kxclient/connection.h"

#include <QJsonObject>
#include <span>
#include <string>

PACKETITEM contentOf(SERVERCONNECTION& server, const DBASEFILEINFO& info);
PACKETITEM itemOfJson(SERVERCONNECTION& server, unsigned storage_class, const QJsonValue& json);
QJsonObject fieldsOf(const PACKETITEM& item);
// Throws for a field that isn't there.
QJsonObject withAssignments(SERVERCONNECTION& server, const DBASEFILEINFO& info, QJsonObject fields,
                            std::span<const std::string> assignments);
// With the assignments made, for a single print. Throws for those that can't be made for one.
PAGESETUP pagesetupForOnePrint(SERVERCONNECTION& server, const DBASEFILEINFO& info,
                               std::span<const std::string> assignments);
