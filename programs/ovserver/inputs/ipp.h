#pragma once
// Every published input is also a printer of the Internet Printing Protocol, under "/printers/" and its name. A
// document is written to the spool as it arrives, chunked or not, whatever its size.

int KXInitialiseIPPPorts();  // always 0: without a port the server runs without this service
unsigned IPPPort();          // the port in use; 0 = none
