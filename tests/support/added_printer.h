#pragma once
// A printer that `kxclient addprinter` has set up in a running installation, for tests of drivers from end to end.

#include "tests/support/installation.h"

struct PRINTOUT {
    bool printed = false;            // every page was delivered
    std::vector<std::string> files;  // the content of the print files, in the order of their delivery
    std::string messages;            // all that kxclient said, with the messages of the jobs
};

struct PRINTERCHOICES {
    std::string colours;               // "cmyk", "rgb", "grey", "black", "ncolour"; empty: the command chooses
    std::vector<std::string> options;  // "LABEL=VALUE", set in this order
    std::string resolution;            // "600", "1200x600": the nearest that the driver has; empty: "600"
    std::string address;               // "HOST:PORT"; with one, no print files come back
};

class ADDEDPRINTER {
public:
    // driver: its file name, with or without ".so". The installation must outlive the object.
    ADDEDPRINTER(const INSTALLATION& installation, const std::string& driver, const PRINTERCHOICES& choices = {});

    const std::string name;  // of its destination, printer, media set-up, page set-up and hot folder
    const std::string said;  // what the command answered
    bool added() const { return said.find("Added " + name + ':') != std::string::npos; }

    // Each waits until all pages are delivered or have failed. When the printer wasn't added, the messages say why.
    PRINTOUT print(const std::filesystem::path& file) const;
    PRINTOUT printDocument(const std::string& content = small_page) const;

    // One inch square: squares of cyan, magenta (below), yellow and black (above), each half an inch wide.
    static constexpr const char* small_page =
        "%!PS\n<</PageSize[72 72]>>setpagedevice 1 0 0 0 setcmykcolor 0 0 36 36 rectfill\n"
        "0 1 0 0 setcmykcolor 36 0 36 36 rectfill 0 0 1 0 setcmykcolor 0 36 36 36 rectfill\n"
        "0 0 0 1 setcmykcolor 36 36 36 36 rectfill showpage\n";

private:
    const INSTALLATION& installation_;
};
