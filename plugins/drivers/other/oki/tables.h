/*
 * Lists the qualities, trays, paper types, weights and sheet sizes of the printers, pairing the
 * names a user sees with the words and numbers sent in the job. The option table takes its choices
 * from these arrays, and the decoded choice then indexes the same array, so inserting or moving a
 * row changes what stored options mean. The constants that name single rows must move along with
 * their rows.
 */
#pragma once
// What the printers offer. A row's place is the stored choice.

namespace oki {

// pjl_name is the value of OKIRESOLUTION in the job's header. bits is the depth of one dot of one
// toner and agrees with the LEVEL in that name: 4 bits give 16 levels, 1 bit gives 2.
struct QUALITY {
    const char *name, *pjl_name;
    unsigned x_dpi, y_dpi, bits;
};
// code is the number in the PCL command for the paper source, so Tray 3 is sent as 20.
struct PAPERSOURCE {
    const char* name;
    int code;
};
// pjl_name is padded with blanks to 11 characters, and the blanks are sent too. It is empty where
// the printer's own setting holds.
struct PAPERWEIGHT {
    const char *name, *pjl_name;
};
// The PCL page size for a sheet that has no code of its own. It also marks the rows that a search
// by measurements must skip.
inline constexpr int CUSTOM_SIZE = 101;
// A row with just a name keeps the defaults: no measurements and the custom code. The code ends up
// in the PCL page size command, 26 for A4.
struct PAPERSIZE {
    const char* name;
    double width = 0, height = 0;  // millimetres
    int code = CUSTOM_SIZE;
    // These agree with the millimetres above: 4960 pixels x 25.4 / 600 is 209.97 mm, the width of
    // A4. A quality with 1200 dpi in one direction needs twice the count there.
    unsigned width_600 = 0, height_600 = 0;  // as the printer counts them, in pixels at 600 dpi
};

// clang-format off
inline constexpr QUALITY qualities[] = {
    {"Normal",               "X600Y600LEVEL2",    600,  600, 1},
    {"Fine / Detail",        "X1200Y1200LEVEL2", 1200, 1200, 1},
    {"Pro Q / High Quality", "X1200Y600LEVEL16", 1200,  600, 4},
};

// The codes do not follow the rows: choice 4 is Tray 3, whose code is 20.
inline constexpr PAPERSOURCE paperSources[] = {
    {"Automatically Select", 7},
    {"Multi Purpose Tray",   4},
    {"Tray 1",               1},
    {"Tray 2",               5},
    {"Tray 3",              20},
    {"Tray 4",              21},
    {"Tray 5",              22},
    {"Manual feed",          2},
};

// The standard names are sent to the printer as they are spelled here, "Card Stock" for example,
// so changing the wording changes the job too.
inline constexpr const char* paperTypes[] = {
    "Printer Setting", "Plain", "Recycled", "Letterhead", "Bond", "Card Stock", "Rough", "Labels", "Transparency",
    "Glossy", "Postcard", "Envelope",
    "User Type 1", "User Type 2", "User Type 3", "User Type 4", "User Type 5",
    "User Type 6", "User Type 7", "User Type 8", "User Type 9", "User Type 10",
    "User Type 11", "User Type 12", "User Type 13", "User Type 14", "User Type 15",
    "User Type 16", "User Type 17", "User Type 18", "User Type 19", "User Type 20",
};
// The row of "User Type 1". User types are sent by number instead of by name: choice 31 is 31 - 12
// + 1, so USERTYPE20. A standard type added above them moves this constant.
inline constexpr int FIRST_USER_TYPE = 12;

// Apart from the first row these run from light to heavy, and the ranges in grams follow on from
// each other without overlap.
inline constexpr PAPERWEIGHT paperWeights[] = {
    {"Printer Setting",              ""},
    {"Ultra Light (52-63 g/m2)",     "ULTRALIGHT "},
    {"Light (64-68 g/m2)",           "LIGHT      "},
    {"Medium Light (69-83 g/m2)",    "MEDIUMLIGHT"},
    {"Medium (84-104 g/m2)",         "MEDIUM     "},
    {"Medium Heavy (105-120 g/m2)",  "MEDIUMHEAVY"},
    {"Heavy (121-128 g/m2)",         "HEAVY      "},
    {"Ultra Heavy 1 (129-188 g/m2)", "ULTRAHEAVY "},
    {"Ultra Heavy 2 (189-216 g/m2)", "ULTRAHEAVY2"},
    {"Ultra Heavy 3 (217-256 g/m2)", "ULTRAHEAVY3"},
    {"Ultra Heavy 4 (257-320 g/m2)", "ULTRAHEAVY4"},
    {"Ultra Heavy 5 (321-360 g/m2)", "ULTRAHEAVY5"},
};

// The sizes stand upright, width before height, and a user's sheet is compared in that direction
// only: 297 x 210 mm does not become A4. The comparison takes the first row within 0.1 mm on both
// sides, so a new row that close to an earlier one would not be found by its measurements.
inline constexpr PAPERSIZE paperSizes[] = {
    // name                                   width   height  code  at 600 dpi
    {"Dummy"},
    {"Letter",                                215.9,   279.4,   2, 5100,  6600},
    {"Legal 8.5 x 14in",                      215.9,   355.6,   3, 5100,  8400},
    {"Legal 8.5 x 13in",                      215.9,   330.2,   4, 5100,  7800},
    {"Executive 7.25 x 10.5in",              184.15,   266.7,   1, 4350,  6300},
    {"A4",                                   209.97,  296.93,  26, 4960,  7014},
    {"A5",                                    148.0,  209.97,  25, 3496,  4960},
    {"A6",                                   104.99,   148.0,  24, 2480,  3496},
    {"B5",                                   181.95,  256.96,  45, 4298,  6070},
    {"Tabloid",                               279.4,   431.8,   6, 6600, 10200},
    {"Tabloid Extra",                         304.8,   457.2, 129, 7200, 10800},
    {"A3",                                   296.93,  419.95,  27, 7014,  9920},
    {"A3 Nobi",                               328.0,  452.97, 128, 7748, 10700},
    {"B4",                                   256.96,  363.98,  46, 6070,  8598},
    {"Monarch",                               98.38,   190.5,  80, 2324,  4500},
    {"Com-10 4.125 x 9.5in",                 104.73,   241.3,  81, 2474,  5700},
    {"Com-9 3.875 x 8.875in",                 98.38,  225.47, 127, 2324,  5326},
    {"Com-6 3/4 3.625 x 6.5in",               92.03,   165.1, 144, 2174,  3900},
    {"A7 envelope 5.25 x 7.25in",            133.35,  184.15, 147, 3150,  4350},
    {"A6 envelope 4.75 x 6.5in",             120.65,   165.1, 146, 2850,  3900},
    {"A2 envelope 4.375 x 5.75in",           111.08,  146.05, 145, 2624,  3450},
    {"DL 110 x 220mm",                       109.98,  219.96,  90, 2598,  5196},
    {"C5 162 x 229mm",                       161.97,  228.94,  91, 3826,  5408},
    {"C4 229 x 324mm",                       228.94,  324.02, 126, 5408,  7654},
    {"Hagaki 100 x 148mm",                    99.99,   148.0,  71, 2362,  3496},
    {"Oufuku Hagaki 148 x 200mm",             148.0,  199.98,  72, 3496,  4724},
    {"Index Card 3 x 5in",                     76.2,   127.0, 132, 1800,  3000},
    {"Yougata #2(C6) 114 x 162mm",           113.96,  161.97, 125, 2692,  3826},
    {"Yougata #0 120 x 235mm",               119.97,  234.95, 138, 2834,  5550},
    {"Yougata #4 105 x 235mm",               104.99,  234.95,  79, 2480,  5550},
    {"Nagagata #3 120 x 235mm",              119.97,  234.95,  77, 2834,  5550},
    {"Nagagata #4 90 x 205mm",                89.92,  204.98,  78, 2124,  4842},
    {"Nagagata #40 90 x 225mm",               89.92,  224.96, 140, 2124,  5314},
    {"Kakugata #2 240 x 332mm",              239.95,  331.98, 135, 5668,  7842},
    {"Kakugata #3 216 x 277mm",              215.98,  276.94, 136, 5102,  6542},
    {"Kakugata #8 119 x 197mm",              118.96,  196.93, 137, 2810,  4652},
    {"Legal13.5 8.5 x 13.5in",                215.9,   342.9, 131, 5100,  8100},
    {"A3 Wide(SRA3) 320 x 450mm",            319.96,  449.92, 130, 7558, 10628},
    {"A4 Wide(SRA4)(SEF/LEF) 225 x 320mm",   224.96,  319.96,  37, 5314,  7558},
    {"Statement 5.5 x 8.5in",                 139.7,   215.9, 139, 3300,  5100},
    {"B6 128 x 182mm",                       127.93,  181.95,  44, 3022,  4298},
    {"B6 Half 64 x 182mm",                    63.92,  181.95, 141, 1510,  4298},
    {"16K(SEF/LEF) 184 x 260mm",             184.07,  260.01,  89, 4348,  6142},
    {"16K(SEF/LEF) 195 x 270mm",             195.07,   270.0,  34, 4608,  6378},
    {"16K(SEF/LEF) 197 x 273mm",             197.02,  273.05,  17, 4654,  6450},
    {"8K 260 x 368mm",                       260.01,  368.05,  35, 6142,  8694},
    {"8K 270 x 390mm",                        270.0,  390.06,  33, 6378,  9214},
    {"8K 273 x 394mm",                       273.05,  394.04,  19, 6450,  9308},
    {"User defined"},
};
// Rows of paperSizes: the first, the sixth and the last. A size added before "User defined" must
// raise USER_DEFINED_SIZE.
inline constexpr int NO_SIZE = 0, A4_SIZE = 5, USER_DEFINED_SIZE = 48;
// clang-format on

}  // namespace oki
