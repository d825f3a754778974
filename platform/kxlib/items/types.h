/*
 * Gives each kind of record a number and maps that number, at compile time, to the C++ type an
 * item of the kind holds. Code that has a type number as a template argument asks ItemOf for the
 * type, which looks it up in the matching ITEMTYPE specialisation; KXKEYTO in the set-up records
 * takes the same numbers, so a key names the kind of item it leads to. The records are only
 * declared here, so this header costs its users little, but whoever creates an item or reads its
 * fields must include the header that defines the record. A new kind needs a number, a declaration
 * and an ITEMTYPE line.
 */
#pragma once
// The numbers of all records that are stored or sent. For stored records the number is also the storage class.
// Only names here: a header that hands items on need not know any record.

#include <vector>

// A number, once used, must stay with its record: stored items are filed under it, and whoever
// receives a sent record goes by it. Renumbering would leave stored data under the old class. The
// values are written out and have gaps (10, 32 and 34 have no name), so inserting a line shifts
// nothing. A table indexed by type number needs 103 slots for the highest value, 102, and must
// cope with empty ones.
enum PACKETDATATYPES : unsigned {
    TYPE_PAGEFILETYPE = 1,
    TYPE_CMYKCOLOUR = 2,
    TYPE_POLLEDJOB = 3,
    TYPE_RIPJOBPAGE = 4,
    TYPE_PAGEFILE = 5,
    TYPE_DBREQUEST = 6,
    TYPE_DIRENTRY = 7,
    TYPE_DBASEFILEINFO = 8,
    TYPE_PATHENTRY = 9,
    TYPE_PAGESETUP = 11,
    TYPE_OUTPUTDRIVERINFO = 12,
    TYPE_PLUGINENTRY = 13,
    TYPE_PLUGINREQUEST = 14,
    TYPE_PRINTER = 15,
    TYPE_DESTINATION = 16,
    TYPE_KXCOMBOCOLOUR = 17,
    TYPE_INPUTFILTERINFO = 18,
    TYPE_INPUTFILTER = 19,
    TYPE_PRODUCTINFO = 20,
    TYPE_KXJOB = 21,
    TYPE_DESTINATIONINFO = 22,
    TYPE_ICCPROFILEINFO = 23,
    TYPE_POLLCACHEENTRY = 24,
    TYPE_USERGUIGADGET = 25,
    TYPE_USERGUI = 26,
    TYPE_SPECTROPHOTOMETERINFO = 27,
    TYPE_JOBREQUEST = 28,
    TYPE_SYSTEMSETTINGS = 29,
    // A class of its own although its items have the same C++ type as those of TYPE_KXCOMBOCOLOUR;
    // only the number keeps the two kinds apart.
    TYPE_REPLACECOLOURS = 30,
    TYPE_THUMBNAIL = 31,
    TYPE_SEPARATIONTABLE = 33,
    TYPE_COLOURADJUSTMENT = 35,
    TYPE_DISKSPACEINFO = 36,
    TYPE_OEMINFO = 40,
    TYPE_PAGESETUPREF = 41,
    TYPE_PAGESETUPPOOL = 42,
    // Named by its number alone, like 64, 73 and 92; all four map to OPAQUEITEM below. The names
    // keep these numbers from being given to a new record.
    TYPE_STORED46 = 46,
    TYPE_ICCPROFILEDATA = 48,
    TYPE_ICCTWEAKSET = 50,
    TYPE_INTVALUE = 51,
    TYPE_PAPERPROFILEBAND = 53,
    TYPE_PAPERPROFILE = 54,
    TYPE_CLIENTMESSAGE = 56,
    TYPE_LOGMESSAGE = 58,
    TYPE_KXDOTGAINCURVE = 61,
    TYPE_EFFECTREQUEST = 62,
    TYPE_RENDEREFFECTINFO = 63,
    TYPE_STORED64 = 64,
    TYPE_DRAXELFRAME = 65,
    TYPE_HALFTONEENTRY = 68,
    TYPE_REMOTEFSINFO = 69,
    TYPE_STORED73 = 73,
    TYPE_CALCHECKCHART = 75,
    TYPE_MEDIASETUP = 76,
    TYPE_DATERANGE = 77,
    TYPE_OWNERSHIP = 78,
    TYPE_ACCESSTYPE = 79,
    TYPE_USERACCOUNT = 80,
    TYPE_USERGROUP = 81,
    TYPE_CHANGERECORD = 82,
    TYPE_BOOKFILTERINFO = 84,
    TYPE_BOOKFILTER = 85,
    TYPE_BOOK = 86,
    TYPE_CALCHECKRESULTS = 88,
    TYPE_NOTIFYEVENT = 89,
    TYPE_HOSTTOUSER = 90,
    TYPE_JOBIDLIST = 91,
    TYPE_STORED92 = 92,
    TYPE_DISPLAYPLUGININFO = 93,
    TYPE_JOBTICKET = 94,
    TYPE_PRINTERINKINFO = 95,
    TYPE_PRINTERSTATUS = 96,
    TYPE_JOBCALCHECKROW = 99,
    TYPE_MEDIACALCHECKROW = 100,
    TYPE_SPECTROMEASUREMENT = 101,
    TYPE_CONNECTEDCLIENT = 102,
};

// A bit mask, so further flags must take free bits: 0x2, 0x4 and so on. In the ITEMTYPE lines
// below, a list shows as std::vector around the record.
enum : unsigned { CLASS_LIST = 0x1 };  // storageclassFlags: an item of the class is a list of records

// Declarations are enough for the mapping, since naming a type or a std::vector of it doesn't need
// its definition. Each record named in an ITEMTYPE line must be declared before that line, or the
// header doesn't compile.
struct ACCESSTYPE;
struct BOOK;
struct BOOKFILTER;
struct BOOKFILTERINFO;
struct CALCHECKCHART;
struct CALCHECKRESULTS;
struct CHANGERECORD;
struct CLIENTMESSAGE;
struct CMYKCOLOUR;
struct CONNECTEDCLIENT;
struct DATERANGE;
struct DBASEFILEINFO;
struct DBREQUEST;
struct DESTINATION;
struct DESTINATIONINFO;
struct DIRENTRY;
struct DISKSPACEINFO;
struct DISPLAYPLUGININFO;
struct DRAXELFRAME;
struct EFFECTREQUEST;
struct HALFTONEENTRY;
struct HOSTTOUSER;
struct ICCPROFILEDATA;
struct ICCPROFILEINFO;
struct ICCTWEAKSET;
struct INPUTFILTER;
struct INPUTFILTERINFO;
struct INTVALUE;
struct JOBCALCHECKROW;
struct JOBIDLIST;
struct JOBREQUEST;
struct JOBTICKET;
struct KXCOMBOCOLOUR;
struct KXDOTGAINCURVE;
struct KXJOB;
struct LOGMESSAGE;
struct MEDIACALCHECKROW;
struct MEDIASETUP;
struct NOTIFYEVENT;
struct OEMINFO;
// The one declared type without a TYPE_ number of its own name. Several numbers share it, so code
// that holds such an item can't tell from the C++ type which kind it is and has to keep the number
// with it.
struct OPAQUEITEM;
struct OUTPUTDRIVERINFO;
struct OWNERSHIP;
struct PAGEFILE;
struct PAGEFILETYPE;
struct PAGESETUP;
struct PAGESETUPPOOL;
struct PAGESETUPREF;
struct PAPERPROFILE;
struct PAPERPROFILEBAND;
struct PATHENTRY;
struct PLUGINENTRY;
struct PLUGINREQUEST;
struct POLLCACHEENTRY;
struct POLLEDJOB;
struct PRINTER;
struct PRINTERINKINFO;
struct PRINTERSTATUS;
struct PRODUCTINFO;
struct REMOTEFSINFO;
struct RENDEREFFECTINFO;
struct RIPJOBPAGE;
struct SEPARATIONTABLE;
struct SPECTROMEASUREMENT;
struct SPECTROPHOTOMETERINFO;
struct SYSTEMSETTINGS;
struct THUMBNAIL;
struct USERACCOUNT;
struct USERGROUP;
struct USERGUI;
struct USERGUIGADGET;

// Ties a type number to what an item of that type holds: a record, or a list of them.
template <unsigned Type> struct ITEMTYPE;
// clang-format off
template <> struct ITEMTYPE<TYPE_PAGEFILETYPE>          { using type = PAGEFILETYPE; };
// The general template has no body, so a number without a line here stops the build where ItemOf
// is used instead of yielding some default type. One colour is an item here; the lists of them in
// page and media set-ups are fields of those records.
template <> struct ITEMTYPE<TYPE_CMYKCOLOUR>            { using type = CMYKCOLOUR; };
// The first of the list kinds: ItemOf<TYPE_POLLEDJOB> is the whole vector, not one POLLEDJOB. Code
// for a single element has to take the vector's value_type.
template <> struct ITEMTYPE<TYPE_POLLEDJOB>             { using type = std::vector<POLLEDJOB>; };
template <> struct ITEMTYPE<TYPE_RIPJOBPAGE>            { using type = RIPJOBPAGE; };
template <> struct ITEMTYPE<TYPE_PAGEFILE>              { using type = PAGEFILE; };
template <> struct ITEMTYPE<TYPE_DBREQUEST>             { using type = DBREQUEST; };
template <> struct ITEMTYPE<TYPE_DIRENTRY>              { using type = DIRENTRY; };
template <> struct ITEMTYPE<TYPE_DBASEFILEINFO>         { using type = DBASEFILEINFO; };
template <> struct ITEMTYPE<TYPE_PATHENTRY>             { using type = PATHENTRY; };
template <> struct ITEMTYPE<TYPE_PAGESETUP>             { using type = PAGESETUP; };
template <> struct ITEMTYPE<TYPE_OUTPUTDRIVERINFO>      { using type = OUTPUTDRIVERINFO; };
template <> struct ITEMTYPE<TYPE_PLUGINENTRY>           { using type = PLUGINENTRY; };
template <> struct ITEMTYPE<TYPE_PLUGINREQUEST>         { using type = PLUGINREQUEST; };
template <> struct ITEMTYPE<TYPE_PRINTER>               { using type = PRINTER; };
template <> struct ITEMTYPE<TYPE_DESTINATION>           { using type = DESTINATION; };
template <> struct ITEMTYPE<TYPE_KXCOMBOCOLOUR>         { using type = std::vector<KXCOMBOCOLOUR>; };
template <> struct ITEMTYPE<TYPE_INPUTFILTERINFO>       { using type = INPUTFILTERINFO; };
template <> struct ITEMTYPE<TYPE_INPUTFILTER>           { using type = INPUTFILTER; };
// A list even for one node: a lone PRODUCTINFO has to go into a vector of one element to be an
// item of this type.
template <> struct ITEMTYPE<TYPE_PRODUCTINFO>           { using type = std::vector<PRODUCTINFO>; };
template <> struct ITEMTYPE<TYPE_KXJOB>                 { using type = KXJOB; };
template <> struct ITEMTYPE<TYPE_DESTINATIONINFO>       { using type = DESTINATIONINFO; };
template <> struct ITEMTYPE<TYPE_ICCPROFILEINFO>        { using type = ICCPROFILEINFO; };
template <> struct ITEMTYPE<TYPE_POLLCACHEENTRY>        { using type = std::vector<POLLCACHEENTRY>; };
template <> struct ITEMTYPE<TYPE_USERGUIGADGET>         { using type = USERGUIGADGET; };
template <> struct ITEMTYPE<TYPE_USERGUI>               { using type = USERGUI; };
template <> struct ITEMTYPE<TYPE_SPECTROPHOTOMETERINFO> { using type = SPECTROPHOTOMETERINFO; };
template <> struct ITEMTYPE<TYPE_JOBREQUEST>            { using type = JOBREQUEST; };
template <> struct ITEMTYPE<TYPE_SYSTEMSETTINGS>        { using type = SYSTEMSETTINGS; };
// The same type as for TYPE_KXCOMBOCOLOUR, so the mapping can't be turned round: a
// std::vector<KXCOMBOCOLOUR> alone doesn't say whether its number is 17 or 30. An overload or a
// specialisation on the C++ type would treat both alike.
template <> struct ITEMTYPE<TYPE_REPLACECOLOURS>        { using type = std::vector<KXCOMBOCOLOUR>; };
template <> struct ITEMTYPE<TYPE_THUMBNAIL>             { using type = THUMBNAIL; };
template <> struct ITEMTYPE<TYPE_SEPARATIONTABLE>       { using type = SEPARATIONTABLE; };
// Page set-ups and job tickets hold keys to this kind, yet its type is the shared OPAQUEITEM and
// not a record of its own.
template <> struct ITEMTYPE<TYPE_COLOURADJUSTMENT>      { using type = OPAQUEITEM; };
template <> struct ITEMTYPE<TYPE_DISKSPACEINFO>         { using type = DISKSPACEINFO; };
template <> struct ITEMTYPE<TYPE_OEMINFO>               { using type = OEMINFO; };
template <> struct ITEMTYPE<TYPE_PAGESETUPREF>          { using type = PAGESETUPREF; };
// One record, not a list: the pool keeps its list inside, in members, beside the inputs and the
// drop folder that belong to the pool as a whole.
template <> struct ITEMTYPE<TYPE_PAGESETUPPOOL>         { using type = PAGESETUPPOOL; };
template <> struct ITEMTYPE<TYPE_STORED46>              { using type = OPAQUEITEM; };
template <> struct ITEMTYPE<TYPE_ICCPROFILEDATA>        { using type = ICCPROFILEDATA; };
template <> struct ITEMTYPE<TYPE_ICCTWEAKSET>           { using type = ICCTWEAKSET; };
template <> struct ITEMTYPE<TYPE_INTVALUE>              { using type = INTVALUE; };
template <> struct ITEMTYPE<TYPE_PAPERPROFILEBAND>      { using type = PAPERPROFILEBAND; };
template <> struct ITEMTYPE<TYPE_PAPERPROFILE>          { using type = PAPERPROFILE; };
template <> struct ITEMTYPE<TYPE_CLIENTMESSAGE>         { using type = CLIENTMESSAGE; };
template <> struct ITEMTYPE<TYPE_LOGMESSAGE>            { using type = LOGMESSAGE; };
template <> struct ITEMTYPE<TYPE_KXDOTGAINCURVE>        { using type = KXDOTGAINCURVE; };
template <> struct ITEMTYPE<TYPE_EFFECTREQUEST>         { using type = EFFECTREQUEST; };
template <> struct ITEMTYPE<TYPE_RENDEREFFECTINFO>      { using type = RENDEREFFECTINFO; };
template <> struct ITEMTYPE<TYPE_STORED64>              { using type = OPAQUEITEM; };
// A job ticket's draxel_template_key therefore leads to a whole list of frames, not to a single
// one.
template <> struct ITEMTYPE<TYPE_DRAXELFRAME>           { using type = std::vector<DRAXELFRAME>; };
// A single entry, although PAGESETUP and MEDIASETUP hold vectors of it. Those vectors are fields
// of the set-up and not items of this type.
template <> struct ITEMTYPE<TYPE_HALFTONEENTRY>         { using type = HALFTONEENTRY; };
template <> struct ITEMTYPE<TYPE_REMOTEFSINFO>          { using type = REMOTEFSINFO; };
template <> struct ITEMTYPE<TYPE_STORED73>              { using type = OPAQUEITEM; };
template <> struct ITEMTYPE<TYPE_CALCHECKCHART>         { using type = CALCHECKCHART; };
template <> struct ITEMTYPE<TYPE_MEDIASETUP>            { using type = MEDIASETUP; };
template <> struct ITEMTYPE<TYPE_DATERANGE>             { using type = DATERANGE; };
template <> struct ITEMTYPE<TYPE_OWNERSHIP>             { using type = OWNERSHIP; };
template <> struct ITEMTYPE<TYPE_ACCESSTYPE>            { using type = ACCESSTYPE; };
template <> struct ITEMTYPE<TYPE_USERACCOUNT>           { using type = std::vector<USERACCOUNT>; };
template <> struct ITEMTYPE<TYPE_USERGROUP>             { using type = std::vector<USERGROUP>; };
template <> struct ITEMTYPE<TYPE_CHANGERECORD>          { using type = CHANGERECORD; };
template <> struct ITEMTYPE<TYPE_BOOKFILTERINFO>        { using type = BOOKFILTERINFO; };
template <> struct ITEMTYPE<TYPE_BOOKFILTER>            { using type = BOOKFILTER; };
template <> struct ITEMTYPE<TYPE_BOOK>                  { using type = std::vector<BOOK>; };
template <> struct ITEMTYPE<TYPE_CALCHECKRESULTS>       { using type = CALCHECKRESULTS; };
template <> struct ITEMTYPE<TYPE_NOTIFYEVENT>           { using type = NOTIFYEVENT; };
template <> struct ITEMTYPE<TYPE_HOSTTOUSER>            { using type = std::vector<HOSTTOUSER>; };
template <> struct ITEMTYPE<TYPE_JOBIDLIST>             { using type = JOBIDLIST; };
template <> struct ITEMTYPE<TYPE_STORED92>              { using type = OPAQUEITEM; };
template <> struct ITEMTYPE<TYPE_DISPLAYPLUGININFO>     { using type = DISPLAYPLUGININFO; };
template <> struct ITEMTYPE<TYPE_JOBTICKET>             { using type = JOBTICKET; };
template <> struct ITEMTYPE<TYPE_PRINTERINKINFO>        { using type = PRINTERINKINFO; };
template <> struct ITEMTYPE<TYPE_PRINTERSTATUS>         { using type = PRINTERSTATUS; };
template <> struct ITEMTYPE<TYPE_JOBCALCHECKROW>        { using type = JOBCALCHECKROW; };
template <> struct ITEMTYPE<TYPE_MEDIACALCHECKROW>      { using type = MEDIACALCHECKROW; };
template <> struct ITEMTYPE<TYPE_SPECTROMEASUREMENT>    { using type = SPECTROMEASUREMENT; };
// Changing a line between record and list changes the type that all users of ItemOf get for that
// number, and the form in which items already stored under it were written stays as it was.
template <> struct ITEMTYPE<TYPE_CONNECTEDCLIENT>       { using type = CONNECTEDCLIENT; };
// clang-format on
template <unsigned Type> using ItemOf = typename ITEMTYPE<Type>::type;
