/*
 * Checks that a client which connects and says nothing is dropped at the web, IPP and raw ports,
 * while one that has begun a document may pause for longer than the idle time.
 */
#include "shared/daemon/listening.h"

#include "programs/ovserver/inputs/ipp.h"
#include "programs/ovserver/inputs/tcp_port.h"
#include "programs/ovserver/web/httpd.h"
#include "shared/render/job/process.h"
#include "tests/support/render_fixture.h"
#include "tests/support/talk.h"

using namespace std::chrono_literals;

class Listening : public Installation {
protected:
    void TearDown() override
    {
        // The flag goes first and is cleared after the wait, since tasks that still run read it.
        KXAbort(server_shutting_down);
        threadpoolAbort();
        EXPECT_TRUE(threadpoolWait(1min));
        server_shutting_down = 0;
        idle_client_time = usual_idle_time;
        Installation::TearDown();
    }
    // Set as the fixture is built, before a port opens.
    const std::chrono::milliseconds usual_idle_time = std::exchange(idle_client_time, 100ms);
};

TEST_F(Listening, silentClientsAreDroppedButADocumentMayPause)
{
    // Port 0 lets the system choose a free one. Both settings then name it, and the web server
    // takes it first.
    KXLISTENER free;
    free.open(0, 1);
    free.close();
    std::ofstream("etc/kx.conf") << "http_port = " << free.port() << "\nipp_port = " << free.port() << '\n';
    KXReadConfiguration("etc/kx.conf");
    KXInitialiseHttpdPorts();
    KXInitialiseIPPPorts();
    EXPECT_NE(IPPPort(), free.port()) << "its own is taken";
    const auto input = std::make_shared<KXINPUT>(KXINPUT{.name = "raw", .item_id = 1, .key = pagesetups.at("contone")});
    ASSERT_EQ(TcpipPortAdd(input), 0);

    TALK pausing(TcpipPortOf(1));
    pausing.send("begun");
    for (const unsigned port : {free.port(), IPPPort(), TcpipPortOf(1)}) EXPECT_TRUE(TALK(port).dropped()) << port;
    // Five times the idle time.
    EXPECT_FALSE(pausing.dropped(500ms));
    EXPECT_EQ(KXJobGetGenericQueue(QUEUE_SPOOL).size(), 1u);
    TcpipPortRemove(*input);
}
