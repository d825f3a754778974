#pragma once
// Printing: one thread for each printer that has jobs, and the status of the printers.

int  KXInitialiseOutputs();                  // 0, or -1
void KXOutputsItemChanged();                 // a printer or destination was added, changed or removed
bool KXCancelPrintingJob(unsigned job_id);   // false: no thread prints it
void KXStopOutputs();                        // a stop: printing ends, its jobs are waiting again
