#pragma once
// For tests of the library: the SDK's stand-in, in a scratch directory with the media libraries of its models.

#include "kxlib/log/log.h"
#include "kxlib/items/job.h"
#include "kxlib/usergui/settings.h"
#include "libs/libkx_hplfp/options.h"
#include "tests/support/standins.h"

#include <fstream>
#include <gmock/gmock.h>

// Waiting takes no time, but moves the clock.
class TESTCLOCK final : public hplfp::CLOCK {
public:
    TIME now() override { return TIME(passed); }
    bool sleep(std::chrono::seconds time, const ABORTFLAG& abort) override
    {
        passed += time;
        if (passed >= stop_at) stop = 1;
        return abort;
    }

    std::chrono::seconds passed{}, stop_at = std::chrono::hours(1);
    ABORTFLAG stop = 0;
};

class Sdk : public testing::Test {
protected:
    static constexpr const char* model = "HP DesignJet Z9dr 44in";
    using CHOICES = std::vector<std::pair<unsigned, std::string>>;

    Sdk()
    {
        std::filesystem::current_path(data.directory);
        std::filesystem::create_directories(folder);
        std::filesystem::copy(KX_TREE / folder, folder);
        play("");
    }
    ~Sdk() override
    {
        LogErrorRemoveClient(listener_);
        std::filesystem::current_path("/");
    }

    // Begins a case with these rows of "play" and further keys, and with an empty log.
    void play(const std::string& rows, const std::string& keys = "")
    {
        data.set("hplfpsdk", R"({"play": [)" + rows + "]" + (keys.empty() ? "" : ", " + keys) + "}");
        logged.clear();
    }
    static std::string failing(const std::string& call, int result, const std::string& more = "")
    {
        return R"({"call": ")" + call + R"(", "result": )" + std::to_string(result) +
               (more.empty() ? "" : ", " + more) + "}";
    }
    std::vector<QJsonObject> calls(const std::string& name) const { return data.calls("hplfpsdk", name); }

    // One of the model's documents as it is installed, with every `from` replaced.
    std::string sample(const std::string& name, const QByteArray& from = "", const QByteArray& to = "") const
    {
        std::ifstream file(KX_TREE / folder / name);
        QByteArray text = QByteArray::fromStdString({std::istreambuf_iterator<char>(file), {}});
        return (from.isEmpty() ? text : text.replace(from, to)).toStdString();
    }
    // The stand-in answers with this from now on.
    void answer(const std::string& name, const std::string& text) const
    {
        std::ofstream(data.directory / name) << text;
    }

    // The model's options after a user has made these choices, one after the other.
    static USERGUI optionsWith(const CHOICES& choices = {})
    {
        const auto printer = hplfp::HPLFPSDKlib::openForOptions(model, "");
        USERGUI options;
        if (!printer) throw std::runtime_error("the stand-in doesn't open");
        hplfp::updateUSERGUI(*printer, options, 0);
        for (const auto& [id, text] : choices) {
            USERGUIGADGET* const gadget = KXUserGuiFindGadget(id, &options);
            if (!gadget || !std::ranges::count(gadget->choices, text)) throw std::runtime_error("not offered: " + text);
            gadget->value = int(std::ranges::find(gadget->choices, text) - gadget->choices.begin());
            hplfp::updateUSERGUI(*printer, options, 0);
        }
        return options;
    }

    // All that the SDK has handed out in this case has been given back.
    void expectNothingOpen() const
    {
        const auto answered = [&](const std::string& name, int result) {
            return std::ranges::count_if(calls(name),
                                         [&](const QJsonObject& call) { return call["result"] == result; });
        };
        EXPECT_EQ(answered("hplfpsdk_init", 0), std::ssize(calls("hplfpsdk_terminate")));
        EXPECT_EQ(answered("hplfpsdk_getNewPrinter", 0), std::ssize(calls("hplfpsdk_discardPrinter")));
        for (const std::string kind : {"Job", "Sol"})
            EXPECT_EQ(answered("IDevice::create" + kind + "PackerUsingRasterConfiguration", 1),
                      std::ssize(calls("IDevice::discard" + kind + "Packer")));
    }

    KITDATA data;
    const std::filesystem::path folder = std::filesystem::path("lib/media/hp") / model;
    std::string logged;

private:
    const int listener_ = LogErrorAddClient([this](const LOGMESSAGE& message) { logged += message.text + '\n'; });
};
