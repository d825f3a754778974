#pragma once
// The commands before and after the image, and the values that descriptions put into them.

#include "plugins/drivers/escp2/common/model.h"
#include "plugins/drivers/escp2/common/stream.h"

#include "kxlib/items/job.h"
#include "kxlib/system/text.h"

namespace escp2 {

std::string makeCommands(const PAGE& page, std::span<const COMMAND> commands);

// Whole commands.
std::string wakeUp(const PAGE&);  // left out for a page that the printer measures while printing
template <const std::string_view& Text> std::string literal(const PAGE&) { return std::string(Text); }
inline constexpr COMMAND leavePacketMode{"", literal<LEAVE_PACKET_MODE>};
inline constexpr COMMAND reset{"", literal<RESET>};
inline constexpr COMMAND enterRemoteMode{"", literal<ENTER_REMOTE_MODE>};
inline constexpr COMMAND leaveRemoteMode{"", literal<LEAVE_REMOTE_MODE>};
inline constexpr COMMAND formFeed{"", literal<FORM_FEED>};

inline bool isNormalPage(const PAGE& page) { return !page.measured; }
inline bool isOverprinted(const PAGE& page) { return page.settings[OVERPRINT] != 0; }
inline bool isMeasuredPage(const PAGE& page) { return page.measured; }

// Job information: items of type, length and text, each cut to the item's longest.
class JOBITEMS {
public:
    JOBITEMS& add(std::uint8_t type, std::string_view text, std::size_t longest);
    operator std::string() const { return text_; }

private:
    std::string text_ = std::string(2, '\0');
};
std::string storageItem(const PAGE& page);  // what the printer's disk does with the job
inline constexpr std::string_view USER = "orvane", HOST = "localhost", SYSTEM = "Mac OS X",
                                  PRODUCER = "Kelvaro Orvane version 9.1";
std::string jobInformationWithPrefix(const PAGE& page);  // "JX" of the printers that want two zero bytes before names
std::string endOfJob(const PAGE& page);                  // their "JX" after the image

// "JS", "JH", "JU" and "HD": the same in records of their own.
template <std::size_t Longest> std::string jobName(const PAGE& page)
{
    return std::string(3, '\0') + cutText(page.job_name, Longest) + '\0';
}
std::string hostName(const PAGE&);
std::string userName(const PAGE&);
std::string producerField(const PAGE&);
std::string systemField(const PAGE&);

// Values.
inline std::uint32_t mediaId(const PAGE& page) { return page.media.id; }
inline std::uint32_t mediaThickness(const PAGE& page) { return page.media.thickness; }
inline std::uint32_t sheetCode(const PAGE& page) { return page.sheet_code; }
inline std::uint32_t dotSize(const PAGE& page) { return page.mode.dot_size; }
inline std::uint32_t weave(const PAGE& page) { return page.mode.weave; }
inline std::uint32_t unit(const PAGE&) { return model.unit; }
inline std::uint32_t xUnits(const PAGE& page) { return model.unit / page.x_dpi; }
inline std::uint32_t yUnits(const PAGE& page) { return model.unit / page.y_dpi; }
std::uint32_t topMargin(const PAGE& page);     // lines
std::uint32_t bottomMargin(const PAGE& page);  // where it begins
std::uint32_t pageWidth(const PAGE& page);     // in lines, as all lengths
inline std::uint32_t pageLength(const PAGE& page) { return page.length + page.skipped; }
inline std::uint32_t skippedLines(const PAGE& page) { return page.skipped; }
std::uint32_t suction(const PAGE& page);
// only there the image reaches the head
inline std::uint32_t borderlessRoll(const PAGE& page) { return page.placement.borderless && !page.placement.sheet; }
inline std::uint32_t borderlessRollTwice(const PAGE& page) { return 2 * borderlessRoll(page); }
// beyond the edges
template <int Code> std::uint32_t expansion(const PAGE& page) { return page.placement.borderless ? Code : 0; }
inline std::uint32_t paperSave(const PAGE& page) { return 0x40 + std::uint32_t(page.settings[PAPER_SAVE]); }
inline std::uint32_t feedAdjustment(const PAGE& page)  // 0: none; 71 stands for 0 %
{
    const double percent = page.settings.number(FEED_ADJUSTMENT);
    return percent == 0 ? 0 : std::uint32_t(int(percent * 100) + 71);
}
template <int Violet> std::uint32_t inkCode(const PAGE& page)  // its number as the ink set
{
    return 0x31u + (page.settings[BLACK_INK] == MATTE_BLACK ? 0x20 : 0) + (page.settings[INK_SET] == Violet ? 0x08 : 0);
}

// What headers have in common, in their order.
inline constexpr COMMAND startOfJob[] = {{"", wakeUp}, leavePacketMode, reset, enterRemoteMode};
// clang-format off
template <FIELD::VALUE Feed> inline constexpr COMMAND mediaSettings[] = {
    {"MI", {0, 0x01, mediaId, sheetCode}},
    {"SN", {0, 0x01, PLATEN_GAP}},
    {"SN", {0, 0x08, borderlessRoll}},
    {"SN", {0, 0x04, 0}},
    {"SN", {0, 0x82, Feed}},
    {"SN", {0, 0x05, suction}},
    {"SN", {0, 0x84, borderlessRollTwice}},
    {"SN", {0, 0x89, ROLL_TENSION}},
};
// clang-format on
inline constexpr COMMAND dryingTimes[] = {{"DR", {0, 0x40, word(PASS_DRYING_TIME)}},
                                          {"DR", {0, 0x01, word(DRYING_TIME)}}};
// clang-format off
inline constexpr COMMAND startOfPage[] = {
    leaveRemoteMode, reset,
    {"(G", {1}},
    {"(U", {yUnits, yUnits, xUnits, word(unit)}},
    {"", {0x1B, 'U', UNIDIRECTIONAL}},
    {"(K", {0, 2}},
};
inline constexpr COMMAND pageSize[] = {
    {"(c", {dword(topMargin), dword(bottomMargin)}},
    {"(S", {dword(pageWidth), dword(pageLength)}},
    {"(D", {word(unit), yUnits, xUnits}},
};
// clang-format on
inline constexpr COMMAND skipHead{"(V", {dword(skippedLines)}}, startOfImage{"", {0x0D}};

// The parameters of an "EX" record with data that the printer's firmware expects in the header, from
// lib/epson/resources of the installation. A file that is missing or has another size is logged, and zeros take its
// place.
std::string printResource(const char* file_name, std::size_t size);
std::string resourcePath(const char* file_name);  // from the installation's root

}  // namespace escp2
