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

// The request with a text in place of its empty value, and bytes behind it that are no part of the text.
inline std::string snmpAnswer(const std::string& request, const std::string& value)
{
    const int size = static_cast<int>(value.size());
    return request.substr(0, request.size() - 2) + bytesOf({4, 0x82, size / 256, size % 256}) + value + "trailer";
}
