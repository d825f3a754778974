/*
 * Builds the bytes that surround the image in an ESC/P2 stream. makeCommands walks a table of
 * commands and appends each one that applies to the page, taking its parameters from a text
 * function, from fields, or from both. The other functions supply such texts and numbers, computed
 * from the page alone or, for print resources, from a file of the installation.
 */
#include "plugins/drivers/escp2/common/commands.h"

#include "kxlib/files/stream.h"
#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "kxlib/system/text.h"

namespace escp2 {

namespace {

std::uint32_t valueOf(const FIELD& field, const PAGE& page)
{
    // A function takes precedence over a setting, and a setting over the constant.
    if (field.value) return field.value(page);
    return field.setting ? std::uint32_t(page.settings[*field.setting]) : field.constant;
}

// A text field of fixed length: the text, a zero byte, and blanks.
std::string padded(std::string_view text, std::size_t length)
{
    // One place is kept for the zero byte: "abc" at length 6 becomes abc, a zero and two blanks.
    std::string field(text.substr(0, length - 1));
    field.push_back('\0');
    field.resize(length, ' ');
    return field;
}

}  // namespace

std::string makeCommands(const PAGE& page, std::span<const COMMAND> commands)
{
    std::string stream;
    for (const COMMAND& command : commands) {
        if (command.when && !command.when(page)) continue;
        if (!command.group.empty()) {
            // The condition of a group has been checked above, so it holds for all commands
            // inside.
            stream += makeCommands(page, command.group);
            continue;
        }
        std::string parameters;
        if (command.text) parameters = command.text(page);
        for (std::size_t i = 0; i < command.count; ++i)
            putLittleEndian(parameters, valueOf(command.fields[i], page), command.fields[i].bytes);
        // An empty name marks raw bytes such as a form feed, which go out without a command
        // header. The name is dereferenced, so it must not be null.
        if (*command.name) putCommand(stream, command.name, parameters);
        else stream += parameters;
    }
    return stream;
}

std::string wakeUp(const PAGE& page) { return std::string(page.measured ? 0 : WAKE_UP, '\x11'); }

JOBITEMS& JOBITEMS::add(std::uint8_t type, std::string_view text, std::size_t longest)
{
    const std::string cut = cutText(std::string(text), longest);
    text_.push_back(char(type));
    // The length is a single byte, so no item may have a longest of more than 255.
    text_.push_back(char(cut.size()));
    text_.append(cut);
    return *this;
}

std::string storageItem(const PAGE& page)
{
    const int method = page.settings[OUTPUT_METHOD];  // print only, print and delete, print and store
    // Method 1 sets the fourth byte, method 2 the first, and 0 neither; the eight bytes fill the
    // item's length exactly.
    return {char(method == 2), 1, 0, char(method == 1), 0, 0, 0, 0};
}

std::string jobInformationWithPrefix(const PAGE& page)
{
    // The two zero bytes count towards the item's longest, so 96 leaves 94 for the job name.
    const auto prefixed = [](std::string_view text) { return std::string(2, '\0').append(text); };
    JOBITEMS items;
    // A page that is measured carries only the media name.
    if (!page.measured)
        items.add(0x01, "\x01", 1)
            .add(0x08, prefixed(page.job_name), 96)
            .add(0x0C, prefixed(USER), 48)
            .add(0x0D, prefixed(HOST), 48)
            .add(0x18, PRODUCER, 40)
            .add(0x17, SYSTEM, 10)
            .add(0x02, storageItem(page), 8);
    return items.add(0x19, page.media.name, 10);
}

std::string endOfJob(const PAGE& page)
{
    return std::string(2, '\0') + (page.measured ? "" : "\x01\x01\x02") + std::string{0x10, 2, 1, 0};
}

std::string hostName(const PAGE&) { return std::string(6, '\0').append(HOST); }
std::string userName(const PAGE&) { return std::string(3, '\0').append(USER); }
// Braces make a string of the two bytes 0 and 1; parentheses would be read as a count and a
// character.
std::string producerField(const PAGE&) { return std::string{0, 1}.append(padded(PRODUCER, 40)); }
std::string systemField(const PAGE&) { return std::string{0, 2}.append(padded(SYSTEM, 10)); }

std::uint32_t topMargin(const PAGE& page) { return std::uint32_t(page.placement.top * page.y_dpi + 0.5); }
std::uint32_t bottomMargin(const PAGE& page)
{
    // Counted from the top, skipped lines included: 7200 lines at 720 dpi with a margin of 0.5
    // inch give 6840.
    return std::uint32_t(pageLength(page) - page.placement.bottom * page.y_dpi + 0.5);
}
// Columns are converted to the pitch of lines: 14400 columns at 1440 by 720 dpi are 7200.
std::uint32_t pageWidth(const PAGE& page) { return std::uint32_t(double(page.width) * page.y_dpi / page.x_dpi + 0.5); }
std::uint32_t suction(const PAGE& page) { return std::uint32_t((page.settings[SUCTION] + 102) / 2); }

std::string resourcePath(const char* file_name) { return std::string("lib/epson/resources/") + file_name; }

std::string printResource(const char* file_name, std::size_t size)
{
    const std::string path = KXPageDataPath(resourcePath(file_name));
    // The extra byte exposes a file that is too long: reading then finds size + 1 bytes, which is
    // as wrong as too few.
    std::string resource(size + 1, '\0');
    const KXFILE file = KX_fopen(path, "rb");
    const std::size_t found = file ? std::fread(resource.data(), 1, size + 1, file.get()) : 0;
    if (found != size) {
        KXLOG(LOG_LEVEL_WARNING, "Print resource %s is missing or damaged; the printer may refuse the job",
              path.c_str());
        // Zeros of the full size keep the length of the record right even without the data.
        resource.assign(size, '\0');
    }
    resource.resize(size);
    return std::string{0, 0, 0, 0, 0x37, 0} + resource;
}

}  // namespace escp2
