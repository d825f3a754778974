#include "kxlib/net/budget.h"

#include "kxlib/log/log.h"
#include "kxlib/net/socket.h"
#include "kxlib/threads/pool.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <sys/resource.h>
#include <sys/socket.h>
#include <utility>
#include <vector>

namespace {

using CLOCK = std::chrono::steady_clock;

struct PASSWORDS {
    std::mutex mutex;
    std::map<std::pair<std::string, std::string>, PACE> wrong;  // by address and account
};
PASSWORDS& passwords = *new PASSWORDS;
constexpr double wrong_passwords_at_once = 20, wrong_passwords_an_hour = 360;

}  // namespace

double PACE::now() const
{
    const std::chrono::duration<double, std::ratio<3600>> hours = CLOCK::now() - counted_;
    return std::min(at_once_, left_ + hours.count() * an_hour_);
}

bool PACE::take()
{
    left_ = now();
    counted_ = CLOCK::now();
    if (left_ < 1) return false;
    left_ -= 1;
    return true;
}

bool mayTryPassword(const std::string& address, const std::string& account)
{
    const std::lock_guard lock(passwords.mutex);
    std::erase_if(passwords.wrong, [](const auto& one) { return one.second.full(); });
    const auto wrong = passwords.wrong.find({address, account});
    return wrong == passwords.wrong.end() || !wrong->second.empty();
}

void countWrongPassword(const std::string& address, const std::string& account)
{
    const std::lock_guard lock(passwords.mutex);
    passwords.wrong.try_emplace({address, account}, wrong_passwords_at_once, wrong_passwords_an_hour)
        .first->second.take();
}

bool mayMailOfStrangersJob()
{
    static std::mutex mutex;
    static PACE mails(300, 300);
    const std::lock_guard lock(mutex);
    return mails.take();
}
