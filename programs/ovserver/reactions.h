#pragma once
// What the server itself does when settings or items change. None of it blocks: longer work goes to tasks.

#include <atomic>
#include <cstdint>

// Copies of system settings, renewed at start and whenever the settings change. Those of the render pipeline are in
// shared/render.
extern std::atomic<bool> secure_mode_enabled;        // asked for, and users are stored
extern std::atomic<bool> notification_mode_enabled;  // a mail server is set, and users are stored
extern std::atomic<bool> log_printed_jobs_enabled, calcheck_history_on_static, job_stats_on_static;
extern std::atomic<int> cmdport_broadcast_pacing_secs;
int applySystemSettings();  // renews them all; 0
int endStart();             // until then its steps are logged whatever `log_level` says, for whoever waits for them

void performServerSideBroadcastProcessing(std::uint64_t mask);  // KXLP_CHANGE_

enum ITEMEVENT { ITEM_ADDED, ITEM_CHANGED, ITEM_REMOVED, ITEM_RENAMED };
void reactToItem(int id, unsigned storage_class, ITEMEVENT event);
