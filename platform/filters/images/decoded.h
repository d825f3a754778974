#pragma once
// The pictures of a file, decoded in a process of their own, upright and at their own size.

#include "picture.h"

#include "filters/common/job_file.h"
#include "kxlib/system/decoder.h"

class DECODEDPICTURES {
public:
    // Null after logging.
    static std::unique_ptr<DECODEDPICTURES> open(const std::string& path, unsigned job_type, PAGERANGE,
                                                 const ABORTFLAG* abort);
    int next(PICTURE&);             // 0 a picture, 1 no further one, -1 a failure that was logged
    int readLine(SCANLINEBUF& to);  // all of a picture, before the next one

private:
    std::unique_ptr<KXDECODER> decoder_;
    SCANLINEBUF format_;
};
