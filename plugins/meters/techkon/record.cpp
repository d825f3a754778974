#include "plugins/meters/techkon/record.h"

#include <cmath>
#include <cstdint>

namespace spectrodens {
namespace {

constexpr std::size_t header_size = 10;
constexpr std::size_t record_size = 214;
constexpr std::size_t most_records = 100;

RECORD densReadMeasurement(std::string_view bytes)
{
    const auto bcd = [&](std::size_t offset) { return (bytes[offset] >> 4 & 15) * 10 + (bytes[offset] & 15); };
    const auto thousandths = [&](std::size_t offset) {
        return std::round(std::int16_t(wordAt(bytes, offset)) / 10.0) / 1000;
    };

    RECORD record;
    std::tm local{.tm_sec = bcd(22),
                  .tm_min = bcd(23),
                  .tm_hour = bcd(24),
                  .tm_mday = bcd(26),
                  .tm_mon = bcd(27) - 1,
                  .tm_year = 100 + bcd(28)};
    record.time = std::mktime(&local);
    for (std::size_t band = 0; band < record.remission.size(); ++band)
        record.remission[band] = wordAt(bytes, 30 + 2 * band) / 10000.0;
    record.lab = {wordAt(bytes, 154) / 100.0, std::int16_t(wordAt(bytes, 156)) / 100.0,
                  std::int16_t(wordAt(bytes, 158)) / 100.0};
    for (std::size_t ink = 0; ink < record.cmyk.size(); ++ink) record.cmyk[ink] = thousandths(172 + 2 * ink);
    return record;
}

}  // namespace

std::vector<RECORD> densReadMeasurements(std::string_view transfer)
{
    std::vector<RECORD> records;
    for (std::size_t at = header_size; at + record_size <= transfer.size() && records.size() < most_records;
         at += record_size)
        records.push_back(densReadMeasurement(transfer.substr(at, record_size)));
    return records;
}

}  // namespace spectrodens
