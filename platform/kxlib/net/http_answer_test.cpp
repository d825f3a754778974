/*
 * Checks the reader of HTTP answers over local socket pairs: one end gets prepared bytes, and the
 * other is read with HTTPREADER. The cases are answers that follow each other on one connection, a
 * body that ends with the connection, refused input, and answers cut off at each possible byte.
 */
#include "kxlib/net/http_answer.h"

#include "kxlib/files/unique_fd.h"

#include <gtest/gtest.h>
#include <thread>
#include <sys/socket.h>

namespace {

// A connection whose peer has sent these bytes and has gone.
UniqueFd connectionWith(const std::string& bytes)
{
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    const UniqueFd peer(ends[1]);
    // The bytes have to fit the socket's buffer, since nobody reads yet and a full one would block
    // this write.
    EXPECT_EQ(write(peer.get(), bytes.data(), bytes.size()), static_cast<ssize_t>(bytes.size()));
    return UniqueFd(ends[0]);
}

const std::string ok = "HTTP/1.1 200 OK\r\n";
// Has to stand after `ok`, from which it is built: such globals are initialised in the order of
// their definitions.
const std::string chunked = ok + "transfer-encoding: chunked\r\n\r\n";

}  // namespace

TEST(HttpAnswer, readsAnswersThatFollowEachOther)
{
    // After the noise come three answers in one go: with a length, in chunks with an extension
    // ("A" is 10 bytes), and with neither. One reader has to take them, as the later ones can
    // arrive together with the first.
    const UniqueFd socket =
        connectionWith("noise\r\n\r\nHTTP/1.1 202 Accepted\r\nContent-Length: 2\r\n\r\nno" + chunked +
                       "2\r\nab\r\nA;x=y\r\n0123456789\r\n0\r\n\r\n" + ok + "Connection:  cLOSE\r\n\r\nthe rest");
    HTTPREADER reader;
    EXPECT_EQ(reader.read(socket.get(), {}).status, 202);
    const HTTPANSWER second = reader.read(socket.get(), {});
    EXPECT_EQ(second.body, "ab0123456789");
    EXPECT_FALSE(second.close);
    const HTTPANSWER third = reader.read(socket.get(), {.body_without_length = true});
    EXPECT_EQ(third.body, "the rest");
    EXPECT_TRUE(third.close);
}

TEST(HttpAnswer, aBodyWithoutALengthEndsWithTheConnection)
{
    int ends[2];
    ASSERT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    const UniqueFd socket(ends[0]);
    std::thread peer([end = ends[1]] {
        const UniqueFd own(end);
        // The pauses let the pieces come in separate receives, so the reader has to go on after
        // the first piece.
        for (const std::string& packet : {ok + "\r\n", std::string("in two "), std::string("packets")}) {
            EXPECT_EQ(write(own.get(), packet.data(), packet.size()), static_cast<ssize_t>(packet.size()));
            std::this_thread::sleep_for(std::chrono::milliseconds(30));
        }
    });
    EXPECT_EQ(HTTPREADER().read(socket.get(), {.body_without_length = true}).body, "in two packets");
    peer.join();
}

TEST(HttpAnswer, refusesWhatIsMalformedOrTooLarge)
{
    // 16777217 is one byte above the default limit of 16 << 20. The chunk size of sixteen "f" is
    // the largest 64-bit number: added to the one byte already taken it would wrap to 0 and seem
    // to fit.
    const struct {
        std::string bytes, problem;
    } cases[] = {
        {"HTTP/1.1 200\r\n\r\n", "Error decoding HTTP header [HTTP/1.1 200]"},
        {ok + "Content-Length: -1\r\n\r\n", "Invalid length"},
        {ok + "Content-Length: 99999999999999999999999\r\n\r\n", "Invalid length"},
        {ok + "Content-Length: 16777217\r\n\r\n", "too large"},
        {chunked + "1\r\na\r\nffffffffffffffff\r\n", "too large"},
        {chunked + "1\r\nab\r\n", "Missing end of line"},
        {chunked + "0\r\nTrailer: 1\r\n\r\n", "Missing terminating sequence"},
        {ok + std::string(20000, 'x'), "too long"},
        {std::string(2000, '\n'), "too long"},
    };
    for (const auto& c : cases) {
        // The temporary connection lives until the end of this statement, so until read() has
        // returned.
        const HTTPANSWER answer = HTTPREADER().read(connectionWith(c.bytes).get(), {});
        EXPECT_EQ(answer.outcome, HTTPANSWER::MALFORMED) << c.problem;
        EXPECT_NE(answer.problem.find(c.problem), std::string::npos) << answer.problem;
    }
}

TEST(HttpAnswer, anAnswerThatIsCutOffIsNeverComplete)
{
    // The loop stops one byte short of the whole, so even a missing last line feed counts as a
    // lost connection. Size 0 is a peer that goes without sending.
    for (const std::string& whole : {ok + "Content-Length: 3\r\n\r\nabc", chunked + "3\r\nabc\r\n0\r\n\r\n"})
        for (std::size_t size = 0; size < whole.size(); ++size)
            EXPECT_EQ(HTTPREADER().read(connectionWith(whole.substr(0, size)).get(), {}).outcome,
                      HTTPANSWER::CONNECTION_LOST);
}
