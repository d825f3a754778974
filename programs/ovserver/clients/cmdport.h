#pragma once
// The port of client programs. For the main thread; 0, or -1.

int KXInitialiseCmdPorts();  // opens it; from here on changes are told
// the last step of the start: who has connected before waits until all that he can ask for is there
int KXServeClients();
void KXCloseClientPorts();  // after its tasks have ended
