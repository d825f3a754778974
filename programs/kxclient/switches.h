#pragma once
// Bits of the option words of stored items, under names: `nesting=on` in place of `options3+=0x200`.
// An item is given as the JSON of all its fields.

#include <QJsonObject>
#include <string>
#include <vector>

// False: items of the class have no switch of that name. A value that the switch doesn't have is a USAGEERROR.
bool setSwitch(unsigned storage_class, QJsonObject& fields, const std::string& name, const std::string& value);

struct SWITCHSTATE {
    std::string name, value, possible;
    unsigned input = 0;  // INPUT_ bits of the input that is switched on; 0: none is
};
std::vector<SWITCHSTATE> switchesOf(unsigned storage_class, const QJsonObject& fields);
// The assignments that close all open inputs, as "hot_folder=off raw_port=off". Empty: none is open.
std::string whatCloses(const std::vector<SWITCHSTATE>& states);

// The fields and switches whose names hold what was typed, or begin it: image_width for "width", mirror for "mirrored".
std::vector<std::string> fieldsLike(unsigned storage_class, const std::string& typed);
bool hasField(unsigned storage_class, const std::string& name);  // or a switch of that name
