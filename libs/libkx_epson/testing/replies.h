#pragma once
// Status replies as a printer sends them.

#include <initializer_list>
#include <string>

inline std::string bytesOf(std::initializer_list<int> values) { return {values.begin(), values.end()}; }

inline std::string statusRecord(int type, std::initializer_list<int> data, const std::string& text = {})
{
    return bytesOf({type, static_cast<int>(data.size() + text.size())}) + bytesOf(data) + text;
}

inline std::string statusReply(const std::string& records)
{
    const int size = static_cast<int>(records.size());
    return "@BDC ST2\r\n" + bytesOf({size % 256, size / 256}) + records;
}
