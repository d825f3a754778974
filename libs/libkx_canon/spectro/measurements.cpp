// Fetches the spectra that the printer has measured and turns them into L*a*b* colours. The
// network half asks for the measurement port, sends one request there and joins the payloads of
// the reply packets in the connection's buffer. The other half reads such bytes without a printer:
// readHeader checks the sizes once, and the conversion and the dump rely on that when they slice
// out records. The conversion restores the order of the chart, while the dump keeps the order of
// the data.
#define KX_LOG_SOURCE "spectro"
#include "libs/libkx_canon/spectro/measurements.h"

#include "kxlib/colour/lists.h"
#include "kxlib/colour/measure.h"
#include "kxlib/log/log.h"
#include "libs/libkx_canon/cpca2/admin.h"

namespace canon {

namespace {

constexpr std::size_t packet_lead = 4;  // bytes of each packet's parameters that come before the data
constexpr std::size_t header_size = 58, longest_record = 512;
constexpr std::size_t wavelengths = 31, spectrum_size = 2 * wavelengths;
constexpr int first_nm = 400, step_nm = 10;

struct MEASUREMENTS {
    unsigned temperature, humidity, patches, columns, rows, record_length;
    BYTES records;  // the last row of the chart first

    // There is no range check here: readHeader has made sure that at least rows * columns whole
    // records are present.
    BYTES record(std::size_t index) const { return records.subspan(index * record_length, record_length); }
};

std::optional<MEASUREMENTS> readHeader(BYTES data)
{
    if (data.size() < header_size) {
        KXLOG(LOG_LEVEL_ERROR, "error reading header");
        return std::nullopt;
    }
    const MEASUREMENTS all{.temperature = data[35],
                           .humidity = data[36],
                           .patches = numberAt(data, 44, 2),
                           .columns = numberAt(data, 46, 2),
                           .rows = numberAt(data, 48, 2),
                           .record_length = numberAt(data, 56, 2),
                           .records = data.subspan(header_size)};
    // The order matters: the lower limit also rules out a length of 0 before the division below.
    // The quotient counts whole records, so with 48 records of 70 bytes expected, one missing byte
    // leaves 47 and the data is refused.
    if (all.record_length > longest_record)
        KXLOG(LOG_LEVEL_ERROR, "Record length %d is larger than buffer", all.record_length);
    else if (all.record_length < spectrum_size)
        KXLOG(LOG_LEVEL_ERROR, "Record length %d is too small for a spectrum", all.record_length);
    else if (all.records.size() / all.record_length < std::size_t(all.rows) * all.columns)
        KXLOG(LOG_LEVEL_ERROR, "error reading data");
    else return all;
    return std::nullopt;
}

KXCOMBOCOLOUR colourOf(BYTES record)
{
    double reflectances[wavelengths], lab[3];
    // Reflectances arrive as ten-thousandths, so 3400 stands for 0.34. The 31 values run from 400
    // to 700 nm.
    for (std::size_t i = 0; i < wavelengths; ++i) reflectances[i] = numberAt(record, 2 * i, 2) / 10000.0;
    KXCMS_spectralToLab(reflectances, first_nm, step_nm, lab);
    return {.flags = COLOUR_LAB, .L = lab[0], .a = lab[1], .b = lab[2]};
}

// Strips the packet headers and the four lead bytes, and appends the rest to data. It succeeds at
// the first packet that doesn't announce another; if the reply ends earlier, the result is -1 and
// data keeps what was joined so far.
int extractMeasurementData(KXMEMBUF& reply, KXMEMBUF& data)
{
    while (const std::optional<CPCA2HEADER> header = decodeCPCA2Reply(reply)) {
        if (header->parameter_length < packet_lead) {
            KXLOG(LOG_LEVEL_ERROR, "Packet size of %d bytes is too small", header->parameter_length);
            return -1;
        }
        data.append(reply.readPtr() + packet_lead, header->parameter_length - packet_lead);
        reply.advance(header->parameter_length);
        if (!(header->flags & CPCA2_MORE_FOLLOWS)) return 0;
    }
    return -1;
}

}  // namespace

int canonGetMeasurementData(CPCA2INFO& connection)
{
    if (canonGetXritePort(connection) != 0) return -1;
    const UniqueFd socket = connectStream(connection, connection.measurePort);
    // Emptied before the socket is checked, so a failed connection doesn't leave an earlier
    // measurement to be taken for a new one.
    connection.buffer.clear();
    if (!socket) return -1;
    KXMEMBUF exchange;
    appendCPCA2Packet(exchange, CPCA2_RECEIVE_DATA, {0x00, 0x10, 0x00, 0x00}, CPCA2_REPLY_WANTED);
    // The same buffer carries the request out and the reply back.
    if (const int result = runCPCA2Command(connection, socket.get(), exchange)) return result;
    return extractMeasurementData(exchange, connection.buffer);
}

std::vector<KXCOMBOCOLOUR> canonMeasurementDataToKXCOMBOCOLOUR(BYTES data)
{
    std::vector<KXCOMBOCOLOUR> colours;
    const std::optional<MEASUREMENTS> all = readHeader(data);
    if (!all) return colours;
    // The printer also measures the empty end of the last row.
    const std::size_t count = std::min<std::size_t>(all->patches, std::size_t(all->rows) * all->columns);
    for (std::size_t patch = 0; patch < count; ++patch) {
        // Turns the rows round but not the columns. With 3 rows of 16, patch 0 is record 32 and
        // patch 36 is record 4. The limit on count keeps this subtraction from going below zero.
        const std::size_t row_as_measured = all->rows - 1 - patch / all->columns;
        KXCOMBOCOLOUR colour = colourOf(all->record(row_as_measured * all->columns + patch % all->columns));
        colour.name = std::to_string(patch);
        KXComboColourToRgb(colour);
        colours.push_back(std::move(colour));
    }
    return colours;
}

int canonDumpMeasurementData(BYTES data)
{
    const std::optional<MEASUREMENTS> all = readHeader(data);
    if (!all) return -1;
    std::printf("%d measurements each %d bytes arranged as %d x %d patches, measured with T=%d, Hum=%d%%\n",
                all->patches, all->record_length, all->columns, all->rows, all->temperature, all->humidity);
    // Goes through all whole records, also those past the announced number of patches.
    for (std::size_t index = 0; index < all->records.size() / all->record_length; ++index) {
        const BYTES record = all->record(index);
        const KXCOMBOCOLOUR colour = colourOf(record);
        // The patch number lies six bytes before the end of the record: at offset 64 if the record
        // has 70 bytes.
        const unsigned patch_number = numberAt(record, record.size() - 6, 2);
        std::printf("%2d:  -> [%7.3f, %7.3f, %7.3f] ", patch_number, colour.L, colour.a, colour.b);
        for (std::size_t word = spectrum_size; word + 2 <= record.size(); word += 2)
            std::printf("%3d, ", numberAt(record, word, 2));
        std::printf("\n");
    }
    return 0;
}

}  // namespace canon
