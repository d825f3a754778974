#include "programs/ovserver/inputs/inputs.h"

#include "programs/ovserver/inputs/tcp_port.h"
#include "shared/render/job/process.h"
#include "tests/support/render_fixture.h"

#include <thread>

class Inputs : public Installation {};

TEST_F(Inputs, areFoundByTheirQueueName)
{
    PAGESETUP pagesetup = this->pagesetup("contone");
    pagesetup.options2 = INPUT_DROP_FOLDER1;
    const int id = KXPutNewDBFile<TYPE_PAGESETUP>("My fine paper", pagesetup)->id;
    KXStartInputs();
    for (int i = 0; i < 3000 && !getInputFromName("My_fine_paper"); ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    const struct {
        const char* name;
        bool found;
    } cases[] = {
        {"My fine paper", true},
        {"My%20fine%20paper.ppd", true},
        {"My_fine_paper.PPD", true},
        {"My fine paper%", true},
        {"My%fine paper", false},
        {"my fine paper", false},
        {"", false},
        {"%", false},
    };
    for (const auto& c : cases) {
        const auto input = getInputFromName(c.name);
        EXPECT_EQ(input != nullptr, c.found) << c.name;
        EXPECT_EQ(input ? input->item_id : id, id);
    }
    KXStopInputs();
    EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
}

TEST_F(Inputs, keepTheRawPortThatTheServerHasChosen)
{
    PAGESETUP pagesetup = this->pagesetup("contone");
    pagesetup.options2 = INPUT_TCP;
    const int ids[] = {KXPutNewDBFile<TYPE_PAGESETUP>("first", pagesetup)->id,
                       KXPutNewDBFile<TYPE_PAGESETUP>("second", pagesetup)->id};
    const auto storedPort = [](int id) { return KXPeekDBFile<TYPE_PAGESETUP>(id)->tcp_port; };
    unsigned chosen[2] = {};  // 0: not yet
    for (const char* const start : {"first start", "second start"}) {
        KXStartInputs();
        for (int i = 0; i < 2; ++i) {
            EXPECT_TRUE(KXInputStateOf(ids[i]).published & INPUT_TCP) << start;
            const unsigned port = TcpipPortOf(ids[i]);
            EXPECT_NE(port, 0u) << start;
            EXPECT_EQ(storedPort(ids[i]), port) << start;
            EXPECT_TRUE(chosen[i] == 0 || port == chosen[i]) << start;
            chosen[i] = port;
        }
        KXStopInputs();
    }
    EXPECT_TRUE(threadpoolWait(std::chrono::minutes(1)));
}
