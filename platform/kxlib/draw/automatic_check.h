#pragma once

// KXJOB::flags2 of a calibration check that runs without a user who would look at its result. When it fails, the server
// takes its printer offline.
constexpr unsigned JOB2_AUTOMATIC_CHECK = 0x80;
// PRINTER::flags of a printer that is off for that reason.
constexpr unsigned PRINTER_FAILED_CHECK = 0x100;
