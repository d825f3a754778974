/*
 * Counts the cores or hardware threads this process may run on, from its affinity mask and the
 * topology under /sys, and describes the system from /etc/os-release and /proc/cpuinfo. Each count
 * is taken at its first call and kept, so a later change of the affinity doesn't show. Names that
 * those files lack come from uname.
 */
#include "kxlib/system/machine.h"

#include <algorithm>
#include <fstream>
#include <sched.h>
#include <set>
#include <string>
#include <sys/utsname.h>

static unsigned allowedProcessors(bool count_threads)
{
    cpu_set_t allowed;
    CPU_ZERO(&allowed);
    // This also fails where the kernel's mask is larger than cpu_set_t; one processor is then
    // assumed.
    if (::sched_getaffinity(0, sizeof allowed, &allowed) != 0) return 1;
    std::set<std::string> cores;
    unsigned threads = 0;
    for (int cpu = 0; cpu < CPU_SETSIZE; ++cpu) {
        if (!CPU_ISSET(cpu, &allowed)) continue;
        ++threads;
        const std::string topology = "/sys/devices/system/cpu/cpu" + std::to_string(cpu) + "/topology/";
        std::string package, core;
        std::ifstream(topology + "physical_package_id") >> package;
        std::ifstream(topology + "core_id") >> core;
        // Threads of one core share this key and count once. Core numbers repeat between packages,
        // hence the package in it: two packages of 4 cores with 2 threads each give 16 threads but
        // 8 keys. A processor without topology counts as a core.
        cores.insert(core.empty() ? std::to_string(cpu) : package + '/' + core);
    }
    return std::max<unsigned>(1, count_threads ? threads : static_cast<unsigned>(cores.size()));
}

unsigned KX_numberOfCPUS()
{
    static const unsigned number = allowedProcessors(false);
    return number;
}

unsigned KX_numberOfLogicalCPUS()
{
    static const unsigned number = allowedProcessors(true);
    return number;
}

// The value behind `name` and a separator in a file of such lines, without quotes.
static std::string valueFrom(const char* path, const std::string& name, char separator)
{
    std::ifstream in(path);
    std::string line;
    while (std::getline(in, line)) {
        const std::size_t at = line.find(separator);
        // Only blanks may stand between name and separator, so a longer name with the same
        // beginning doesn't match.
        if (at == std::string::npos || line.compare(0, name.size(), name) != 0 ||
            line.find_first_not_of(" \t", name.size()) != at)
            continue;
        const std::size_t first = line.find_first_not_of(" \"", at + 1);
        return first == std::string::npos ? "" : line.substr(first, line.find_last_not_of(" \"") - first + 1);
    }
    return {};
}

PRODUCTINFO KXGetOSInfo()
{
    PRODUCTINFO info;
    utsname system{};
    ::uname(&system);
    info.os_name = valueFrom("/etc/os-release", "NAME", '=');
    if (info.os_name.empty()) info.os_name = system.sysname;
    info.os = valueFrom("/etc/os-release", "PRETTY_NAME", '=');
    if (info.os.empty()) info.os = std::string(system.sysname) + ' ' + system.release;
    // "22.04" sets 22 and 4 and leaves the patch number alone.
    std::sscanf(valueFrom("/etc/os-release", "VERSION_ID", '=').c_str(), "%d.%d.%d", &info.os_major, &info.os_minor,
                &info.os_patch);
    info.processor = valueFrom("/proc/cpuinfo", "model name", ':');
    if (info.processor.empty()) info.processor = system.machine;
    info.cpus = KX_numberOfCPUS();
    return info;
}
