#include "interpreter.h"

#include <cstdio>

// Behind each procedure stands what it finds on the stack and what it leaves there: % before -> after
namespace interpreter {

const char* const announce_pages = R"(
<< /EndPage {  % number reason -> whether it is printed
    exch pop 2 ne dup {
        currentdevice getdeviceprops .dicttomark /HWSize get (%stderr) (w) file
        exch 1 index (@page) writestring
        { 1 index ( ) writestring 20 string cvs 1 index exch writestring } forall
        dup (\n) writestring flushfile
    } if
} >> setpagedevice)";

// Print clients write the number of copies into their PostScript, and Ghostscript would draw each copy as a page of its
// own: it would be printed on the back of the one before, and after a stop the document would go on too far behind.
// A document with an EndPage of its own is still drawn so. What a document says itself, as those of Windows do behind
// each page, may wait in a buffer or end in the middle of a line.
const char* const tell_copies = R"(
<< /EndPage {  % number reason -> whether it is printed
    exch pop 2 ne dup {
        currentpagedevice /NumCopies get dup //null eq { pop #copies } if
        dup 0 gt {
            flush (%stderr) (w) file dup (\n@copies ) writestring
            dup 3 -1 roll 20 string cvs writestring dup (\n) writestring flushfile
            currentdevice //null //false mark /.IgnoreNumCopies //true .putdeviceparamsonly pop pop
        } { pop pop //false erasepage } ifelse  % Ghostscript would count it when it begins at a later page
    } if
} bind >> setpagedevice)";

// Each of Ghostscript's devices counts by itself which pages it leaves out before the first one. A restore that takes
// back a change of the page's size brings back an earlier device with its lower count: pages would be missing. So they
// are also counted in global memory, which restore leaves alone, and when none is left the device is told to draw.
// Until then it hasn't erased its pages either, which is made up for here, but only once, since further pages may share
// the sheet. Where a document has an EndPage or BeginPage of its own, only the devices count.
std::string countPagesBefore(unsigned first)
{
    return "true setglobal /PagesBefore [ " + std::to_string(first - 1) +
           " ] def false setglobal\n"
           "/TellCopies currentpagedevice /EndPage get def\n"
           "<< /EndPage { //TellCopies exec dup { //PagesBefore 0 2 copy get 1 sub put } if } bind\n"
           "   /BeginPage { pop //PagesBefore 0 get 0 le {\n"
           "       currentdevice getdeviceprops .dicttomark /FirstPage get 1 gt {\n"
           "           currentdevice //null //false mark /FirstPage 1 .putdeviceparamsonly pop pop erasepage\n"
           "       } if\n"
           "   } if } bind >> setpagedevice";
}

// Else a document's grestoreall would also take back what was prepared, and Ghostscript would repeat the pages again.
// And its outermost restore would reach into global memory.
const char* const keep_prepared = "save pop";

// Ghostscript then sets the device up once more and forgets where the picture's corner is.
const char* const keep_eps_corner = R"(
<< /Install {  % ->
    currentpagedevice /SeparationColorNames get length 0 gt {
        [ systemdict /EPSBoundingBoxString get cvx exec ] dup length 4 eq
        { aload pop pop pop neg exch neg exch translate } { pop } ifelse
    } if
} bind >> setpagedevice)";

// Where a page ends in the middle of a pixel, Ghostscript leaves its first line empty, and the last column of a picture
// as wide as the page. So the page may begin above its first line, and such a page is drawn larger by a hundredth of a
// pixel. Others aren't: their lines would get thicker.
const char* const cover_edges = R"(
/Enlarge {  % pixels -> scale
    dup dup floor sub 0.5 sub abs 0.004 lt { 0.01 exch div 1 add } { pop 1 } ifelse
} bind def
/CoverEdges {  % ->
    currentpagedevice /PageSize get aload pop dtransform
    abs //Enlarge exec exch abs //Enlarge exec exch scale
} bind def
<< /.HWMargins [ 0 0 0 -1 ]
   /Install [ currentpagedevice /Install get /exec load /CoverEdges load /exec load ] cvx >> setpagedevice)";

// So text stays sharp. In pictures and areas the other inks make black deeper. As an argument, this would hold for the
// first page only.
const char* const keep_black_text = "<< /TextKPreserve 1 >> setpagedevice";
const char* const keep_black_drawings = "<< /VectorKPreserve 1 >> setpagedevice";

// Their colours are asked for with intents of their own (preload/black_and_white.h), and converted as others.
const char* const tell_pictures = "<< /ImageKPreserve 2 >> setpagedevice";

// ---- spot colours --------------------------------------------------------------------------------------------------

std::vector<std::string> nameSpotColours(const std::vector<std::string>& spots)
{
    std::vector<std::string> arguments{"["};
    for (const std::string& spot : spots) {
        std::string name;
        for (const char c : spot) {
            char code[8];
            std::snprintf(code, sizeof code, "\\%03o", static_cast<unsigned char>(c));
            name += code;
        }
        arguments.push_back('(' + name + ") cvn");
    }
    // Colours with other names are drawn as the document converts them.
    arguments.push_back("] /SpotColours exch def\n"
                        "/PlatesInOrder [ /Cyan /Magenta /Yellow /Black SpotColours aload pop ] def");
    return arguments;
}

const char* const announce_plates =
    "<< /SeparationColorNames SpotColours /SeparationOrder PlatesInOrder >> setpagedevice";

// Both readers count the spot colours of a page before they draw it, but don't look everywhere. The device would draw
// no more plates than that, and write whatever its memory holds for the others. Without a count it would find them
// itself, but then something half transparent in an RGB group makes it crash.
std::string drawAllPlates(unsigned count)
{
    return "/newpdf_device_setup [ /dup cvx /NumSpots " + std::to_string(count) +
           " /put cvx /newpdf_device_setup load /exec cvx ] cvx def";
}

// The older reader announces a plate for each spot colour that a page lists: films would be made of those that it never
// uses, and mixtures would get plates. The list stands in userdict when the reader takes it into what it asks of the
// device for the page, and nothing else can be put in its place: so here userdict answers with these when it is asked
// for that list, and takes the count of plates out of the reader's hands (see drawAllPlates).
std::string announceOnly(unsigned count)
{
    return "/UserDictionary userdict def\n"
           "/userdict {  % -> userdict, or with the name of the list: name -> dictionary with that list\n"
           "    UserDictionary count 1 gt { 1 index /SeparationColorNames eq {\n"
           "        pop /PageSpotColors " +
           std::to_string(count) +
           " def << /SeparationColorNames SpotColours >>\n"
           "        SpotColours length 0 gt { /SeparationOrder PlatesInOrder def } if\n"
           "    } if } if\n"
           "} def";
}

// ---- the older reader ----------------------------------------------------------------------------------------------

// A font that stands in for one that isn't embedded may lack characters of the text, and Ghostscript draws nothing in
// their place without a word. Here such a character becomes a crossed box, and is told of once a page. Only fonts that
// come from Ghostscript's own files lie in global memory. The box is an encrypted outline as in all Type 1 fonts.
const char* const box_missing_characters = R"(
/CrossedBox <10bf317079c82f06330da0f68151f41871bf73f3e9f5342bf5b6063acee8d1d58eba1be4521cb9a37954ba16ec1c916b0e6b
bd2b46b6050a4b0f5d26cfa65dee0b7529d8c4daa15ee09b> def
/SeenAsNothing << [ /.notdef /.null /CR /nonmarkingreturn /nbspace /nonbreakingspace /uni00A0 /sfthyphen /softhyphen
    /uni00AD ] { true } forall >> def
/MissingCharacters 10 dict def

/TellOfMissing {  % name ->
    MissingCharacters 1 index known { pop } {
        MissingCharacters exch true put
        (%stderr) (w) file dup (@missing ) writestring
        dup currentfont /FontInfo get /FamilyName get writestring dup (\n) writestring flushfile
    } ifelse
} bind def

/DrawAsBox {  % name -> ; the current font is a copy that has the box under that name
    currentfont true .copyfontdict dup /CharStrings get dup length 1 add dict copy
    dup 4 -1 roll CrossedBox put 1 index /CharStrings 3 -1 roll put
    /WithBoxes exch definefont setfont
} bind def

/LookForMissing {  % string ->
    { currentfont /Encoding get exch get
      SeenAsNothing 1 index known currentfont /CharStrings get 2 index known or
      { pop } { dup TellOfMissing DrawAsBox } ifelse } forall
} bind def

/BoxMissingCharacters {  % string, or array of strings and numbers ->
    currentfont /FontType get 1 eq { currentfont /Private get gcheck {
        dup type /stringtype eq { LookForMissing } {
            { dup type /stringtype eq { LookForMissing } { pop } ifelse } forall
        } ifelse
    } if } if
} bind def)";

// The older reader converts a colour for whatever it has drawn last, so the black of a text behind an area would get
// four inks. It asks for the switch PDFDEBUG before each operator, and before each operand too, but those aren't
// executable. Here an empty text is measured before each text, and then the black generation is set, which makes
// Ghostscript convert the colour anew.
//
// On pages that blend light all black letters become a black of grey, which tells them from what hides them
// (light_to_inks.h).
//
// Where the black of drawings is kept, too, the first area and those behind pictures must also be told. Of pictures, Q
// brings nothing back. A stencil takes the colour of the empty area before it.
std::string tellTextFromAreas(bool blends_light, bool black_drawings)
{
    return std::string("/BlendsLight ") + (blends_light ? "true" : "false") + " def\n/KeepsBlack " +
           (black_drawings ? "true" : "false") + R"( def
/WritingOperators << /Tj 0 /TJ 0 /' 0 /" 0 >> def
/SpacesOfLight << /DeviceRGB 0 /ICCBased 0 /CalRGB 0 >> def

/IsBlack {  % -> whether the current colour is the black of RGB
    SpacesOfLight currentcolorspace 0 get known
    { [ currentcolor ] dup length 3 eq exch { 0 eq and } forall } { false } ifelse
} bind def

% The new operator ends with the document's colour space: what follows may give new values in it.
/WriteInGrey {  % operators name -> operators with another one under that name, name
    dup 3 -1 roll 1 index get  % name name procedure
    IsBlack { [ exch /exec load currentcolorspace /setcolorspace load ] cvx 0 setgray } if
    << 3 1 roll >> exch
} bind def

/PDFDEBUG {  % operands count operators name -> the same, and false
    dup xcheck {
        dup /ID eq { ListPacking } if
        dup /gs eq { 3 index mark exch { NoteState } stopped pop cleartomark } if
        BlendsLight { NoteWhatBlends } if
        dup /BT eq {
            true /TextIsLast gput
            mark { () stringwidth currentblackgeneration setblackgeneration } stopped pop cleartomark
        } if
        TextIsLast PictureIsLast or {
            Areas 1 index known { userdict /PictureIsLast false put PrepareArea } if
        } if
        KeepsBlack { dup /Do eq 1 index /ID eq or {
            userdict /PictureIsLast true put
            mark { currentblackgeneration setblackgeneration newpath fill } stopped cleartomark
        } if } if
        dup /Tj eq 1 index /TJ eq or { 3 index mark exch { BoxMissingCharacters } stopped pop cleartomark } if
        BlendsLight { WritingOperators 1 index known { 2 copy known { WriteInGrey } if } if } if
    } if
    false
} bind def)";
}

// In the same way, an area or line that follows a text in its colour would get black ink alone, and so would a stencil.
// An empty area before it prevents that. Q brings back the text's ink with the graphics state, so whether a text came
// last is a part of that, too. Many shapes have a state of their own: the empty area before q is one for all of them.
//
// Where an area or a letter and the line around it are drawn at once, and one of them overprints, the other loses inks.
// So here they are drawn one after the other. Letters of lines alone would overprint as their areas do, and are drawn
// as lines of a drawing. The reader calls its procedures for all of these by name (`tB` and `tS` for letters), so
// `gput` can put others in their place, which hold as long as the graphics state.
const char* const prepare_areas = R"(
/TextIsLast false def
/PictureIsLast KeepsBlack def
/Areas << [ /q /f /F /f* /B /B* /b /b* /S /s /Do /ID ] { true } forall >> def

/PrepareArea {  % ->
    false /TextIsLast gput
    mark { gsave { newpath fill } stopped grestore currentblackgeneration setblackgeneration } stopped cleartomark
} bind def

/OnlyLines false def
/FillThenStroke {  % name of what draws the area, name of what draws both at once ->
    .currentfilloverprint .currentstrokeoverprint or
    { pop gsave cvx exec grestore S }
    { exch pop OFFlevels length 0 eq { setsmaskstate fsexec } { pop newpath } ifelse } ifelse
} bind def

/DrawLinesApart {  % ->
    { OnlyLines { S } { /f /.fillstroke FillThenStroke } ifelse } /B gput
    { /f* /.eofillstroke FillThenStroke } /B* gput
    { true /OnlyLines gput tB false /OnlyLines gput } /tS gput
} bind def)";

// On pages that blend light, colours that blend are converted apart (light_to_inks.h). The preloaded library does so
// with black point compensation, whatever Ghostscript asks for. So asking without it is free to say that they blend.
// What the reader's `gput` defines is a part of the graphics state. On other pages only pictures ask `Blends`.
//
// Pages that blend light have no inks, and text that both overprints and blends would be missing. So nothing overprints
// there.
const char* const tell_what_blends = R"(
/ModeBlends false def
/MaskBlends false def
/GroupBlends false def
/Drawing << [ /f /F /f* /B /B* /b /b* /S /s /sh /Tj /TJ /' /" /Do /ID ] { true } forall >> def

/Blends {  % -> whether what is drawn now does, or a group around it
    .currentfillconstantalpha 1 lt ModeBlends or MaskBlends or GroupBlends or
} bind def

/TellWhether {  % whether it blends ->
    { 0 } { 1 } ifelse
    dup .currentblackptcomp eq { pop } { .setblackptcomp currentblackgeneration setblackgeneration } ifelse
} bind def

/NoteState {  % name of a graphics state ->
    Page /ExtGState rget {
        dup /BM knownoget {
            dup type /arraytype eq { 0 get } if
            dup /Normal ne exch /Compatible ne and /ModeBlends gput
        } if
        dup /SMask knownoget { type /dicttype eq /MaskBlends gput } if
        dup /OP known exch /op known or { DrawLinesApart } if
    } if
} bind def

% The new operator ends with what holds outside the group.
/DrawGroup {  % operators name -> operators with another one under that name, name
    dup 3 -1 roll 1 index get  % name name procedure
    [ exch /exec load userdict /GroupBlends GroupBlends /put load ] cvx
    userdict /GroupBlends Blends put
    << 3 1 roll >> exch
} bind def

/NoteWhatBlends {  % operand count operators name -> the same, but for the operator that draws a group
    Drawing 1 index known {
        mark { Blends TellWhether } stopped pop cleartomark
        false .setfilloverprint false .setstrokeoverprint
    } if
    dup /Do eq { 2 copy known { DrawGroup } if } if
} bind def)";

// Large pictures are converted later, when what the state says is forgotten. So grey ones that blend get a colour space
// of their own. Those of one bit that blend beside spot colours are filled with black unless Ghostscript scales them.
const char* const tell_pictures_that_blend = R"(
/GreyOfScreen [ /CalGray << /WhitePoint [ 0.9505 1 1.089 ] /Gamma 2.2 >> ] def

/NotePicture {  % picture -> ; its colour space is the current one
    dup /ColorSpace known currentcolorspace 0 get /DeviceGray eq and {
        /SMask known Blends or { GreyOfScreen setcolorspace } if
    } { pop } ifelse
} bind def

/BecomesBlack {  % picture -> whether it would without being scaled
    dup /ColorSpace known exch Pixels /BitsPerComponent get 1 eq and Blends and userdict /SpotColours known and
} bind def)";

// The older reader asks for the switch PDFSTOPONERROR before it draws a picture. So two things can be added that it
// lacks. A picture that is finer than the print is scaled down, since lines would be lost if some of its pixels were
// left out. And a look at the data follows the drawing, which says nothing when they end before the last row. What lies
// outside the page isn't read, so only data without a further byte are too short.
//
// Of a picture that stands in the drawing itself, the methods that have packed it and their parameters must both be in
// lists, or neither (see inspection/packing.h for the others).
const char* const around_each_picture = R"(
/Packing << [ /F /Filter /DP /DecodeParms ] { true } forall >> def
/ListPacking {  % mark key value .. count operators name -> the same, with lists
    3 array astore counttomark 1 roll  % mark array key value ..
    counttomark 1 sub 2 idiv {         % the last pair comes first
        Packing 2 index known { dup type dup /arraytype eq exch /nulltype eq or not { 1 array astore } if } if
        counttomark 1 sub 2 roll
    } repeat
    counttomark -1 roll aload pop
} bind def

/Pixels {  % picture -> the dictionary that describes its pixels: its own, or that beside its mask
    dup /DataDict .knownget { exch pop } if
} bind def

/Length {  % x y -> length
    dup mul exch dup mul add sqrt
} bind def

/Scale {  % picture ->
    dup BecomesBlack exch Pixels
    dup /Width get 1 0 dtransform Length gt 1 index /Height get 0 1 dtransform Length gt or 3 -1 roll or
    { /Interpolate true put } { pop } ifelse
} bind def

/DataHaveEnded {  % picture -> whether they have, before its last row
    Pixels dup /Width get 1 index /Decode get length 2 idiv mul 1 index /BitsPerComponent get mul 7 add 8 idiv
    1 index /Height get 1 sub mul exch /DataSource get  % bytes of the rows before the last, data
    dup .fileposition 3 -1 roll le { read not } { false } ifelse
} bind def

/TellOfCutPicture {  % picture ->
    mark exch { DataHaveEnded } stopped { true } if
    { (%stderr) (w) file dup (@damaged its data end too early\n) writestring flushfile } if
    cleartomark
} bind def

/PDFSTOPONERROR {  % picture procedure -> picture, procedure that looks at the data too, false; else only -> false
    count 1 gt { 1 index type /dicttype eq { 1 index /ImageType known {
        1 index Scale
        BlendsLight { 1 index mark exch { NotePicture } stopped pop cleartomark } if
        [ exch /exec load 3 index /TellOfCutPicture load /exec load ] cvx
    } if } if } if
    false
} bind def)";

// ---- the newer reader ----------------------------------------------------------------------------------------------

const char* const take_all_for_blending = "<< /BlackPtComp 0 >> setpagedevice";  // as tell_what_blends

const char* const warn_at_once = R"(
/newpdf_gather_parameters [  % -> dictionary
    /newpdf_gather_parameters load /exec cvx
    /dup cvx /VerboseWarnings true /put cvx
    /dup cvx /VerboseErrors true /put cvx
] cvx def)";

const char* const end_font_name =
    "/CIDFSubstFont where { pop /CIDFSubstFont CIDFSubstFont (\\000) concatstrings def } if";

}  // namespace interpreter
