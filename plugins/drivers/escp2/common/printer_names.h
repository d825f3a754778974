/*
 * Lists the names that each family of printers goes by, as constant tables for the drivers to
 * share. A row holds the name alone; the printer number that sc_f7200.cpp and sc_f9300.cpp put
 * behind it is left out here. The arrays take their length from their rows, so a new name needs no
 * count changed. Names can't be derived from a pattern, since the families have different gaps and
 * suffixes, and each one is therefore written out.
 */
#pragma once
// The names of the SureColor printers, and of one that is built like them. Many have two drivers.

#include "plugins/drivers/common/printers.h"

namespace escp2 {

// The blank at the end belongs to it, so that a name such as that of sc_p600 can follow directly.
inline constexpr const char* surecolor = "Epson SureColor ";  // stands before the names, except for zorblx_42
// Words that don't tell one printer from another: the first two are those of surecolor, the third
// opens the names before their hyphen, and the last two come from zorblx_42.
inline constexpr const char* series_words[] = {"Epson", "SureColor", "SC", "Kelvaro", "Series"};

namespace names_of {

inline constexpr PRINTERNAME sc_f10000[] = {{"SC-F10000"}, {"SC-F10030"}, {"SC-F10040"}, {"SC-F10050"},
                                            {"SC-F10060"}, {"SC-F10070"}, {"SC-F10080"}};
// The same seven names stand in sc_f9300.cpp, each with its printer number. A change to one list
// has to be weighed for the other.
inline constexpr PRINTERNAME sc_f6300[] = {{"SC-F6300"}, {"SC-F6330"}, {"SC-F6340"}, {"SC-F6350"},
                                           {"SC-F6360"}, {"SC-F6370"}, {"SC-F6380"}};
inline constexpr PRINTERNAME sc_f6400[] = {{"SC-F6400"}, {"SC-F6430"}, {"SC-F6440"},
                                           {"SC-F6450"}, {"SC-F6460"}, {"SC-F6470"}};
// The names with an H have an array of their own here, whereas sc_f9400 holds both kinds in one.
inline constexpr PRINTERNAME sc_f6400h[] = {{"SC-F6400H"}, {"SC-F6430H"}, {"SC-F6440H"},
                                            {"SC-F6450H"}, {"SC-F6460H"}, {"SC-F6470H"}};
// These seven, too, are repeated in sc_f9300.cpp, where they carry the number F9300.
inline constexpr PRINTERNAME sc_f9300[] = {{"SC-F9300"}, {"SC-F9330"}, {"SC-F9340"}, {"SC-F9350"},
                                           {"SC-F9360"}, {"SC-F9370"}, {"SC-F9380"}};
inline constexpr PRINTERNAME sc_f9400[] = {{"SC-F9400"},  {"SC-F9430"},  {"SC-F9440"},  {"SC-F9450"},  {"SC-F9460"},
                                           {"SC-F9470"},  {"SC-F9480"},  {"SC-F9400H"}, {"SC-F9430H"}, {"SC-F9440H"},
                                           {"SC-F9450H"}, {"SC-F9460H"}, {"SC-F9470H"}, {"SC-F9480H"}};
inline constexpr PRINTERNAME sc_p20000[] = {{"SC-P20000"}, {"SC-P10000"}};
inline constexpr PRINTERNAME sc_p20500[] = {{"SC-P20500"}, {"SC-P20530"}, {"SC-P20540"},
                                            {"SC-P20560"}, {"SC-P20570"}, {"SC-P20580"}};
inline constexpr PRINTERNAME sc_p5000[] = {{"SC-P5000"}, {"SC-P5050"}, {"SC-P5070"}, {"SC-P5080"}};
inline constexpr PRINTERNAME sc_p5300[] = {{"SC-P5300"}, {"SC-P5330"}, {"SC-P5340"}, {"SC-P5350"},
                                           {"SC-P5360"}, {"SC-P5370"}, {"SC-P5380"}};
// The last name shares no digits with the others, so a search by a common beginning such as SC-P60
// would miss it. The same goes for sc_p800.
inline constexpr PRINTERNAME sc_p600[] = {{"SC-P600"}, {"SC-P607"}, {"SC-P608"}, {"SC-PX5Vii"}};
// Two sizes of printer in one family, six names each. The array is called after the second group,
// so its first row isn't the name that the identifier suggests.
inline constexpr PRINTERNAME sc_p700[] = {{"SC-P900"}, {"SC-P903"}, {"SC-P904"}, {"SC-P906"}, {"SC-P908"}, {"SC-PX1VL"},
                                          {"SC-P700"}, {"SC-P703"}, {"SC-P704"}, {"SC-P706"}, {"SC-P708"}, {"SC-PX1V"}};
inline constexpr PRINTERNAME sc_p800[] = {{"SC-P800"}, {"SC-P807"}, {"SC-P808"}, {"SC-PX3V"}};
// Only the first number occurs without a D; the other has just the forms D and DL. sc_t7700d is
// built likewise, with its plain name at the front.
inline constexpr PRINTERNAME sc_p8500d[] = {{"SC-P6500"}, {"SC-P6500D"}, {"SC-P8500D"}, {"SC-P8500DL"}};
// Goes in fours, from the highest number to the lowest, once for each of the endings 00, 50 and
// 70.
inline constexpr PRINTERNAME sc_p9000[] = {{"SC-P9000"}, {"SC-P8000"}, {"SC-P7000"}, {"SC-P6000"},
                                           {"SC-P9050"}, {"SC-P8050"}, {"SC-P7050"}, {"SC-P6050"},
                                           {"SC-P9070"}, {"SC-P8070"}, {"SC-P7070"}, {"SC-P6070"}};
inline constexpr PRINTERNAME sc_p9500[] = {{"SC-P9500"}, {"SC-P7500"}, {"SC-P9530"}, {"SC-P7530"}, {"SC-P9540"},
                                           {"SC-P7540"}, {"SC-P9550"}, {"SC-P7550"}, {"SC-P9560"}, {"SC-P7560"},
                                           {"SC-P9570"}, {"SC-P7570"}, {"SC-P9580"}, {"SC-P7580"}};
inline constexpr PRINTERNAME sc_r5000[] = {{"SC-R5000"}, {"SC-R5010"}, {"SC-R5030"}, {"SC-R5040"},
                                           {"SC-R5050"}, {"SC-R5070"}, {"SC-R5080"}};
inline constexpr PRINTERNAME sc_s40600[] = {{"SC-S40600"}, {"SC-S40610"}, {"SC-S40650"}, {"SC-S40670"}, {"SC-S40680"}};
// Five names, then the same five with an L. sc_s80600 follows this order as well, while sc_s40600
// has no names with an L.
inline constexpr PRINTERNAME sc_s60600[] = {{"SC-S60600"},  {"SC-S60610"},  {"SC-S60650"},  {"SC-S60670"},
                                            {"SC-S60680"},  {"SC-S60600L"}, {"SC-S60610L"}, {"SC-S60650L"},
                                            {"SC-S60670L"}, {"SC-S60680L"}};
inline constexpr PRINTERNAME sc_s80600[] = {{"SC-S80600"},  {"SC-S80610"},  {"SC-S80650"},  {"SC-S80670"},
                                            {"SC-S80680"},  {"SC-S80600L"}, {"SC-S80610L"}, {"SC-S80650L"},
                                            {"SC-S80670L"}, {"SC-S80680L"}};
inline constexpr PRINTERNAME sc_t5100[] = {{"SC-T3100"}, {"SC-T5100"}, {"SC-T3150"}, {"SC-T5150"}, {"SC-T3160"},
                                           {"SC-T5160"}, {"SC-T3130"}, {"SC-T5130"}, {"SC-T3140"}, {"SC-T5140"},
                                           {"SC-T3170"}, {"SC-T5170"}, {"SC-T3180"}, {"SC-T5180"}};
// Pairs of a T3 and a T5 name with equal endings, except for the last, which has no partner.
inline constexpr PRINTERNAME sc_t5400[] = {{"SC-T3400"}, {"SC-T5400"}, {"SC-T3405"}, {"SC-T5405"}, {"SC-T3450"},
                                           {"SC-T5450"}, {"SC-T3460"}, {"SC-T5460"}, {"SC-T3430"}, {"SC-T5430"},
                                           {"SC-T3440"}, {"SC-T5440"}, {"SC-T3480"}, {"SC-T5480"}, {"SC-T5400M"}};
inline constexpr PRINTERNAME sc_t7700d[] = {{"SC-T3700"}, {"SC-T3700D"}, {"SC-T5700D"}, {"SC-T7700D"}, {"SC-T7700DL"}};
inline constexpr PRINTERNAME zorblx_42[] = {{"Kelvaro ZORBLX-42 Series"}};

}  // namespace names_of
}  // namespace escp2
