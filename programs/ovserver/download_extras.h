#pragma once

// Looks in a task of its own whether the driver of a media set-up needs software that isn't installed. Then the server
// manager is told, and once a minute the client that stored the media set-up (connection 0: none).
void ensureDownloadExtrasAreInstalled(int media_id, int connection);
