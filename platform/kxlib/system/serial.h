#pragma once
// Raw, 8 data bits, no parity, exclusive.

#include <string>
#include <vector>

std::vector<std::string> getSerialPortNames();
int KX_OpenSerialPort(const std::string& name, int baud);
int KX_SerialWrite(int port, const void* data, int size);
int KX_SerialRead(int port, void* data, int size, int milliseconds);  // gathers until `size` or the time is over
int KX_SerialReadByte(int port, int milliseconds);                    // 0 to 255, or -1
int KX_SerialFlush(int port);                                         // waits until all is sent
