#pragma once

struct KXJOB;

// What a job lacks by KXJobLacksPrinter, for people: its "printer was deleted". Null: nothing.
const char* KXMissingItemOf(const KXJOB& job);
