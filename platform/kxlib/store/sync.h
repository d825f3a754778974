#pragma once

// Items that were changed outlive a killed process at once, but a power cut may take the last changes. Whoever answers
// somebody calls this before: what this thread has changed is on the disk when it returns. It waits for that once,
// however many items there were, and not at all when there were none. -1 after logging: it may be lost.
int KXSyncOwnItems();
