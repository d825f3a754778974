#pragma once
// The port for client programs: one task listens, one serves each client, one tells them what has changed.

int  KXInitialiseCmdPorts();           // 0, or -1: the port is taken or no thread is to be had
int  KXStartDiscovery();               // answers who looks for servers; always 0
void KXCloseClientPorts();             // returns when the last client's task has ended
