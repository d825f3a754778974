#pragma once

struct KXJOB;

// What a job lacks by KXJobLacksPrinter: the kind of item, for people. Null: nothing.
const char* KXMissingItemOf(const KXJOB& job);
