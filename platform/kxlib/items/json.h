#pragma once
// Items as JSON: default items, fixtures and the command-line client. An object holds the fields by their names, but
// for those at their defaults; a list class is an array. Bytes are Base64, integers beyond 2^53 text, enumerations and
// flags numbers. A curve's table may also be read in percent, as [0, 45, 100]. A key is 16 hexadecimal digits, high
// half first; where the field says which class it names, any other text is the name of an item of that class.

#include "kxlib/items/packet.h"

#include <QJsonValue>
#include <functional>
#include <optional>
#include <string>

struct JSONSTYLE {
    bool all_fields = false;  // those at their defaults too
    // an empty name leaves the key's digits
    std::function<std::string(unsigned storage_class, KXKEY_ELEMENT key)> name_of = {};
};
QJsonValue toJson(const PACKETITEM& item, const JSONSTYLE& style = {});

// Empty with an error that names the field and what is wrong with it: unknown, of another kind, no such item.
std::optional<PACKETITEM> fromJson(
    unsigned type, const QJsonValue& json, std::string& error,
    const std::function<KXKEY_ELEMENT(unsigned storage_class, const std::string& name)>& key_of);

unsigned storageclassNamed(const std::string& name);  // "PAGESETUP" for TYPE_PAGESETUP; 0: no stored class
