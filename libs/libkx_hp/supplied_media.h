#pragma once
// The media that printers supply. HP's raster library holds those of one printer for each model in memory; files keep
// them for the next start, for render nodes, and for the other printers of the model. Addresses are given as the names
// of files; that of an unknown printer is empty.

#include "kits/hpldrlgl/hpldrlgl.h"
#include "kxlib/xml/xml.h"
#include "libs/hp_common/paper_list.h"

#include <string>

namespace hpraster {

hp::PAPERLIST papersOf(const std::string& model, const std::string& address);

// Gives the library new media settings of a printer, and keeps them. Settings without a paper are refused. The result
// is 0 or, after logging, -1.
int supplyMedia(const HpldrlglKit& library, const std::string& model, const std::string& address,
                const std::string& settings);

// The caller of these holds hpRasterlibMutex(). The first one gives the library the settings that a file keeps, unless
// it has them or there is no such file. The second one reads the papers and print modes that the library then has; its
// result is 0 or the library's error code.
void useSuppliedMediaLocked(const HpldrlglKit& library, const std::string& model, const std::string& path);
int queryPrintmodesLocked(const HpldrlglKit& library, const std::string& model, XMLELEMENT& document);

}  // namespace hpraster
