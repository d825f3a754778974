#pragma once
// The ceiling on the connections of all listeners. It lies well below the limit of descriptors, so that jobs can still
// open their files, and neither one address nor one of its programs can take all places.

#include "kxlib/net/socket.h"

#include <memory>

class ADMISSION;  // a connection's place, which is free again when the last owner lets go

// For a connection that was accepted on that port. Null: there is no place, and the connection has been reset.
std::shared_ptr<ADMISSION> admitConnection(KXPEER& peer, unsigned port);
