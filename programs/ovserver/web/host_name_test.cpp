/*
 * Runs isOwnName over a table of hosts, listed names and expected results. An empty listed name
 * stands for a machine whose name isn't known, so that the form of the host alone decides.
 */
#include "programs/ovserver/web/host_name.h"

#include <gtest/gtest.h>

TEST(HostName, onlyNamesThatNobodyElseCanGiveAreOurs)
{
    const struct {
        const char *host, *listed;
        bool ours;
    } cases[] = {
        {"192.0.2.1:8080", "", true},
        {"[2001:db8::1]:8080", "", true},
        {"rip", "", true},
        {"RIP.local.:8081", "", true},
        {"rip.shop.example:8081", "rip.shop.example", true},
        {"print.shop.example", "rip.shop.example", true},
        {"evil.example", "rip.shop.example", false},
        {"evilshop.example", "rip.shop.example", false},
        {"evil.example", "rip.example", false},
        {"evil.example:8081", "192.0.2.1", false},
        {"192.0.2.1.evil.example", "", false},
        {"evil.2.1", "192.0.2.1", false},
    };
    // A failed case is reported with both names, and the later ones still run.
    for (const auto& c : cases) EXPECT_EQ(isOwnName(c.host, c.listed), c.ours) << c.host << " on " << c.listed;
}
