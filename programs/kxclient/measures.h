#pragma once
// What the numbers of a field count, for users who take inches for millimetres or times for per cent.

#include <QJsonObject>
#include <span>
#include <string>

struct DBASEFILEINFO;

// An item's fields, lengths such as "60cm" in inches, as they are stored.
QJsonValue withoutUnits(const QJsonValue& json);
std::string exampleFor(const std::string& field);  // what to type for one; empty for a field that just counts

// Tells on a terminal what fields of an item, which were just assigned as "FIELD=VALUE", mean now, and which of them
// have no effect. `fields` are all fields of the item.
void tellWhatFieldsMean(const DBASEFILEINFO& item, const QJsonObject& fields, std::span<const std::string> assignments);

void listMeasures(const QJsonObject& pagesetup);  // copies, lengths and scales, as they can be typed
// Lengths, scales and mirroring that one page set-up has and another one lacks, as they can be typed.
std::string lookLost(const QJsonObject& from, const QJsonObject& to);
// Switches, copies, lengths and scales of a page set-up that another one has otherwise, as they can be typed.
std::string lookUnlike(const QJsonObject& pagesetup, const QJsonObject& other);
