// The SDK's functions, and its devices.

#include "kits/hplfpsdk/standin.h"

#include "kxlib/files/unique_fd.h"

#include <QXmlStreamReader>
#include <arpa/inet.h>
#include <atomic>
#include <cstring>
#include <fstream>
#include <set>
#include <sys/socket.h>

using namespace HPLFPSDK;
namespace fs = std::filesystem;

namespace standin {

KIT kit("hplfpsdk");

unsigned answer(const std::string& text, unsigned char** buffer, unsigned long* size)
{
    *buffer = new unsigned char[text.size() + 1];
    std::memcpy(*buffer, text.c_str(), text.size() + 1);
    *size = text.size();
    return SUCCESS;
}

namespace {

std::atomic<bool> initialised = false;
std::mutex hosts_mutex;
std::set<std::string> hosts;  // those that have a device

constexpr const char* capabilities_file = "sampleCapabilities.xml";

// This waits for the answer as long as the connection lasts. An empty answer counts as none.
std::optional<std::string> askPrinter(const std::string& host, int port, const std::string& question)
{
    const UniqueFd socket(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_in address{.sin_family = AF_INET, .sin_port = htons(std::uint16_t(port))};
    if (::inet_pton(AF_INET, host.c_str(), &address.sin_addr) != 1 ||
        ::connect(socket.get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0 ||
        ::send(socket.get(), question.data(), question.size(), MSG_NOSIGNAL) != ssize_t(question.size()))
        return std::nullopt;
    std::string answer;
    char piece[4096];
    for (ssize_t size; (size = ::recv(socket.get(), piece, sizeof piece, 0)) > 0;) answer.append(piece, size);
    return answer.empty() ? std::nullopt : std::optional(answer);
}

fs::path modelsDirectory() { return moduleDirectory().parent_path() / "lib/media/hp"; }

class DEVICE final : public IDevice, IMediaManager, IInfoManager {
public:
    DEVICE(std::string host, std::string model) : host(std::move(host)), model_(std::move(model)) {}
    const std::string host;

    unsigned getCapabilities(unsigned char** xml, unsigned long* size) override
    {
        return send("IDevice::getCapabilities", capabilities_file, xml, size);
    }
    IJobPacker* createJobPackerUsingRasterConfiguration(const char* key) override
    {
        return createPacker("IDevice::createJobPackerUsingRasterConfiguration", key, newJobPacker);
    }
    ISolPacker* createSolPackerUsingRasterConfiguration(const char* key) override
    {
        return createPacker("IDevice::createSolPackerUsingRasterConfiguration", key, newSolPacker);
    }
    unsigned discardJobPacker(IJobPacker* packer) override { return discard("IDevice::discardJobPacker", packer); }
    unsigned discardSolPacker(ISolPacker* packer) override { return discard("IDevice::discardSolPacker", packer); }
    IMediaManager* getMediaManager() override { return kit.play("IDevice::getMediaManager") ? nullptr : this; }
    IInfoManager* getInfoManager() override { return kit.play("IDevice::getInfoManager") ? nullptr : this; }

private:
    unsigned getMediaInformation(const char*, unsigned char** xml, unsigned long* size) override
    {
        return send("IMediaManager::getMediaInformation", "sampleMediaInformation.xml", xml, size);
    }
    unsigned getPrinterConfiguration(unsigned char** xml, unsigned long* size) override
    {
        return send("IInfoManager::getPrinterConfiguration", "samplePrinterConfiguration.xml", xml, size);
    }
    unsigned getInkSystemStatus(unsigned char** xml, unsigned long* size) override
    {
        return send("IInfoManager::getInkSystemStatus", "sampleInkSystem.xml", xml, size);
    }
    unsigned getPrinterStatus(unsigned char** xml, unsigned long* size) override
    {
        return send("IInfoManager::getPrinterStatus", "samplePrinterStatus.xml", xml, size);
    }
    unsigned getDrawersStatus(unsigned char** xml, unsigned long* size) override
    {
        return send("IInfoManager::getDrawersStatus", "sampleDrawers.xml", xml, size);
    }
    unsigned getAlertStatus(int, const char*, unsigned char** xml, unsigned long* size) override
    {
        return send("IInfoManager::getAlertStatus", "sampleAlerts.xml", xml, size);
    }

    std::optional<std::string> document(const char* name) const
    {
        if (auto replaced = kit.file(name)) return replaced;
        std::ifstream file(modelsDirectory() / model_ / name, std::ios::binary);
        if (!file) return std::nullopt;
        return std::string(std::istreambuf_iterator<char>(file), {});
    }

    unsigned send(const char* call, const char* name, unsigned char** xml, unsigned long* size) const
    {
        return kit.call(call, {{"host", host.c_str()}}, [&]() -> unsigned {
            const int port = host.empty() || std::string_view(name) == capabilities_file ? 0 : int(number(kit["port"]));
            const std::optional<std::string> text =
                port ? askPrinter(host, port, std::string(name) + '\n') : document(name);
            if (text) return answer(*text, xml, size);
            return port ? CONNECTION_ERROR : FILE_NOT_FOUND;
        });
    }

    // It has no channels when the capabilities don't list the key.
    RASTERCONFIG rasterConfig(const char* key) const
    {
        std::string layout;
        bool inside = false;
        QXmlStreamReader reader(QByteArray::fromStdString(document(capabilities_file).value_or("")));
        while (!reader.atEnd()) {
            if (reader.readNext() != QXmlStreamReader::StartElement) continue;
            if (reader.name() == "Config") inside = reader.attributes().value("key") == key;
            if (reader.name() == "Plane" && inside)
                layout += reader.attributes().value("layout").toUtf8().toStdString();
        }
        RASTERCONFIG config{.key = key};
        for (const char letter : layout)
            if (config.channels.find(letter) == std::string::npos) config.channels += letter;
        if (!layout.empty()) config.bits = unsigned(layout.size() / config.channels.size());
        return config;
    }

    template <class Packer>
    Packer* createPacker(const char* call, const char* key, Packer* (*make)(const RASTERCONFIG&))
    {
        return kit.call(call, {{"key", key}}, [&] {
            const RASTERCONFIG config = rasterConfig(key);
            return config.channels.empty() ? nullptr : make(config);
        });
    }

    static unsigned discard(const char* call, IPacker* packer)
    {
        delete packer;
        return kit.call(call, {}, [] { return SUCCESS; });
    }

    const std::string model_;
};

}  // namespace
}  // namespace standin

using namespace standin;

STANDIN_EXPORT void hplfpsdk_setLogLevel(int level)
{
    kit.reload();
    kit.record("hplfpsdk_setLogLevel", {{"level", level}});
}

STANDIN_EXPORT unsigned hplfpsdk_init(const char* log_file)
{
    kit.reload();
    return kit.call("hplfpsdk_init", {{"logFile", log_file}}, []() -> unsigned {
        initialised = true;
        return SUCCESS;
    });
}

STANDIN_EXPORT void hplfpsdk_terminate()
{
    kit.call("hplfpsdk_terminate", {}, [] { initialised = false; });
}

STANDIN_EXPORT unsigned hplfpsdk_getNewPrinter(const char* host, const char* model, IDevice** device)
{
    kit.reload();  // a loaded driver keeps the SDK initialised from one job to the next
    return kit.call("hplfpsdk_getNewPrinter", {{"host", host}, {"model", model}}, [&]() -> unsigned {
        std::error_code error;
        if (!initialised) return NOT_INITIALISED;
        if (!fs::exists(modelsDirectory() / model / capabilities_file, error)) return UNKNOWN_MODEL;
        const std::lock_guard lock(hosts_mutex);
        if (*host && !hosts.insert(host).second) return DEVICE_EXISTS;
        *device = new DEVICE(host, model);
        return SUCCESS;
    });
}

STANDIN_EXPORT unsigned hplfpsdk_discardPrinter(IDevice* device)
{
    const std::unique_ptr<DEVICE> ours(static_cast<DEVICE*>(device));
    const std::lock_guard lock(hosts_mutex);
    hosts.erase(ours->host);
    kit.record("hplfpsdk_discardPrinter", {{"host", ours->host.c_str()}});
    return SUCCESS;
}

STANDIN_EXPORT unsigned hplfpsdk_getSupportedPrinterModels(unsigned char** xml, unsigned long* size)
{
    return kit.call("hplfpsdk_getSupportedPrinterModels", {}, [&] {
        std::string text = "<PrinterModels>\n";
        std::error_code error;
        for (const fs::directory_entry& model : fs::directory_iterator(modelsDirectory(), error))
            if (fs::exists(model.path() / capabilities_file, error))
                text +=
                    " <Model>" + QString(model.path().filename().c_str()).toHtmlEscaped().toStdString() + "</Model>\n";
        return answer(text + "</PrinterModels>\n", xml, size);
    });
}

STANDIN_EXPORT void hplfpsdk_deleteBuffer(unsigned char** buffer)
{
    delete[] std::exchange(*buffer, nullptr);
    kit.record("hplfpsdk_deleteBuffer", {});
}
