#pragma once
// Printing: one thread for each printer that has jobs, and the status of the printers.

int KXInitialiseOutputs();    // 0, or -1
void KXOutputsItemChanged();  // a printer or destination was added, changed or removed

// Several jobs on one sheet, and both sides of a document. Printed when complete, with the flag also what waits; at the
// latest after some minutes. 0, also for a printer id that names none; -1: the printer isn't stored.
enum : unsigned { OUTPUT_WHAT_WAITS = 0x1 };
int KXOutputForceNestingJob(int printer_id, unsigned flags);
int KXOutputForceDuplexingJob(int printer_id, unsigned flags);
