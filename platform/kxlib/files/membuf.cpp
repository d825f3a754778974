/*
 * Appends to one vector while a read position moves through it, so read bytes stay in memory until
 * shiftLeft or clear drops them. Numbers are split and joined by shifts, which makes their byte
 * order independent of the processor. Getters check the size before they move the position, so a
 * failed read can be repeated once more bytes have come.
 */
#include "kxlib/files/membuf.h"

#include <algorithm>
#include <cstdarg>
#include <cstring>

void KXMEMBUF::append(const void* data, std::size_t size)
{
    const auto* const bytes = static_cast<const std::uint8_t*>(data);
    bytes_.insert(bytes_.end(), bytes, bytes + size);
}

void KXMEMBUF::printf(const char* format, ...)
{
    std::va_list arguments, again;
    va_start(arguments, format);
    // The measuring call uses up the first list, so the writing call needs its own.
    va_copy(again, arguments);
    const int size = std::vsnprintf(nullptr, 0, format, arguments);
    if (size > 0) {
        const std::size_t old = bytes_.size();
        // vsnprintf also writes a final zero; it gets one byte of room here, which is removed
        // again afterwards.
        bytes_.resize(old + static_cast<std::size_t>(size) + 1);
        std::vsnprintf(reinterpret_cast<char*>(bytes_.data() + old), static_cast<std::size_t>(size) + 1, format, again);
        bytes_.pop_back();
    }
    va_end(again);
    va_end(arguments);
}

static void putNumber(std::vector<std::uint8_t>& bytes, std::uint64_t value, int size)
{
    std::uint8_t number[8];
    // Fills from the back, lowest byte first: 0x1234 in two bytes puts 0x34 at index 1, then 0x12
    // at index 0.
    for (int i = size - 1; i >= 0; --i, value >>= 8) number[i] = static_cast<std::uint8_t>(value);
    bytes.insert(bytes.end(), number, number + size);
}

void KXMEMBUF::putUShort(std::uint16_t value) { putNumber(bytes_, value, 2); }
void KXMEMBUF::putULong(std::uint32_t value) { putNumber(bytes_, value, 4); }
void KXMEMBUF::putULongLong(std::uint64_t value) { putNumber(bytes_, value, 8); }

std::uint8_t* KXMEMBUF::prepare(std::size_t size)
{
    // An offset, not a pointer, so it survives a reallocation. Nothing else may be written or
    // shifted out before commit, which counts from here.
    prepared_ = bytes_.size();
    bytes_.resize(prepared_ + size);
    return bytes_.data() + prepared_;
}

void KXMEMBUF::commit(std::size_t size) { bytes_.resize(prepared_ + size); }

int KXMEMBUF::appendFromFile(std::FILE* file, std::size_t size)
{
    while (size > 0) {
        // At most 1 MiB is reserved ahead of the data, so a huge announced size costs no memory
        // until the bytes arrive.
        const std::size_t wanted = std::min<std::size_t>(size, 1 << 20);
        const std::size_t got = std::fread(prepare(wanted), 1, wanted, file);
        commit(got);
        // The bytes that did come stay in the buffer.
        if (got < wanted) return -1;
        size -= got;
    }
    return 0;
}

int KXMEMBUF::advance(std::size_t size)
{
    if (readSize() < size) return -1;
    read_ += size;
    return 0;
}

int KXMEMBUF::getBytes(void* to, std::size_t size)
{
    if (readSize() < size) return -1;
    if (size > 0) std::memcpy(to, readPtr(), size);
    read_ += size;
    return 0;
}

template <class Number> static int getNumber(KXMEMBUF& buffer, Number& value)
{
    std::uint8_t bytes[sizeof(Number)];
    if (buffer.getBytes(bytes, sizeof bytes) != 0) return -1;
    std::uint64_t number = 0;
    for (const std::uint8_t byte : bytes) number = number << 8 | byte;
    value = static_cast<Number>(number);
    return 0;
}

int KXMEMBUF::getUChar(std::uint8_t& value) { return getNumber(*this, value); }
int KXMEMBUF::getUShort(std::uint16_t& value) { return getNumber(*this, value); }
int KXMEMBUF::getULong(std::uint32_t& value) { return getNumber(*this, value); }
int KXMEMBUF::getULongLong(std::uint64_t& value) { return getNumber(*this, value); }

int KXMEMBUF::getLine(std::string& line, std::size_t longest)
{
    const std::uint8_t* const start = readPtr();
    const std::uint8_t* const stop = start + readSize();
    const std::uint8_t* const end = std::find(start, stop, '\n');
    // A CR counts as part of the line end only when its LF has arrived.
    const bool cr = end != start && end != stop && end[-1] == '\r';
    const std::size_t size = static_cast<std::size_t>(end - start) - cr;
    // Tested before the search result, so an endless line is refused early instead of being
    // collected forever.
    if (size > longest) return -1;
    if (end == stop) return 1;
    line.assign(reinterpret_cast<const char*>(start), size);
    read_ += static_cast<std::size_t>(end - start) + 1;
    return 0;
}

void KXMEMBUF::shiftLeft()
{
    if (read_ == 0) return;
    bytes_.erase(bytes_.begin(), bytes_.begin() + static_cast<std::ptrdiff_t>(read_));
    read_ = 0;
}
