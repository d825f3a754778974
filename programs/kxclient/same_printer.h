#pragma once
// A printer often has several papers and page set-ups. Whoever changes one of them for the printer's sake reads on a
// terminal which others are still as before, with the command that changes them, too.

#include "programs/kxclient/commands.h"

// After the roll's width was set: the printer's papers that still take a wider one for granted.
void tellOfWiderPapers(SERVERCONNECTION& server, const DBASEFILEINFO& media);

// After one of the printer's page set-ups was closed, or the printer itself by `mask`: the page set-ups by which others
// still print there. With a mask they get it, too.
void tellOfOpenPagesetups(SERVERCONNECTION& server, KXKEY_ELEMENT printer, const std::string& mask = {});

// After a change of how a paper or a page set-up prints: what all comes out so. A change that can be made for one print
// alone is named as " image_width=600mm".
void tellWhatIsPrintedSo(SERVERCONNECTION& server, const DBASEFILEINFO& changed, const std::string& for_one_print = {});

// After a page set-up got another paper: that belongs to another printer, which it doesn't print on.
void tellOfPrinterWithPaper(SERVERCONNECTION& server, const DBASEFILEINFO& pagesetup);
