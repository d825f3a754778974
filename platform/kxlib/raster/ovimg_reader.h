#pragma once

#include "kxlib/raster/ovimg_format.h"
#include "kxlib/threads/parallel.h"

#include <memory>

// Reads the lines of one level. Rows of tiles are unpacked on all cores, and those that come next ahead of time.
// For one thread.
class OVIMGREADER {
public:
    OVIMGREADER(const std::string& path, unsigned smallest_width);
    bool good() const { return level_ != nullptr; }
    const OVIMGHEADER& header() const { return header_; }

    // `to` has the format of the file's lines (of one of its planes). -1: the tiles are damaged.
    int readLine(unsigned line, std::uint8_t* to);
    int readPlane(unsigned plane, unsigned line, std::uint8_t* to);
    bool planeIsBlank(unsigned plane, unsigned line);

private:
    struct ROW {
        static constexpr unsigned none = ~0U;
        unsigned number = none;
        std::uint64_t used = 0;
        std::unique_ptr<std::uint8_t[]> pixels;                 // lines, planes, columns
        std::vector<bool> planes;                               // that were asked for
        std::unique_ptr<std::atomic<bool>[]> damaged;           // planes
        std::vector<std::pair<unsigned, unsigned>> waiting;     // planes and columns that no task has yet
        bool ready = false;                                     // no task is left
        KXTASKGROUP tasks;
    };
    void load(bool first);
    void lookForMore(unsigned line);
    ROW& begin(unsigned number, unsigned first_plane, unsigned planes);
    void start(ROW&, std::size_t tiles);
    const ROW& row(unsigned line, unsigned first_plane, unsigned planes);
    void unpack(ROW&, unsigned plane, unsigned column);
    void copy(const ROW&, unsigned plane, unsigned line, std::uint8_t* to) const;
    std::uint8_t empty(unsigned plane) const;

    OVIMGFILE file_;
    const unsigned smallest_width_;
    OVIMGHEADER header_;
    OVIMGDIRECTORY directory_;
    OVIMGLEVEL* level_ = nullptr;
    bool finished_ = false;
    unsigned planes_ = 0, ahead_ = 0, last_row_ = 0;
    std::size_t plane_ = 0, plane_stride_ = 0, line_stride_ = 0;   // bytes: of a line handed out; of the rows
    std::uint64_t clock_ = 0;
    std::atomic<bool> logged_ = false;
    std::vector<std::unique_ptr<ROW>> rows_;                    // last: its tasks use the others
};
