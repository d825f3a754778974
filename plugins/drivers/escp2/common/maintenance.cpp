/*
 * Builds short command streams in memory that clean the heads or print or check the nozzles, and
 * writes each to the file that the caller names. Both writers begin with maintenanceHeader(), add
 * their command with putFunction() while the printer is in remote mode, and leave that mode before
 * any form feed. Nothing is written until the stream is complete, so an unknown index or kind
 * returns -1 without a file.
 */
#include "plugins/drivers/escp2/common/maintenance.h"

#include "plugins/drivers/common/print_file.h"
#include "plugins/drivers/escp2/common/stream.h"

namespace escp2 {

namespace {

// The payloads contain zero bytes, so they need the sv suffix or a std::string; a plain literal
// would end at the first zero.
void putFunction(std::string& stream, EPSONFUNCTION function, std::uint8_t auto_check)
{
    if (function == HEAD_CLEAN) putCommand(stream, "CH", "\0\0"sv);
    else if (function == LONG_HEAD_CLEAN) putCommand(stream, "CH", "\0\xF0\0\0"sv);
    else putCommand(stream, "NC", std::string{'\0', char(function == AUTO_NOZZLE_CHECK ? auto_check : 0)});
}

}  // namespace

std::string maintenanceHeader(WAKEUP wake_up)
{
    // A count of zero gives an empty string, so without wake-up the stream starts with
    // LEAVE_PACKET_MODE.
    std::string stream(wake_up == WAKEUP::FIRST ? WAKE_UP : 0, '\x11');
    stream += LEAVE_PACKET_MODE;
    for (int i = 0; i < 3; ++i) stream += RESET;
    return stream += ENTER_REMOTE_MODE;
}

int writePrinterFunction(std::span<const PRINTERFUNCTION> functions, std::uint8_t auto_check, const std::string& path,
                         unsigned index)
{
    const PRINTERFUNCTION* const row = findPrinterFunction(functions, index);
    if (!row) return -1;
    std::string stream = maintenanceHeader(WAKEUP::FIRST);
    putFunction(stream, row->function, auto_check);
    putCommand(stream, "LD", "");
    stream += LEAVE_REMOTE_MODE;
    // Only the functions that aren't a cleaning end with a form feed.
    if (row->function != HEAD_CLEAN && row->function != LONG_HEAD_CLEAN)
        stream.append(FORM_FEED).append(RESET).append(RESET);
    return writeMaintenanceFile(path, stream, "Cannot create printer function file");
}

int writeNozzleCheck(std::uint8_t auto_check, const std::string& path, MAINTENANCEKIND kind, WAKEUP wake_up)
{
    std::string stream = maintenanceHeader(wake_up);
    switch (kind) {
    case MAINTENANCE_HEAD_CLEAN: putFunction(stream, HEAD_CLEAN, auto_check); break;
    case MAINTENANCE_NOZZLE_PRINT: putFunction(stream, PRINT_NOZZLE_CHECK, auto_check); break;
    case MAINTENANCE_NOZZLE_AUTO: putFunction(stream, AUTO_NOZZLE_CHECK, auto_check); break;
    default: KXLOG(LOG_LEVEL_ERROR, "Uknown function requested"); return -1;
    }
    stream += LEAVE_REMOTE_MODE;
    if (kind != MAINTENANCE_HEAD_CLEAN) {
        // Remote mode was left above, so it has to be entered again for the next two commands.
        stream.append("\r\n\r\n").append(ENTER_REMOTE_MODE);
        putCommand(stream, "VI", "\0\x01"sv);
        putCommand(stream, "LD", "");
        stream.append(LEAVE_REMOTE_MODE).append(FORM_FEED).append(RESET).append(RESET);
    }
    return writeMaintenanceFile(path, stream, "Cannot create nozzle check file");
}

}  // namespace escp2
