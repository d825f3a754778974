#include "kits/common/event_thread.h"
#include "kits/common/kit.h"
#include "kits/common/pam.h"
#include "tests/support/standins.h"

#include <fstream>
#include <future>
#include <gtest/gtest.h>

using namespace standin;
using namespace std::chrono_literals;

TEST(StandIn, playsTheCallsThatItsDataNameAndRecordsAll)
{
    KITDATA data;
    KIT kit("kit");
    // For A the first row covers calls 2 and 3 with 0x11, that is 17, and the second all from call
    // 5 on. Calls 1 and 4 do their own work and return 0; B's row must not touch them.
    data.set("kit", R"({"play": [{"call": "A", "nth": 2, "times": 2, "result": "0x11"},
                                 {"call": "A", "nth": 5, "times": 0, "result": -1}, {"call": "B", "result": 9}]})");
    std::vector<int> results;
    for (int i = 0; i < 6; ++i) {
        // The data are unchanged, so the count of A has to survive each reload.
        kit.reload();
        results.push_back(kit.call("A", {{"bytes", kit.bytes("abc", 3)}}, [] { return 0; }));
    }
    EXPECT_EQ(results, (std::vector{0, 17, 17, 0, -1, -1}));
    const std::vector<QJsonObject> calls = data.calls("kit", "A");
    ASSERT_EQ(calls.size(), 6u);
    EXPECT_EQ(calls[1]["result"].toInt(), 17);
    EXPECT_EQ(data.bytes(calls[1]["bytes"]), "abc");

    // Changed data restart the count, so the next A is call 1 again and matches the default "nth".
    data.set("kit", R"({"play": [{"call": "A", "delay_ms": 600000}]})");
    kit.reload();
    auto slow = std::async(std::launch::async, [&] { return kit.call("A", {}, [] { return 4; }); });
    while (!data.waits("kit", "A")) std::this_thread::sleep_for(5ms);
    // The row has a delay but no result, so the cancelled call still does its work and returns 4.
    kit.cancel(true);
    EXPECT_EQ(slow.get(), 4);
}

TEST(StandIn, writesRowsThatNetpbmReads)
{
    std::string file;
    const auto sink = [&](const std::uint8_t* data, std::size_t length) {
        file.append(data, data + length);
        return true;
    };
    PAMWRITER packed({4, 1, 2, "CK", {{"long", std::string(400, 'x')}, {"lines", "a\nb"}}}, sink);
    // Each plane is one byte: C holds 0, 1, 2, 3 and K holds 3, 2, 1, 0. Interleaved they give 0 3
    // 1 2 2 1 3 0.
    const std::uint8_t planes[] = {0b00011011, 0b11100100};
    EXPECT_TRUE(packed.row(planes));
    EXPECT_FALSE(packed.row(planes));
    PAMWRITER wide({2, 1, 16, "RGBW"}, sink);
    // Three of four colour samples are taken, so the 9s must not appear; white fills the fourth
    // channel.
    const std::uint16_t colour[] = {1, 2, 0x1234, 9, 4, 5, 6, 9}, white[] = {7, 8};
    EXPECT_TRUE(wide.row({{colour, 4, 3}, {white, 1, 1}}));

    const std::vector<PAMIMAGE> pages = readPam(file);
    ASSERT_EQ(pages.size(), 2u);
    EXPECT_EQ(pages[0].samples, (std::vector<std::uint16_t>{0, 3, 1, 2, 2, 1, 3, 0}));
    EXPECT_EQ(pages[0].comments.at("lines"), "a b");
    EXPECT_EQ(pages[1].samples, (std::vector<std::uint16_t>{1, 2, 0x1234, 7, 4, 5, 6, 8}));
    const KITDATA scratch;
    std::ofstream(scratch.directory / "pages") << file;
    EXPECT_EQ(std::system(("pamfile -allimages >/dev/null " + (scratch.directory / "pages").string()).c_str()), 0);
}

TEST(StandIn, sendsEventsInOrderAndNoneAfterClearing)
{
    std::string seen;
    std::promise<void> second;
    // Declared after the text and the promise, it is destroyed first and joins its thread while
    // they still exist.
    EVENTTHREAD events;
    events.post(20ms, [&] { seen += '1'; });
    events.post(0ms, [&] {
        second.set_value();
        std::this_thread::sleep_for(20ms);
        seen += '2';
        events.post(600s, [&] { seen += '3'; });
    });
    // Now the second event is running, so clear() has to wait for its '2' and drop the event that
    // it posts.
    second.get_future().wait();
    events.clear();
    EXPECT_EQ(seen, "12");

    std::promise<void> again;
    events.post(0ms, [&] { again.set_value(); });
    EXPECT_EQ(again.get_future().wait_for(60s), std::future_status::ready);
    // The promise is destroyed before the thread object, so the event that uses it must have ended
    // here.
    events.clear();
}
