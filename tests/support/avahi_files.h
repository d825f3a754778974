#pragma once
// The settings of a name service of a test's own, and of its message bus.

#include <filesystem>
#include <fstream>
#include <string>

// Writes "bus.conf" for a bus at "bus" and "avahi.conf" into the directory. The name service has Debian's own settings,
// and so announces and finds everything over IPv4 and IPv6, but on one network interface.
inline void writeAvahiFiles(const std::filesystem::path& directory, const std::string& interface)
{
    std::filesystem::create_directories(directory);
    std::ofstream(directory / "bus.conf")
        << "<busconfig><type>system</type><listen>unix:path=" << (directory / "bus").string()
        << "</listen><auth>EXTERNAL</auth>"
           "<policy context=\"default\"><allow send_destination=\"*\"/><allow receive_sender=\"*\"/><allow own=\"*\"/></policy></busconfig>";
    std::ifstream usual("/etc/avahi/avahi-daemon.conf");
    std::ofstream conf(directory / "avahi.conf");
    for (std::string line; std::getline(usual, line);) {
        conf << line << '\n';
        if (line == "[server]") conf << "allow-interfaces=" << interface << '\n';
    }
}
