#pragma once

#include "libs/libkx_pdf/scanner.h"

namespace pdf {

// The reader of objects by their numbers, for the time of one operation. A failure gives nothing.
class OBJECTREADER {
public:
    explicit OBJECTREADER(const PDFFILE& pdf) : pdf_(pdf), source_(pdf) {}

    // The result is the decoded data of a stream, or the text of any other object.
    std::optional<std::string> content(unsigned number);
    // The result is the decoded data of a stream. A type or subtype that isn't null must be the stream's.
    std::optional<std::string> stream(unsigned number, const char* type, const char* subtype);
    // This is valueOf (syntax.h), but a reference is replaced by the object that it names.
    std::string resolvedValue(std::string_view dictionary, std::string_view key);

private:
    enum class WANTED { OBJECT, STREAM };

    std::optional<OBJECT> object(unsigned number, WANTED wanted);
    std::optional<OBJECT> objectInFile(const PDFXREF& entry, WANTED wanted);
    std::optional<OBJECT> objectInStream(const PDFXREF& entry);
    std::optional<std::string> data(const OBJECT& stream);

    const PDFFILE& pdf_;
    SOURCE source_;
    unsigned streams_in_work_ = 0;  // a stream's length may stand in another stream
};

}  // namespace pdf
