#pragma once
// Internet Printing Protocol 1.1: requests as they arrive, replies as bytes.

#include "kxlib/files/membuf.h"

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

enum : std::uint8_t {  // tags
    IPP_GROUP_OPERATION = 1,
    IPP_GROUP_JOB = 2,
    IPP_END = 3,
    IPP_GROUP_PRINTER = 4,
    IPP_GROUP_UNSUPPORTED = 5,
    IPP_UNSUPPORTED = 0x10,  // in place of a value
    IPP_INTEGER = 0x21,
    IPP_BOOLEAN = 0x22,
    IPP_ENUM = 0x23,
    IPP_RANGE = 0x33,
    IPP_NAME_WITH_LANGUAGE = 0x36,
    IPP_TEXT = 0x41,
    IPP_NAME = 0x42,
    IPP_KEYWORD = 0x44,
    IPP_URI = 0x45,
    IPP_CHARSET = 0x47,
    IPP_LANGUAGE = 0x48,
    IPP_MIMETYPE = 0x49
};
enum IPPOPERATION : unsigned {
    IPP_PRINT_JOB = 2,
    IPP_VALIDATE_JOB = 4,
    IPP_CREATE_JOB = 5,  // its files are to follow, each in a request of its own
    IPP_GET_JOB_ATTRIBUTES = 9,
    IPP_GET_PRINTER_ATTRIBUTES = 11
};
enum : unsigned {
    IPP_OK = 0,
    IPP_OK_BUT_IGNORED = 1,  // some attributes; print servers take it for IPP_OK
    IPP_BAD_REQUEST = 0x0400,
    IPP_DOCUMENT_TOO_LARGE = 0x0408,  // a print server goes on with its other documents, and tries this one again later
    IPP_VALUE_NOT_SUPPORTED = 0x040B,  // a print server gives this job up, and goes on with the next one
    IPP_INTERNAL_ERROR = 0x0500,
    IPP_NOT_SUPPORTED = 0x0501,
    IPP_TEMPORARY_ERROR = 0x0505  // a print server sends this document again before any other
};

struct IPPREQUEST {
    std::uint16_t version = 0x0101, operation = 0;
    std::uint32_t id = 0;
    std::string charset = "utf-8", language = "en";
    std::string printer_uri, job_uri, job_name, user_name;
    int job_id = 0, copies = 0, media_sheets = 0;
    bool has_page_ranges = false, needs_all_attributes = false;
    std::vector<std::string> requested;  // attributes; empty: all
};

// Reads up to the end of the attributes; what follows is the document. `read` gives exactly so many bytes, or false.
// False: the request is cut short or no IPP.
bool readIPPRequest(IPPREQUEST& request, const std::function<bool(void* to, std::size_t size)>& read);

// Further values of an attribute have an empty name.
class IPPREPLY {
public:
    IPPREPLY(const IPPREQUEST& request, unsigned status);
    void group(std::uint8_t tag) { bytes_.putc(tag); }
    void texts(std::uint8_t tag, std::string_view name, std::initializer_list<std::string_view> values);
    void text(std::uint8_t tag, std::string_view name, std::string_view value) { texts(tag, name, {value}); }
    void numbers(std::uint8_t tag, std::string_view name, std::initializer_list<int> values);
    void number(std::uint8_t tag, std::string_view name, int value) { numbers(tag, name, {value}); }
    void boolean(std::string_view name, bool value);
    void range(std::string_view name, int lower, int upper);
    void sheetSize(std::string_view name, int width, int height);  // a collection; hundredths of a millimetre
    const KXMEMBUF& end();

private:
    void head(std::uint8_t tag, std::string_view name, std::size_t size);
    KXMEMBUF bytes_;
};
