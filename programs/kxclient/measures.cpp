#include "programs/kxclient/measures.h"

#include "programs/kxclient/switches.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <unistd.h>

namespace {

struct MEASURE {
    const char* unit;
    double others;           // in one of them
    const char *other_unit,  // which users have in mind
        *example;
};
constexpr MEASURE length{"inches", 25.4, "mm", "23.62 for 60 cm, in inches"}, scale{"times", 100, "%", "1.5 for 150 %"},
    duration{"seconds", 1.0 / 86400, "days", "2592000 for 30 days, in seconds"};

constexpr struct {
    const char* field;
    const MEASURE& measure;
    const char* partner = nullptr;  // when both are set, and differ, pages are stretched
} measured[] = {
    {"image_x", length},
    {"image_y", length},
    {"image_width", length, "image_height"},
    {"image_height", length, "image_width"},
    {"crop_left", length},
    {"crop_top", length},
    {"crop_right", length},
    {"crop_bottom", length},
    {"sheet_width", length},
    {"sheet_height", length},
    {"supply_length", length},
    {"x_scale", scale, "y_scale"},
    {"y_scale", scale, "x_scale"},
    {"log_keep_time", duration},
};

constexpr struct {
    const char *field, *name, *value;  // the field counts only while the switch of that name has this value
} switched[] = {
    {"tcp_port", "raw_port", "on"},
    {"rotation_angle", "rotation", "free"},
    {"logo", "print_logo", "on"},
};

std::string measureText(double value, const MEASURE& measure)
{
    char text[100];
    std::snprintf(text, sizeof text, "%.6g %s, %.6g %s", value, measure.unit, value * measure.others,
                  measure.other_unit);
    return text;
}

}  // namespace

std::string exampleFor(const std::string& field)
{
    const auto found = std::ranges::find_if(measured, [&](const auto& row) { return field == row.field; });
    return found == std::end(measured) ? "" : found->measure.example;
}

void tellWhatFieldsMean(unsigned storage_class, const QJsonObject& fields, std::span<const std::string> assignments)
{
    if (!::isatty(STDERR_FILENO)) return;
    std::fflush(stdout);
    const auto isAssigned = [&](const std::string& field) {
        return std::ranges::any_of(assignments, [&](const std::string& each) { return each.starts_with(field + '='); });
    };
    for (const auto& row : measured) {
        const double value = fields[row.field].toDouble();
        if (!isAssigned(row.field) || value == 0) continue;  // 0 stands for the usual value
        std::fprintf(stderr, "%s is now %s\n", row.field, measureText(value, row.measure).c_str());
        const double other = row.partner ? fields[row.partner].toDouble() : 0;
        if (other > 0 && other != value && !isAssigned(row.partner))
            std::fprintf(stderr, "%s is still %s, so pages are stretched\n", row.partner,
                         measureText(other, row.measure).c_str());
    }
    for (const SWITCHSTATE& state : switchesOf(storage_class, fields))
        for (const auto& row : switched)
            if (state.name == row.name && state.value != row.value && isAssigned(row.field) &&
                !fields[row.field].isNull() && fields[row.field] != QJsonValue(0))
                std::fprintf(stderr, "%s has no effect without %s=%s\n", row.field, row.name, row.value);
}
