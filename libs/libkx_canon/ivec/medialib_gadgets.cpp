// The part of a driver's options that comes from the media library.

#include "kxlib/usergui/options.h"
#include "kxlib/usergui/settings.h"
#include "libs/libkx_canon/ivec/command.h"
#include "libs/libkx_canon/ivec/medialib.h"

#include <QByteArray>
#include <algorithm>

namespace canon {

namespace {

constexpr OPTIONROW choice(unsigned id, const char* label, USERGUIDISPLAY display)
{
    return {.id = id, .label = label, .display = display};
}

constexpr OPTIONROW adjustment(unsigned id, const char* label, int limit)
{
    return {.kind = UG_INTEGER, .id = id, .label = label, .display = UGD_MORE, .minimum = -limit, .maximum = limit};
}

constexpr const char* tones[] = {"Black and White", "Cool", "Warm", "Custom"};
// Indexed like tones, but without an entry for Custom, whose index 3 lies past the end;
// updateABWPUSERGUI then keeps the user's own values.
constexpr int tone_x_of_preset[] = {0, -30, 30};
constexpr const char* colour_management_caption[] = {"Use printer colour management"};

constexpr OPTIONROW serial_number = choice(IVEC_GADGET_SERIALNUMBER, "Serial Number", UGD_MORE);
constexpr OPTIONROW paper_type = choice(IVEC_GADGET_PAPERTYPE, "Paper type", UGD_NONE);
constexpr OPTIONROW black_ink = choice(IVEC_GADGET_BLACKINK, "Black ink type", UGD_NONE);
constexpr OPTIONROW print_purpose = choice(IVEC_GADGET_PRINTPURPOSE, "Print Purpose", UGD_MORE);
constexpr OPTIONROW print_quality = choice(IVEC_GADGET_PRINTQUALITY, "Print Quality", UGD_PRINT_MODE);
constexpr OPTIONROW print_mode{.kind = UG_DATA, .id = IVEC_GADGET_PRINTMODE};
constexpr OPTIONROW colour_management{
    .kind = UG_MULTINONEX, .id = IVEC_GADGET_COLOURMANAGEMENT, .choices = colour_management_caption};
constexpr OPTIONROW tone{.id = IVEC_GADGET_TONE, .label = "Tone", .choices = tones, .display = UGD_MORE};
constexpr OPTIONROW tone_x = adjustment(IVEC_GADGET_TONE_X, "Tone X", 100);
constexpr OPTIONROW tone_y = adjustment(IVEC_GADGET_TONE_Y, "Tone Y", 50);
constexpr OPTIONROW tone_brightness = adjustment(IVEC_GADGET_BRIGHTNESS, "Brightness", 50);
constexpr OPTIONROW tone_contrast = adjustment(IVEC_GADGET_CONTRAST, "Contrast", 50);
constexpr OPTIONROW current_icc{.kind = UG_DATA, .id = IVEC_GADGET_CURRENTICC};
constexpr OPTIONROW papers_of_model{.kind = UG_DATA, .id = IVEC_GADGET_MODEL};

void placeChoices(OPTIONEDITOR& editor, const OPTIONROW& row, std::vector<std::string> choices)
{
    refillChoices(editor.place(row), std::move(choices), 0, LOST::USE_FALLBACK);
}

std::string base64(const std::string& bytes) { return QByteArray::fromStdString(bytes).toBase64().toStdString(); }

// A library of this one medium.
std::string printModeRecord(const XMLELEMENT& media)
{
    // The root has the name that findPapertypeInfoList accepts as a list by itself, so open can
    // use the record in place of a file. The namespace is declared here because the medium is
    // taken out of the document around it.
    XMLELEMENT list{"papertype_info_list"};
    list.set("xmlns:ivec", ivecNamespace()).append(media);
    return "<?xml version=\"1.0\" encoding=\"utf-8\"?>\n" + KXXmlWrite(list, 1);
}

XMLELEMENT readPrintModeRecord(const USERGUI& options)
{
    const QByteArray record = QByteArray::fromStdString(optionText(&options, print_mode.id));
    return KXXmlRead(QByteArray::fromBase64(record).toStdString());
}

bool haveOtherModel(const USERGUI& options, const std::string& model)
{
    // Options without a note count as the same model's: a noted "A" against "B" gives true, an
    // empty note gives false.
    const std::string noted = optionText(&options, papers_of_model.id);
    return !noted.empty() && noted != model;
}

}  // namespace

// The order follows from what each step reads: the serial number selects the list, the list gives
// the media, the medium its purposes and qualities, and the quality decides on colour management.
// Choices are read back from the options after their gadgets were placed, since placing may change
// them. If no medium is offered, the serial number gadget has already been refilled, so the
// options may have changed even at -1.
int IVECMedialib::updateUSERGUI(USERGUI& options, int& position, const std::string& printer_address)
{
    if (!document) return -1;
    OPTIONEDITOR editor(options, position);
    const std::string own_number = serialNumberAt(printer_address);
    // A printer that is known at the address leaves its own number as the only choice, and the
    // selection below follows it.
    placeChoices(editor, serial_number, own_number.empty() ? serialNumbers() : std::vector{own_number});
    setSerialNumber(optionText(&options, serial_number.id));
    // This has to follow setSerialNumber, which selects the list anew and would drop a medium
    // added before.
    addHiddenMedium(options);
    if (supportedMedia().empty()) return -1;

    updatePapertypeUSERGUI(options, editor);
    noteWhosePapers(KXUserGuiFindGadget(paper_type.id, &options), own_number.empty() && !printer_address.empty());
    if (!*currentMedia) return 0;  // it was chosen for another model
    const int behind_paper_type = position;
    updatePrintqualityUSERGUI(options, editor);
    editor.place(print_mode).text_value = base64(printModeRecord(*currentMedia));

    // The check box depends on the quality, but stands before it.
    position = behind_paper_type;
    if (printerColourManagementAvailable()) editor.place(colour_management);
    else editor.remove(colour_management.id);

    editor.after(print_mode.id);
    updateABWPUSERGUI(options, editor);
    if (printerColourManagementAvailable())
        editor.place(current_icc).text_value = base64(withoutLineEnds(currentPrintquality->child("output_icc").text));
    else editor.remove(current_icc.id);

    position = static_cast<int>(options.gadgets.size());
    return 0;
}

void IVECMedialib::notePapersOfModel(USERGUI& options, const std::string& model)
{
    int position = static_cast<int>(options.gadgets.size());
    OPTIONEDITOR(options, position).keep(papers_of_model).text_value = model;
}

void IVECMedialib::removePapersOfOtherModel(USERGUI& options, const std::string& model)
{
    if (!haveOtherModel(options, model)) return;
    int position = static_cast<int>(options.gadgets.size());
    OPTIONEDITOR(options, position).placePapers(paper_type, {});
    const bool keeps_choices = KXUserGuiFindGadget(paper_type.id, &options);
    // The range covers the ids 8192 to 8205, so a new gadget of the library needs an id within it.
    // If the paper type gadget is still there, choices such as the quality stay, while the record,
    // the profile name, the noted model and the serial number go.
    std::erase_if(options.gadgets, [&](const USERGUIGADGET& gadget) {
        const bool is_choice = gadget.kind != UG_DATA && gadget.id != serial_number.id;
        return gadget.id >= IVEC_GADGET_PAPERTYPE && gadget.id <= IVEC_GADGET_MODEL && !(keeps_choices && is_choice);
    });
}

// Whoever has chosen a medium keeps it when it is hidden at the panel: his options carry its record.
void IVECMedialib::addHiddenMedium(const USERGUI& options)
{
    // Only ids are compared below, and an equal id in another model's record may mean a different
    // medium.
    if (haveOtherModel(options, paperInfoList->attribute("model"))) return;
    const XMLELEMENT record = readPrintModeRecord(options);
    const XMLELEMENT& chosen = record.child("ivec:papertype_info");
    const auto is_chosen = [&](const XMLELEMENT& medium) { return medium.attribute("id") == chosen.attribute("id"); };
    // The record is added only if the list names its id as hidden and has no full record for it.
    // An id that the list doesn't know at all is left to updatePapertypeUSERGUI.
    if (findMediabyId(chosen.attribute("id")) || std::ranges::none_of(paperInfoList->all(HIDDEN_MEDIUM), is_chosen))
        return;
    // The medium joins a copy, so document stays as it was read. The copy is a member because
    // paperInfoList goes on pointing to it.
    allMedia = *paperInfoList;
    allMedia.append(chosen);
    paperInfoList = &allMedia;
}

void IVECMedialib::updatePapertypeUSERGUI(const USERGUI& options, OPTIONEDITOR& editor)
{
    std::vector<LISTEDPAPER> papers;
    for (const IVECMedia& medium : supportedMedia()) papers.push_back({medium.id, medium.name});
    editor.placePapers(paper_type, papers);
    currentMedia = &findMedia(&options);
    if (isPaperGone(KXUserGuiFindGadget(paper_type.id, &options))) {
        // A member holds the record because currentMedia points into it after the return. If the
        // record has no medium, currentMedia is a missing element, at which updateUSERGUI stops
        // before the quality gadgets.
        keptMedia = readPrintModeRecord(options);
        currentMedia = &keptMedia.child("ivec:papertype_info");
    }

    std::vector<std::string> inks;
    if (printmodeType == IVEC_MEDIALIB_PRINTMODE_HALFTONE)
        for (const std::string& code : blackInks()) inks.push_back(IVECMedia::blackInkName(code));
    if (inks.empty()) editor.remove(black_ink.id);
    else placeChoices(editor, black_ink, inks);
}

void IVECMedialib::updatePrintqualityUSERGUI(const USERGUI& options, OPTIONEDITOR& editor)
{
    placeChoices(editor, print_purpose, supportedPrintpurpose());
    // supportedPrintqualities goes by this purpose, so it has to be set before the qualities are
    // listed.
    printPurpose = optionText(&options, print_purpose.id);

    const std::vector<std::string> names = supportedPrintqualities();
    placeChoices(editor, print_quality, names);
    if (names.empty()) editor.remove(print_quality.id);
    selectPrintquality(&options);
}

void IVECMedialib::updateABWPUSERGUI(const USERGUI& options, OPTIONEDITOR& editor)
{
    if (printmodeType != IVEC_MEDIALIB_PRINTMODE_MONOCHROME) {
        for (const unsigned id : {tone.id, tone_x.id, tone_y.id, tone_brightness.id, tone_contrast.id})
            editor.remove(id);
        return;
    }
    loadABWP(&options);
    const USERGUIGADGET* const old_tone = KXUserGuiFindGadget(tone.id, &options);
    // A gadget with another number of tones is dropped and made anew, since its stored index
    // belongs to a different list.
    if (old_tone && old_tone->choices.size() != std::size(tones)) editor.remove(tone.id);
    const int chosen = editor.place(tone).value;
    // Cool, index 1, gives toneX -30 and toneY 0 whatever was stored. Custom, index 3, keeps what
    // loadABWP has read, say 12 and 4. Both values then go into their gadgets, while brightness
    // and contrast, which no preset touches, are only placed.
    if (chosen >= 0 && chosen < std::ssize(tone_x_of_preset)) {
        toneX = tone_x_of_preset[chosen];
        toneY = 0;
    }
    editor.place(tone_x).value = toneX;
    editor.place(tone_y).value = toneY;
    editor.place(tone_brightness);
    editor.place(tone_contrast);
}

}  // namespace canon
