#include "libs/libkx_hplfp/network_printer.h"

#include "kxlib/files/unique_fd.h"
#include "kxlib/plugins/entry.h"
#include "kxlib/threads/makers.h"
#include "libs/libkx_hplfp/sdk.h"

#include <cstdio>
#include <map>
#include <sys/eventfd.h>
#include <thread>
#include <unistd.h>

using namespace std::chrono_literals;

namespace hplfp {
namespace {

constexpr auto grace_after_stop = 200ms;  // a call that is about to end needn't be left behind

std::atomic<int> all_left_behind = 0;

// The SDK can't be torn down while a call is in it, so the process ends without that.
void endAtOnce(int exitcode, void*)
{
    if (all_left_behind == 0) return;
    std::fflush(nullptr);
    ::_exit(exitcode);
}

struct CALL {
    UniqueFd ended{::eventfd(0, EFD_CLOEXEC)};
    std::mutex mutex;
    bool over = false, left_behind = false;
};

}  // namespace

std::shared_ptr<NETWORKPRINTER> NETWORKPRINTER::at(const std::string& address)
{
    static auto* const printers = new std::map<std::string, std::shared_ptr<NETWORKPRINTER>>;
    const std::lock_guard lock(hpLFPSDKlibMutex());
    std::shared_ptr<NETWORKPRINTER>& printer = (*printers)[address];
    if (!printer) printer.reset(new NETWORKPRINTER(address));
    return printer;
}

bool NETWORKPRINTER::run(std::function<void()> call, std::chrono::milliseconds limit, const ABORTFLAG* stop,
                         std::function<void()> undo)
{
    const auto state = std::make_shared<CALL>();
    std::thread([self = shared_from_this(), state, call = std::move(call), undo = std::move(undo)]() mutable {
        const auto guard = [](const std::function<void()>& work) {
            guarded(0, [&] {
                work();
                return 0;
            });
        };
        {
            const std::lock_guard lock(self->calls_);
            guard(call);
            {
                const std::lock_guard ended(state->mutex);
                state->over = true;
            }
            if (state->left_behind && undo) guard(undo);
        }
        call = undo = nullptr;  // whoever waits finds all released that they owned
        if (state->left_behind) {
            --self->left_behind_;
            --all_left_behind;
        }
        ::eventfd_write(state->ended.get(), 1);
    }).detach();

    pollfd ended{state->ended.get(), POLLIN, 0};
    if (KXPoll({&ended, 1}, limit, stop) > 0) return true;
    if (stop && *stop && KXPoll({&ended, 1}, grace_after_stop, nullptr) > 0) return true;
    const std::lock_guard lock(state->mutex);
    if (state->over) return true;
    state->left_behind = true;
    ++left_behind_;
    if (all_left_behind++ == 0) {
        static std::once_flag once;
        std::call_once(once, [] { ::on_exit(endAtOnce, nullptr); });
    }
    return false;
}

unsigned NETWORKPRINTER::open(const char* model)
{
    if (usecount_ == 0)
        if (const unsigned result = hplfpsdk()->getNewPrinter(address_.c_str(), model, &device_)) return result;
    if (!device_) return SDK_ERROR;
    ++usecount_;
    return SDK_OK;
}

void NETWORKPRINTER::close()
{
    if (--usecount_ == 0) hplfpsdk()->discardPrinter(std::exchange(device_, nullptr));
}

}  // namespace hplfp
