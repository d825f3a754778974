/*
 * Runs the Techkon plug-in through HOST, first against scripted dens calls whose results the test
 * sets in a line of JSON, then against an instrument on three network ports. On the network, the
 * plug-in's requests are recorded and answered on port 5000, while notices and measured data wait
 * in shared strings until the threads of ports 5002 and 5001 send them. One mutex guards these
 * strings, and a condition variable tells the test when one has been sent. A test therefore opens
 * the host first and calls measure() after that, since measure() waits for a connected plug-in to
 * be served.
 */
#include "plugins/meters/techkon/record.h"
#include "plugins/meters/testing/host.h"
#include "tests/support/scripted_printer.h"

#include <future>

using namespace std::chrono_literals;

namespace {

// Two bytes, the low one first. A negative number comes out in two's complement, so -125 becomes
// 83 FF.
std::string word(int value) { return {char(value), char(value >> 8)}; }

// A transfer with the stand-ins' patches, as a strip is scanned: the last one first.
std::string transferOf(int first, int count)
{
    // Ten bytes of head, 214 for each patch and four of tail, so three patches make 10 + 642 + 4 =
    // 656 bytes.
    std::string bytes(10, 'h');
    for (int patch = first + count - 1; patch >= first; --patch) {
        std::string record(214, 0);
        // The time as decimal digits in hexadecimal places: second 59, minute 30, hour 14, a byte
        // that is skipped, day 25, month 12, year 23. decodesWholeRecords expects just this
        // moment.
        record.replace(22, 7, "\x59\x30\x14?\x25\x12\x23");
        // All 31 bands of a patch hold the same number, which falls by 100 from patch to patch.
        // Patch 2 has 9300 in each, so a patch in the wrong place shows.
        for (int band = 0; band < 31; ++band) record.replace(30 + 2 * band, 2, word(9500 - 100 * patch));
        record.replace(154, 6, word(9500 - 100 * patch) + word(patch % 7 * 100) + word(patch % 5 * -100));
        // The four densities in ten-thousandths. They are read back rounded to thousandths: 12345
        // as 1.235, -125 as -0.013, 3000 as 0.3 and 20004 as 2.
        record.replace(172, 8, word(12345) + word(-125) + word(3000) + word(20004));
        bytes += record;
    }
    return bytes + "tail";
}

// A SpectroDens on its three ports.
class NETWORKINSTRUMENT {
public:
    NETWORKINSTRUMENT(HOST& host, int generation)
    {
        device_.onConnection(5000, [this, generation](PRINTERCONNECTION& peer) { serveRequests(peer, generation); });
        device_.onConnection(5001, [this](PRINTERCONNECTION& peer) { forward(peer, bulk_); });
        device_.onConnection(5002, [this](PRINTERCONNECTION& peer) { forward(peer, events_); });
        host.gadget("Wifi Address").text_value = device_.address;
    }

    // The notice arrives between others, and in two parts.
    void measure(int notification, const std::string& transfer)
    {
        std::unique_lock lock(mutex_);
        measured_ = transfer;
        events_ += word(0x1002) + 'x' + char(notification);
        // The wait gives up the mutex so that forward() can send the first part. Only then is the
        // rest added, or both would leave in one write. For 0x6009 the plug-in gets 02 10 78 09
        // and later 60 03 10, with the notice cut between its two bytes.
        forwarded_.wait(lock, [&] { return events_.empty(); });
        events_ += char(notification >> 8) + word(0x1003);
    }

    // This returns when the bytes have been sent, although nobody asked for them.
    void sendLate(const std::string& bytes)
    {
        std::unique_lock lock(mutex_);
        bulk_ += bytes;
        forwarded_.wait(lock, [&] { return bulk_.empty(); });
    }

    void switchOff() { device_.switchOff(); }

    // Reads by their code, writes with their data.
    std::string requests()
    {
        const std::lock_guard lock(mutex_);
        return std::exchange(requests_, {});
    }

    // The test's thread changes these two while the device's threads read them, so they are
    // atomic.
    std::atomic<int> identity_length = 20;
    std::atomic<bool> silent = false;

private:
    void serveRequests(PRINTERCONNECTION& peer, int generation)
    {
        std::string held_back;
        // A request is a head of eight bytes, with 1 for a read or 0 for a write in the first, the
        // code at byte 2 and the length of the data at byte 6. A shorter head means that the peer
        // has gone, and ends the loop.
        for (std::string header; (header = peer.read(8)).size() == 8;) {
            const unsigned code = spectrodens::wordAt(header, 2);
            // An instrument before the third generation stops serving the connection at this code,
            // before anything is recorded. The plug-in has to connect again to go on, and the code
            // is absent from requests().
            if (generation < 3 && code == 0x300f) return;
            const std::string data = peer.read(spectrodens::wordAt(header, 6));
            std::string reply;
            if (header[0] == 1) reply.assign(code == 0x2000 ? identity_length.load() : 1, char(generation));
            EXPECT_EQ(header[1], 0x40);

            const std::lock_guard lock(mutex_);
            // The code is written in hexadecimal, followed by the first byte of the data if there
            // is any. Code 0x3006 with a 2 is recorded as "3006=2".
            requests_ +=
                QString::number(code, 16).toStdString() + (data.empty() ? "" : "=" + std::to_string(data[0])) + ' ';
            // Measured data do not come in the reply. The request only queues them for the thread
            // of port 5001.
            if (code >= 0x6000 && header[0] == 0) bulk_ += measured_;
            // While the instrument is silent, replies pile up here. The first one sent afterwards
            // carries all the late ones in front of it, and the plug-in must not take those for
            // the answer to its new request.
            held_back += std::string(6, 0) + word(int(reply.size())) + reply;
            if (!silent) peer.write(std::exchange(held_back, {}));
        }
    }

    void forward(PRINTERCONNECTION& peer, std::string& waiting)
    {
        while (device_.pause(2ms)) {
            const std::lock_guard lock(mutex_);
            if (!waiting.empty()) peer.write(std::exchange(waiting, {}));
            // This comes in each round, also when nothing was sent, so whoever waits has to look
            // at the string itself, as the predicates in measure() and sendLate() do.
            forwarded_.notify_all();
        }
    }

    std::mutex mutex_;
    std::condition_variable forwarded_;
    std::string requests_, measured_, events_, bulk_;
    NETWORK network_;
    // The last member is destroyed first, while the mutex, the strings and the network that it and
    // its handlers use still exist.
    SCRIPTEDPRINTER device_{network_};
};

}  // namespace

TEST(SpectroDens, followsItsSettingsAndReadsDensities)
{
    HOST host("meter-techkon");
    ASSERT_TRUE(host.open());
    host.gadget("Measurement Illumination Condition").value = 1;
    ENTRY(host, SpectrophotometerSetCustomData)(host.handle, &host.settings());
    EXPECT_EQ(host.readDensities(2, {5, 7, 3, 6}), 0);
    host.close();

    NUMBERS selected;
    for (const SPECTRO_DENSITY& reading : host.densities) selected.push_back(reading.density);
    EXPECT_EQ(selected, (NUMBERS{0.123, 0.335, 0.546, 0.757}));
    // The gadget was changed after the open, so the code 2 from opening is followed by the newly
    // chosen 1.
    EXPECT_EQ(host.recorded("densSetMeasurementCondition", "code"), (NUMBERS{2, 1}));
    EXPECT_EQ(host.recorded("densSetDensityFilter", "code"), NUMBERS{4});
    EXPECT_EQ(host.recorded("densSetMeasurementMode", "code"), (NUMBERS{1, 10}));
}

TEST(SpectroDens, namesTheSettingThatWasRefused)
{
    const std::pair<std::string, std::string> cases[] = {
        {R"("error_after": "densSetMeasurementCondition")", "measurement condition"},
        {R"("error_after": "densSetIlluminant")", "illuminant"},
        {played("densSetObserver", 0), "observer"},
        {R"("error_after": "densSetWhiteReference")", "white reference"},
        {R"("error_after": "densSetDensityFilter")", "density standard"}};
    for (const auto& [data, setting] : cases) {
        HOST host("meter-techkon", data);
        // Some settings are refused on opening and others not before a reading, so either failure
        // counts. Densities are read only if the open succeeded.
        EXPECT_TRUE(!host.open() || host.readDensities(0, {1}) == -1);
        EXPECT_EQ(host.errors, TEXTS{"Error refused while configuring " + setting});
    }
    HOST host("meter-techkon", played("densSetMeasurementCondition", 0));
    EXPECT_TRUE(host.open()) << "an old one has no choice of conditions";
}

TEST(SpectroDens, reportsOnlyWhatWasMeasured)
{
    const SHORTSECONDS seconds(5);
    {
        // The second scan reports 9 patches instead of 10. Strip B is asked for again, and the
        // patches of the bad scan must not appear among the 25.
        HOST host("meter-techkon", played("densScanSampleCount", 9, 2));
        ASSERT_TRUE(host.open());
        EXPECT_EQ(host.readChart(25, 10), 0);
        EXPECT_EQ(host.messages, (TEXTS{"Techkon SpectroDens ready", "Ready for strip A", "Ready for strip B",
                                        "Bad measurement, expected 10 measurements but got 9", "Ready for strip B",
                                        "Ready for strip C"}));
        host.expectPatches(0, 25, 31, 400);
    }
    {
        HOST host("meter-techkon", R"("strips": [5], )" + played("densScanSampleLab", 0));
        ASSERT_TRUE(host.open());
        EXPECT_EQ(host.readChart(3, 0), 0);
        // A scan holds its last patch first, so the chart's first patch is found at index 2.
        EXPECT_EQ(host.recorded("densScanSampleLab", "index"), (NUMBERS{2, 1, 0}));
        // Without a Lab value the reading is kept, and its flags claim the spectrum alone.
        EXPECT_EQ(host.measurements.at(0).flags, SPECTRO_HAS_SPECTRUM);
    }
    {
        HOST host("meter-techkon", played("densSampleLab", 0));
        ASSERT_TRUE(host.open());
        EXPECT_EQ(host.readSpots(1), 0);
        host.expectPatches(1, 2, 31, 400);
    }
    HOST host("meter-techkon", R"("unplug_after": 1, "event_ms": 100)");
    ASSERT_TRUE(host.open());
    EXPECT_EQ(host.readChart(25, 10), -1);
    EXPECT_EQ(host.errors, (TEXTS{"device removed", "There is no Techkon Spectrodens connected"}));
}

TEST(SpectroDens, decodesWholeRecords)
{
    const std::string transfer = transferOf(0, 3);
    EXPECT_EQ(spectrodens::densReadMeasurements(transfer).size(), 3u);
    // Five bytes less take away the tail of four and the last byte of the third record, which then
    // no longer counts.
    EXPECT_EQ(spectrodens::densReadMeasurements(transfer.substr(0, transfer.size() - 5)).size(), 2u);
    // One transfer yields 100 records at most, even if it holds 101.
    EXPECT_EQ(spectrodens::densReadMeasurements(transferOf(0, 101)).size(), 100u);
    // tm counts months from 0 and years from 1900, so 11 and 123 stand for December 2023.
    std::tm christmas{.tm_sec = 59, .tm_min = 30, .tm_hour = 14, .tm_mday = 25, .tm_mon = 11, .tm_year = 123};
    EXPECT_EQ(spectrodens::densReadMeasurements(transfer).at(0).time, std::mktime(&christmas));
}

TEST(SpectroDens, measuresOverTheNetwork)
{
    HOST host("meter-techkon");
    NETWORKINSTRUMENT instrument(host, 3);
    ASSERT_TRUE(host.open());
    EXPECT_EQ(instrument.requests(),
              "2000 2001 3000 9000 2002 2003 3003 3002 3001 3006 3007 3008 300f 300f=2 3006=2 3007=0 3002=2 ");

    // These are taken from the back: a good strip of four, then a transfer without a record, then
    // the remaining three. The empty one causes the error below and a second request for the same
    // strip.
    TEXTS strips{transferOf(4, 3), std::string(12, 0), transferOf(0, 4)};
    // The plug-in calls this from within a reading. Each prompt is answered by a measurement, as
    // if the user had pressed the button at that moment.
    host.on_message = [&](const std::string& text) {
        if (text == "Techkon Spectrodens ready") instrument.measure(0x6000, transferOf(8, 1));
        if (!text.starts_with("Ready for strip")) return;
        // With the strips used up, the next prompt comes from the last readChart below, which has
        // to fail because the instrument goes away in the middle of it.
        if (strips.empty()) return instrument.switchOff();
        instrument.measure(0x6009, strips.back());
        strips.pop_back();
    };
    EXPECT_EQ(host.readChart(7, 4), 0);
    EXPECT_EQ(host.errors, TEXTS{"Bad measurement, expected 3 measurements but got 0"});
    host.expectPatches(0, 7, 31, 400);

    EXPECT_EQ(host.readSpots(1), 0);
    host.expectPatches(8, 9, 31, 400);
    EXPECT_EQ(host.readDensities(1, {1}), 0);
    const SPECTRO_DENSITY reading = host.densities.at(0);
    EXPECT_EQ((NUMBERS{reading.cyan, reading.magenta, reading.yellow, reading.black}),
              (NUMBERS{1.235, -0.013, 0.3, 2}));
    // Three transfers were fetched for two strips, since the empty one had to be repeated. The
    // spot and the density reading fetched one each.
    EXPECT_EQ(instrument.requests(), "3000=27 6009 6009 6009 3000=10 6000 3003=0 3000=1 6000 ");

    EXPECT_EQ(host.readChart(7, 4), -1) << "switched off";
    EXPECT_EQ(host.errors.back(), "There is no Techkon Spectrodens connected");
    // The spot read before must not remain as the result of a chart that failed.
    EXPECT_TRUE(host.measurements.empty());
}

TEST(SpectroDens, staysInStepAfterAStall)
{
    HOST host("meter-techkon");
    NETWORKINSTRUMENT instrument(host, 3);
    ASSERT_TRUE(host.open());

    instrument.silent = true;
    auto read = std::async(std::launch::async, [&] { return host.readSpots(1); });
    // Each call of requests() empties the record, so this sees only what came since the last look.
    // The second condition ends the loop if the reading returns too early.
    while (!instrument.requests().ends_with("3000=10 ") && read.wait_for(2ms) == std::future_status::timeout) {}
    host.abort();
    EXPECT_EQ(read.wait_for(1s), std::future_status::ready);
    // A cancelled reading is no error: it returns 0 and leaves a message.
    ASSERT_EQ(read.get(), 0);
    EXPECT_EQ(host.messages, TEXTS{"Reading cancelled by user"});

    instrument.silent = false;
    // The first 300 bytes are the head, one record and 76 bytes of the next. What arrives is the
    // rest of an old transfer that begins in the middle of a record, and none of it may get into
    // the chart read next.
    instrument.sendLate(transferOf(20, 4).substr(300));
    host.on_message = [&](const std::string& text) {
        if (text == "Ready for strip A") instrument.measure(0x6009, transferOf(0, 4));
    };
    EXPECT_EQ(host.readChart(4, 4), 0);
    host.expectPatches(0, 4, 31, 400);
}

TEST(SpectroDens, opensOnlyAnInstrumentThatAnswersProperly)
{
    HOST host("meter-techkon");
    NETWORKINSTRUMENT instrument(host, 2);
    ASSERT_TRUE(host.open());
    // There is no 300f here, neither read nor written, and yet the settings after it were made.
    EXPECT_TRUE(instrument.requests().ends_with("3008 3006=2 3007=0 3002=2 ")) << "an old one refuses a condition";
    host.close();

    // An identity of 65 bytes is refused, where the usual 20 are accepted.
    instrument.identity_length = 65;
    EXPECT_FALSE(host.open());
    instrument.silent = true;
    const SHORTSECONDS seconds(20);
    EXPECT_FALSE(host.open());
    instrument.switchOff();
    EXPECT_FALSE(host.open());
    EXPECT_EQ(host.errors, TEXTS(3, "There is no Techkon Spectrodens connected"));
}
