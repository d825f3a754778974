#pragma once

#include <cstddef>
#include <cstdint>
#include <cstdio>
#include <string>
#include <string_view>
#include <vector>

// A growable buffer with a read position. Numbers are in network byte order. Writes cannot fail.
class KXMEMBUF {
public:
    void append(const void* data, std::size_t size);
    void puts(std::string_view text) { append(text.data(), text.size()); }
    void putc(std::uint8_t byte) { bytes_.push_back(byte); }
    [[gnu::format(printf, 2, 3)]] void printf(const char* format, ...);  // without the final zero
    void putUShort(std::uint16_t value);
    void putULong(std::uint32_t value);
    void putULongLong(std::uint64_t value);
    std::uint8_t* prepare(std::size_t size);                // room for so many bytes
    void commit(std::size_t size);                          // keeps what was written there
    int appendFromFile(std::FILE* file, std::size_t size);  // -1 when fewer bytes come; grows with them

    // Unread bytes, valid until the next write. The calls below read nothing and give -1 when too few are left.
    const std::uint8_t* readPtr() const { return bytes_.data() + read_; }
    std::size_t readSize() const { return bytes_.size() - read_; }
    int advance(std::size_t size);
    int getBytes(void* to, std::size_t size);
    int getUChar(std::uint8_t& value);
    int getUShort(std::uint16_t& value);
    int getULong(std::uint32_t& value);
    int getULongLong(std::uint64_t& value);
    int getLine(std::string& line, std::size_t longest);  // 0 a line without its end; 1 no whole line yet; -1 too long

    void shiftLeft();  // drops what was read
    void rewind() { read_ = 0; }
    void clear()
    {
        bytes_.clear();
        read_ = 0;
    }
    const std::uint8_t* ptr() const { return bytes_.data(); }
    std::size_t size() const { return bytes_.size(); }

private:
    std::vector<std::uint8_t> bytes_;
    std::size_t read_ = 0, prepared_ = 0;
};
