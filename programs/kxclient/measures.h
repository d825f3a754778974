#pragma once
// What the numbers of a field count, for users who take inches for millimetres or times for per cent.

#include <QJsonObject>
#include <span>
#include <string>

struct DBASEFILEINFO;
struct PAGESETUP;

// An item's fields, lengths such as "60cm" in inches, as they are stored.
QJsonValue withoutUnits(const QJsonValue& json);
std::string exampleFor(const std::string& field);  // what to type for one; empty for a field that just counts

// Throws on a terminal if the assignment is a scale such as 200, by which most people mean per cent.
void checkScale(const QJsonObject& fields, const std::string& assignment);

// For a single print, which nobody looks at before. Throws for a length without its unit, for an angle that wouldn't
// count, and if a size of the page set-up that wasn't assigned would spoil the one that was.
void checkSizes(const QJsonObject& fields, std::span<const std::string> assignments);

// Tells on a terminal what fields of an item, which were just assigned as "FIELD=VALUE", mean now, and which of them
// have no effect. `fields` are all fields of the item.
void tellWhatFieldsMean(const DBASEFILEINFO& item, const QJsonObject& fields, std::span<const std::string> assignments);

void listMeasures(const QJsonObject& pagesetup);  // copies, lengths and scales, as they can be typed
// Lengths, scales, sides and what turns or mirrors a page, which one page set-up has and another one lacks, as they can
// be typed.
std::string lookLost(const PAGESETUP& from, const PAGESETUP& to);
// Switches, copies, lengths and scales of a page set-up that another one has otherwise, as they can be typed.
std::string lookUnlike(const PAGESETUP& pagesetup, const PAGESETUP& other);
