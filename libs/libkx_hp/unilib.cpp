/*
 * Asks a printer for its media or a calibration through UniLib, which does its input and output
 * through the cbIO functions on our own sockets. A CONTEXT lives for one request and sets the
 * thread's abort flag for those callbacks, so a thread can have only one at a time. For media, the
 * printer's counter is compared with the one in a file; if they differ, the media go to
 * supplyMedia(), and the counter is stored last.
 */
#include "libs/libkx_hp/unilib.h"

#include "libs/libkx_hp/supplied_media.h"

#include "kits/unilib/unilib.h"
#include "kxlib/files/content.h"
#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"

#include <QByteArray>
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <optional>

namespace hpraster {
namespace {

using namespace std::chrono_literals;

// UniLib's convention, in which 1 is success; the public functions below return 0 for it.
constexpr int success = 1, failure = 0, no_connection = -200;
constexpr int stream_socket = 1;
constexpr auto longest_connect = 10s, longest_transfer = 5s;
constexpr const char* counter_directory = "lib/media/hp";
constexpr const char *unilib_module = "UniLib, Frameworks/libunilib.so",
                     *raster_library_module = "raster library, Frameworks/libhpldrlgl.so";

// The callbacks get nothing of ours but the socket, so the flag of the thread's open context stands here.
thread_local const ABORTFLAG* abort_of_context = nullptr;

// The handle is the socket's number itself, cast to a pointer, so there is nothing to allocate or
// free.
int socketOf(void* handle) { return int(reinterpret_cast<std::intptr_t>(handle)); }
void* handleOf(int socket) { return reinterpret_cast<void*>(std::intptr_t{socket}); }

// The time asked for is capped: 30 seconds become 10, while 4 stay 4. After a failure the handle
// holds -1.
int cbIO_Open(void** handle, const char* host, int port, int seconds, int, int)
{
    const auto time = std::min(std::chrono::seconds(seconds), longest_connect);
    const int socket = KX_connect(host, unsigned(port), stream_socket, time, abort_of_context);
    *handle = handleOf(std::max(socket, -1));
    return socket < 0 ? no_connection : success;
}

int cbIO_Close(void** handle)
{
    int socket = socketOf(*handle);
    KX_closesocket(socket);
    *handle = handleOf(socket);
    return success;
}

int cbIO_Send(void* handle, const void* data, int, unsigned length)
{
    return KX_send(socketOf(handle), data, length, longest_transfer, abort_of_context) == 0 ? success : failure;
}

int cbIO_Recv(void* handle, void* buffer, unsigned size, unsigned* received)
{
    // A connection closed by the printer is a success with 0 bytes, which tells the end of the
    // data from a timeout or an error.
    const int result = KX_recv(socketOf(handle), buffer, size, longest_transfer, abort_of_context);
    *received = unsigned(std::max(result, 0));
    return result > 0 || result == KX_CLOSED ? success : failure;
}

// UniLib's line to one printer. Its questions answer nothing when they fail.
class CONTEXT {
public:
    CONTEXT(const UnilibKit& kit, const std::string& address, const std::string& model, const ABORTFLAG* abort)
        : kit_(kit)
    {
        // Set before the context is created, as that may already call the callbacks. After a
        // failure context_ is null, which the destructor and the bool operator rely on.
        abort_of_context = abort;
        if (kit.createContext(address.c_str(), model.c_str(), "en-US", cbIO_Open, cbIO_Close, cbIO_Send, cbIO_Recv,
                              &context_) != success)
            context_ = nullptr;
        if (!context_)
            KXLOG(LOG_LEVEL_ERROR, "Failed to create context for host %s, product %s", address.c_str(), model.c_str());
    }
    ~CONTEXT()
    {
        // The context goes first, while the callbacks can still see the abort flag.
        if (context_) kit_.deleteContext(&context_);
        abort_of_context = nullptr;
    }
    // A copy would delete the same context twice.
    CONTEXT(const CONTEXT&) = delete;
    explicit operator bool() const { return context_; }

    std::optional<std::string> mediaCounter() { return ask(kit_.getMediaInformationCounter); }
    std::optional<std::string> mediaInformation() { return ask(kit_.getMediaInformation, nullptr); }
    std::optional<std::string> calibrate(const char* type) { return ask(kit_.triggerCalibration, type); }

private:
    // Puts the question's own arguments between the context and the two results. The answer is
    // copied by its length, so it can contain NULs, and UniLib's buffer is given back. A null
    // buffer is an empty answer, unlike nullopt, which is a failure.
    template <class Question, class... Arguments>
    std::optional<std::string> ask(Question question, Arguments... arguments)
    {
        void* buffer = nullptr;
        unsigned length = 0;
        if (question(context_, arguments..., &buffer, &length) != success) return std::nullopt;
        std::string answer = buffer ? std::string(static_cast<const char*>(buffer), length) : std::string();
        kit_.deleteBuffer(&buffer);
        return answer;
    }

    const UnilibKit& kit_;
    void* context_ = nullptr;
};

bool isSet(const ABORTFLAG* abort) { return abort && *abort; }

std::string counterPath(const std::string& address)
{
    // Slashes are encoded, so the file stays in its directory; colons are kept, while '_' and '~'
    // are encoded too. A leading dot is replaced as well: "../x" becomes "..%2Fx" and then
    // "%2E.%2Fx".
    QByteArray name = QByteArray::fromStdString(address).toPercentEncoding(":", "_~");
    if (name.startsWith('.')) name.replace(0, 1, "%2E");
    return std::string(counter_directory) + '/' + name.toStdString() + ".counter";
}

bool isStoredCounter(const std::string& path, const std::string& counter)
{
    // A missing file reads as an empty string. That never equals a counter, which has at least the
    // space before the printer's name.
    std::string stored;
    std::ifstream file(path, std::ios::binary);
    std::getline(file, stored, '\0');
    return stored == counter;
}

}  // namespace

int hpGetUniLibData(const std::string& address, const std::string& model, const std::string& printer,
                    const ABORTFLAG* abort)
{
    const UnilibKit* const kit = unilib();
    const HpldrlglKit* const library = hpldrlgl();
    if (!kit || !library) {
        KXLOG(LOG_LEVEL_ERROR, "HP's %s, is missing", kit ? raster_library_module : unilib_module);
        return -1;
    }
    std::error_code error;
    std::filesystem::create_directories(counter_directory, error);
    if (error) {
        KXLOG(LOG_LEVEL_ERROR, "Could not create directory %s", counter_directory);
        return -1;
    }
    CONTEXT line(*kit, address, model, abort);
    if (!line) return -1;
    // An abort is not an error: the caller gets 0 and nothing is stored.
    if (isSet(abort)) return 0;

    const std::string path = counterPath(address), printer_name = addressAsFileName(address);
    std::optional<std::string> counter = line.mediaCounter();
    // The counter may be missing just because of the abort, which must not lead to a request for
    // the media.
    if (isSet(abort)) return 0;
    // A counter "18" of printer "SN1" is kept as "18 SN1", so another printer at the same address
    // doesn't pass for this one.
    if (counter) counter = counter->c_str() + (' ' + printer);  // a NUL ends the counter
    // Without a counter the media are fetched each time, and also when the printer's own media
    // file has gone.
    if (!counter || !isStoredCounter(path, *counter) ||
        !std::filesystem::exists(papersOf(model, printer_name).of_printer, error)) {
        const std::optional<std::string> media = line.mediaInformation();
        if (!media && !isSet(abort)) KXLOG(LOG_LEVEL_WARNING, "Cannot fetch the media of host %s", address.c_str());
        if (!media || supplyMedia(*library, model, printer_name, *media) != 0) return -1;
    }
    // Written only after the media were accepted and stored. After a failure the old counter
    // remains, so the next call fetches again.
    return counter ? KXReplaceFile(path, *counter) : 0;
}

bool hpHasUniLib() { return unilib() != nullptr; }

int hpUniLibTriggerCalibration(const std::string& address, const std::string& model, const char* type,
                               const ABORTFLAG* abort)
{
    const UnilibKit* const kit = unilib();
    if (!kit) {
        KXLOG(LOG_LEVEL_ERROR, "Calibrating the %s needs HP's %s", model.c_str(), unilib_module);
        return -1;
    }
    CONTEXT printer(*kit, address, model, abort);
    if (!printer) return -1;
    if (isSet(abort) || printer.calibrate(type)) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Failed to trigger calibration for host %s, product %s", address.c_str(), model.c_str());
    return -1;
}

}  // namespace hpraster
