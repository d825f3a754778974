// Stands in for the measuring library. It keeps the print data of chart and label as they are, each in a file of the
// record, and makes up the measurements. Its data, "epson-accel.json", are read when a context is created:
//   "spectroProofer": false        the printer has no instrument
//   "status": ["0x100", "0x200"]   the codes that are polled; the last one is repeated
//   "final": ["0x520", "0x580"]    the codes that are reported after endPage and after drawLabel, where there is one
//   "early": "0xF00"               a code that is reported while the first piece is written
//   "duringLabel": "0xB10"         a code that is reported when the label is set up
//   "patches": 0                   how many are measured; 0 is a full last row. A list gives their values.
//   "cgats": "FILE"                the measurement itself

#include "kits/epson-accel/epson_accel.h"

#include "kits/common/event_thread.h"
#include "kits/common/measurements.h"

#include <fstream>

using namespace standin;

namespace {

// Answers the calls of a measuring printer library through a table of functions that
// ACCEL_LoadFunction fills. The table's functions go through kit.call under a name, with their
// arguments as fields. State lives in the CONTEXT that createContext hands out as a bare pointer
// and releaseContext deletes. startPage and setupLabel open a file, writeData appends to it, and
// endPage and drawLabel close it and post a delayed report. That report runs the client's
// callback, in which status answers the reported code; outside a callback, status walks through
// the polled codes.
KIT kit("epson-accel");

struct CONTEXT {  // it has one document
    ACCELCALLBACK callback = nullptr;
    void* user = nullptr;
    // patches is the size of the last chart. polls and pieces count over the whole life of the
    // context and are not reset by a new page or label.
    int patches = 0, polls = 0, pieces = 0;
    std::filesystem::path path;
    std::ofstream print_data;
    // Owns the characters that result points to, so it must stay unchanged while the client reads
    // a measurement.
    std::string cgats;
    ACCELRESULT result{};
    // Declared last and therefore destroyed first, while the members that a posted report reads
    // still exist.
    EVENTTHREAD events;
};
// The entry points ignore the document they are given, so one constant can serve as handle for
// every context.
constexpr int DOCUMENT = 1;

// It is kept per thread because a report runs from the event queue while the client may be polling
// elsewhere. Only the thread that is inside the callback sees the code.
thread_local int reported_code = 0;  // what the status call answers inside a callback

CONTEXT& of(void* context) { return *static_cast<CONTEXT*>(context); }
// The length comes from the caller, so the bytes need no terminating zero.
QString text(const char* bytes, std::uint64_t length) { return QString::fromUtf8(bytes, static_cast<int>(length)); }
int succeed() { return 0; }

QJsonArray codes(const char* key, const QJsonArray& usual) { return kit[key].isArray() ? kit[key].toArray() : usual; }

// Sets the code only for the time of the callback, so that a status call made inside it gets this
// code and later ones on the same thread go back to the polled list. A code of 0 calls nobody.
void callBack(CONTEXT& context, const QJsonValue& code)
{
    reported_code = static_cast<int>(number(code));
    if (context.callback && reported_code != 0) context.callback(&context, DOCUMENT, context.user);
    reported_code = 0;
}

void beginPrintData(CONTEXT& context)
{
    context.path = kit.newRecordFile();
    // Without a path the stream stays closed. writeData and endPrintData test is_open(), so the
    // print data are then dropped and the calls still succeed.
    if (!context.path.empty()) context.print_data.open(context.path, std::ios::binary);
}

// A call that ends the print data describes them by "file" and "length", and is followed by a report.
int endPrintData(CONTEXT& context, const char* call, int report)
{
    const int result = kit.call(call, {}, [&](QJsonObject& arguments) {
        if (!context.print_data.is_open()) return 0;
        // The position is the number of bytes written. It must be read before close(), since a
        // closed file has no position.
        arguments["data"] = QJsonObject{{"file", context.path.filename().c_str()},
                                        {"length", static_cast<double>(context.print_data.tellp())}};
        context.print_data.close();
        return 0;
    });
    // The argument report is an index into the list: with the usual codes, 0 gives 0x520 after
    // endPage and 1 gives 0x580 after drawLabel.
    const QJsonValue code = codes("final", {"0x520", "0x580"}).at(report);
    // A call that failed is followed by no report. The code is copied into the posted function but
    // the context is only referred to, so the context must outlive the queue's entries.
    if (result == 0) context.events.post(std::chrono::milliseconds(10), [&context, code] { callBack(context, code); });
    return result;
}

int initialise(int version, const char* directory, std::uint64_t length, const char*, std::uint64_t, unsigned, int)
{
    kit.reload();
    return kit.call("initialise", {{"version", version}, {"directory", text(directory, length)}}, succeed);
}

void* createContext(int)
{
    // Reads the data again, so a change to them takes effect with the next context.
    kit.reload();
    return kit.call("createContext", {}, [] { return new CONTEXT; });
}

int releaseContext(void* context, int)
{
    // The context goes first, whatever the call then answers, so the handle is dead even after a
    // failure.
    delete &of(context);
    return kit.call("releaseContext", {}, succeed);
}

int setPrinterModel(void*, const char* name, std::uint64_t length)
{
    return kit.call("setPrinterModel", {{"name", text(name, length)}}, succeed);
}

int openConnection(void*, int kind, const char* address, std::uint64_t length)
{
    return kit.call("openConnection", {{"kind", kind}, {"address", text(address, length)}}, succeed);
}

int printerInfo(void*, ACCELINFO* info)
{
    return kit.call("printerInfo", {}, [&] {
        // A printer has the instrument unless the data say otherwise.
        info->spectroProofer = kit["spectroProofer"].toBool(true);
        return 0;
    });
}

int createDocument(void*, int* document)
{
    return kit.call("createDocument", {}, [&] {
        *document = DOCUMENT;
        return 0;
    });
}

int startDocument(void*, int, ACCELDOCUMENT* record)
{
    const QJsonObject fields{{"xdpi", record->xdpi},
                             {"ydpi", record->ydpi},
                             {"width", record->width},
                             {"length", record->length},
                             {"width2", record->width2},
                             {"length2", record->length2},
                             {"jobName", text(record->jobName, record->jobNameLength)},
                             {"application", text(record->application, record->applicationLength)},
                             {"label", record->label}};
    return kit.call("startDocument", fields, succeed);
}

int setStatusCallback(void* context, int, ACCELCALLBACK callback, void* user)
{
    return kit.call("setStatusCallback", {}, [&] {
        // callBack skips a null callback, so reports that come before this call are lost. The user
        // pointer is handed back as it came.
        of(context).callback = callback;
        of(context).user = user;
        return 0;
    });
}

int startPage(void* context, int, ACCELSEGMENT* segments, int count, ACCELMEASUREMENT* chart, int)
{
    QJsonArray drying;
    for (int i = 0; i < count; ++i)
        drying.append(QJsonObject{{"dryingSeconds", segments[i].dryingSeconds}, {"y", segments[i].y}});
    const QJsonObject fields{{"perRow", chart->perRow},
                             {"rows", chart->rows},
                             {"patchWidth", chart->patchWidth},
                             {"patchHeight", chart->patchHeight},
                             {"firstX", chart->firstX},
                             {"firstY", chart->firstY},
                             {"m0", chart->m0},
                             {"m2", chart->m2},
                             {"segments", drying}};
    return kit.call("startPage", fields, [&] {
        // measurement falls back on this product: 20 patches in a row and 10 rows make 200.
        of(context).patches = chart->perRow * chart->rows;
        beginPrintData(of(context));
        return 0;
    });
}

int writeData(void* context, int, const void* data, std::uint64_t length)
{
    // QJsonValue has no constructor for unsigned 64-bit numbers. A double holds lengths up to 2^53
    // exactly.
    return kit.call("write", {{"length", static_cast<double>(length)}}, [&] {
        std::ofstream& file = of(context).print_data;
        // Only an open file can fail. A failed write returns before the piece is counted.
        if (file.is_open() && !file.write(static_cast<const char*>(data), static_cast<std::streamsize>(length)))
            return 1;
        // This report comes at once, on the thread that is writing, so the client's callback runs
        // inside its own write call.
        if (++of(context).pieces == 1) callBack(of(context), kit["early"]);
        return 0;
    });
}

int status(void* context, int, ACCELSTATUS* answer)
{
    return kit.call("status", {}, [&](QJsonObject& arguments) {
        const QJsonArray polled = codes("status", {"0x100", "0x200"});
        answer->code = reported_code;
        // Not inside a callback, so the next polled code is due. With 0x100 and 0x200, polls of 0
        // and 1 pick these two, and from 2 on min() holds the index at 1, which repeats 0x200.
        if (answer->code == 0)
            answer->code = static_cast<int>(number(polled.at(std::min(of(context).polls++, polled.size() - 1))));
        arguments["code"] = answer->code;
        return 0;
    });
}

int endPage(void* context, int) { return endPrintData(of(context), "endPage", 0); }

ACCELRESULT* measurement(void* handle, int, int, int, int)
{
    return kit.call("measurement", {}, [&] {
        CONTEXT& context = of(handle);
        const QString file = kit["cgats"].toString();
        const int patches = kit["patches"].toInt();
        // A file named in the data wins over made-up values. If "patches" is a list, toInt() gives
        // 0, so the chart's own count is passed on. If kit.file yields nothing, the measurement is
        // empty.
        context.cgats = file.isEmpty() ? cgats(kit, patches > 0 ? patches : context.patches)
                                       : kit.file(file.toStdString()).value_or("");
        // Set after the text, because assigning the text may move its characters. The result is
        // valid until the next measurement or releaseContext; releaseMeasurement frees nothing.
        context.result = {.data = context.cgats.data(), .length = context.cgats.size()};
        return &context.result;
    });
}

int setupLabel(void* context, int, int, int, int top)
{
    return kit.call("setupLabel", {{"top", top}}, [&] {
        beginPrintData(of(context));
        // Like the early code, this one is reported before the call returns.
        callBack(of(context), kit["duringLabel"]);
        return 0;
    });
}

int drawLabel(void* context, int, int) { return endPrintData(of(context), "drawLabel", 1); }

// No report follows these two calls.
int stopDocument(void* context, int)
{
    of(context).events.clear();
    return kit.call("stopDocument", {}, succeed);
}

int deleteDocument(void* context, int)
{
    // Clearing here too covers a document that is deleted without having been stopped.
    of(context).events.clear();
    return kit.call("deleteDocument", {}, succeed);
}

}  // namespace

STANDIN_EXPORT int ACCEL_LoadFunction(void*, ACCELFUNCTIONS* table, std::size_t size)
{
    // A caller with a table of another size has another layout, so nothing is written to it.
    if (size != sizeof *table) return 1;
    *table = {
        .createContext = createContext,
        .setPrinterModel = setPrinterModel,
        .releaseContext = releaseContext,
        .createDocument = createDocument,
        .deleteDocument = deleteDocument,
        .startDocument = startDocument,
        .endDocument = [](void*, int) { return kit.call("endDocument", {}, succeed); },
        .setStatusCallback = setStatusCallback,
        .acknowledge = [](void*, int) { return kit.call("acknowledge", {}, succeed); },
        .stopDocument = stopDocument,
        .startPage = startPage,
        .write = writeData,
        .endPage = endPage,
        .openConnection = openConnection,
        .printerInfo = printerInfo,
        .status = status,
        .measurement = measurement,
        .releaseMeasurement = [](void*, int, ACCELRESULT*) { return kit.call("releaseMeasurement", {}, succeed); },
        .setupLabel = setupLabel,
        .drawLabel = drawLabel,
        .closeConnection = [](void*) { return kit.call("closeConnection", {}, succeed); },
        .initialise = initialise,
        .terminate = [](int) { return kit.call("terminate", {}, succeed); },
    };
    return 0;
}
