/*
 * Builds the XML commands that open a print file, announce its raster data and close its job. Each
 * command starts in jobCommand, which gives it the job's number, then gets its own parameters and
 * becomes text in ivecCommandDocument. The values come from the TICKET, while the driver's `model`
 * decides which elements a printer gets at all. A print file needs startDocuments first, then
 * sendDataDocument before each piece of the raster stream, and endJobDocument last.
 */
#include "plugins/drivers/canon/ivec/common/documents.h"

#include "libs/libkx_canon/ivec/command.h"

#include "kxlib/output/page_data.h"

#include <QString>

namespace ivec {
namespace {

using canon::IVECCOMMAND;

// A decoded setting is the index here, so the names must stay in the order of the enumeration, and
// a new value needs a name: 2 gives inputbin_p1.
constexpr const char* input_bins[] = {"auto", "roll_auto", "inputbin_p1", "inputbin_p2", "inputbin_p3"};  // INPUTBIN
constexpr const char* output_bins[] = {"auto", "outputbin_p1", "outputbin_p2"};
constexpr const char* cutting_types[] = {"none", "cut", "cutline"};  // CUTMETHOD

const char* onOrOff(bool on) { return on ? "ON" : "OFF"; }

// The printer counts the length of a name in UTF-16 code units. No character is cut in two.
std::string shortened(const std::string& text, int most_units)
{
    // QString counts in UTF-16 code units, as the printer does. If 254 letters and an emoji are
    // cut to 255 units, the first half of the emoji is left at the end; it is dropped too, which
    // leaves 254.
    const QString start = QString::fromStdString(text).left(most_units);
    const bool ends_in_half = !start.isEmpty() && start.back().isHighSurrogate();
    return (ends_in_half ? start.chopped(1) : start).toStdString();
}

// A print file is one job, so all of them can have the same number.
IVECCOMMAND jobCommand(const char* operation)
{
    IVECCOMMAND command{operation};
    command.parameters.add("ivec:jobID", "00000002");
    return command;
}

std::string startJob(const std::string& job_name)
{
    IVECCOMMAND command = jobCommand("StartJob");
    // Of the commands here only this one has an element with the vcn prefix, and only this one
    // sets the flag.
    command.vendor_namespace = true;
    XMLELEMENT& set = command.parameters;
    set.add("ivec:bidi", "0");
    // The job name is free text and may hold markup, so it goes into a CDATA section.
    set.addCDATA("ivec:jobname", shortened(job_name, 255));
    set.addCDATA("ivec:username", "Kelvaro Orvane");
    set.addCDATA("ivec:computername", "Mac OS X");
    set.addCDATA("ivec:job_description", "Kelvaro Orvane version 9.1");
    set.add("vcn:jkey1", KXMakerValues().canon_application_key);
    return ivecCommandDocument(std::move(command));
}

std::string setJobConfiguration()
{
    IVECCOMMAND command = jobCommand("SetJobConfiguration");
    command.parameters.add("ivec:mismatch_mode", "auto");
    return ivecCommandDocument(std::move(command));
}

// The paper type is the same for all papers. Which one is meant is told by the media ID in the
// element after it.
void addMedia(XMLELEMENT& set, const TICKET& ticket)
{
    set.add("ivec:inputbin", input_bins[ticket.settings[INPUT_BIN]]);
    // A printer without this option gets no element for it, and its setting isn't looked up.
    if (model.offers(OUTPUT_TRAY)) set.add("ivec:outputbin", output_bins[ticket.settings[OUTPUT_TRAY]]);
    set.add("ivec:papertype", "custom-media-type-canon-custom");
    set.add("ivec:custom_papertype", ticket.quality.media_id);
    set.add("ivec:printquality", ticket.quality.name);
    if (!model.series.sheets_only) set.add("ivec:print_purpose", ticket.quality.purpose);
}

// A colour page gets only an intent of "none". A monochrome page also gets the mode and the four
// adjustments that belong to the chosen quality.
void addColourMode(XMLELEMENT& set, const TICKET& ticket)
{
    if (!ticket.settings[MONOCHROME]) {
        set.add("ivec:printcolormode_intent", "none");
        return;
    }
    set.add("ivec:printcolormode", "monochrome");
    set.add("ivec:printcolormode_intent", "mono");
    // This refers to the element inside `set`, and nothing more is added to `set` while it is in
    // use.
    XMLELEMENT& adjustments = set.add("ivec:color_adjustment");
    const auto adjust = [&](const char* name, int value) {
        adjustments.add("ivec:color_adjustment_item", value).set("name", name);
    };
    adjust("brightness", ticket.quality.brightness);
    adjust("contrast", ticket.quality.contrast);
    adjust("tone_x", ticket.quality.tone_x);
    adjust("tone_y", ticket.quality.tone_y);
}

void addPaper(XMLELEMENT& set, const PAPER& paper)
{
    set.add("ivec:papersize", paper.size.printer_name);
    // The measures are sent only for a custom paper, in addition to its name.
    if (paper.custom) {
        set.add("ivec:papersize_custom_width", paper.size.width);
        set.add("ivec:papersize_custom_height", paper.size.height);
    }
    set.add("ivec:printarea_left", paper.margins.side);
    set.add("ivec:printarea_top", paper.margins.top);
    set.add("ivec:printarea_width", paper.area_width);
    set.add("ivec:printarea_height", paper.area_height);
    set.add("ivec:borderlessprint", onOrOff(paper.margins.borderless));
}

// Sheet printers and roll printers get different elements: the gap to the paper and the vacuum for
// the first, drying between scans, cutting and paper saving for the second.
void addPrinting(XMLELEMENT& set, const SETTINGS& settings)
{
    set.add("ivec:printhead_way", settings[BIDIRECTIONAL] ? "auto" : "oneway");
    set.add("ivec:dryingtime_between_pages", "auto");
    if (model.series.sheets_only) {
        set.add("ivec:papergap", "auto");
    } else {
        set.add("ivec:dryingtime_between_scans", "auto");
        // For CUT_AS_ON_PANEL the element is left out, and the name table isn't read.
        if (settings[CUT_METHOD] != CUT_AS_ON_PANEL) set.add("ivec:cutting_type", cutting_types[settings[CUT_METHOD]]);
        set.add("ivec:paper_save", onOrOff(settings[PAPER_SAVE]));
    }
    // There is no "OFF" for this one: without clear coat the element is missing.
    if (settings[CLEAR_COAT]) set.add("ivec:clearcoat", "auto");
    // This goes only to printers that screen the page themselves, which are those whose model has
    // no ink set.
    if (!model.inks) set.add("ivec:print_keep_black", "OFF");
    if (model.series.sheets_only) set.add("ivec:paper_vacuum", "auto");
}

// The ticket holds references, so the settings, quality and paper behind them must live until this
// returns.
std::string setConfiguration(const TICKET& ticket)
{
    IVECCOMMAND command = jobCommand("SetConfiguration");
    addMedia(command.parameters, ticket);
    addColourMode(command.parameters, ticket);
    addPaper(command.parameters, ticket.paper);
    addPrinting(command.parameters, ticket.settings);
    return ivecCommandDocument(std::move(command));
}

}  // namespace

std::string startDocuments(const TICKET& ticket)
{
    return startJob(ticket.job_name) + setJobConfiguration() + setConfiguration(ticket);
}

// The length is that of the raster bytes alone, without this document. With `more` the printer is
// told that another piece follows, so the last piece must be announced without it.
std::string sendDataDocument(std::size_t length, bool more)
{
    IVECCOMMAND command = jobCommand("SendData");
    command.parameters.add("ivec:format", "SGRaster");
    command.parameters.add("ivec:datasize", std::to_string(length));
    command.parameters.add("ivec:continue", onOrOff(more));
    return ivecCommandDocument(std::move(command));
}

std::string endJobDocument()
{
    IVECCOMMAND command = jobCommand("EndJob");
    command.parameters.add("ivec:impression_num", "1");
    return ivecCommandDocument(std::move(command));
}

}  // namespace ivec
