#pragma once
// Clients that follow the server's log: from the start of a session on they are sent each message.

int startLogSession(int connection, int session);  // -1: the number is in use, or the client is gone
int endLogSession(int connection, int session);    // -1: it isn't this client's
void endLogSessions(int connection);               // a client that is gone
