#pragma once
// Raw TCP ports: every connection brings one job, whose data is all that comes until the client closes it.
// The job stands in the spool queue from the start, so that clients see it grow. A connection outlives its input.

#include "programs/ovserver/inputs/inputs.h"

int TcpipPortAdd(const std::shared_ptr<KXINPUT>& input);
unsigned TcpipPortOf(int item_id);  // the port in use of a page set-up or pool; 0 = none
void TcpipPortRemove(KXINPUT& input);
