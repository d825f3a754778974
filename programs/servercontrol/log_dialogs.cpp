#include "programs/servercontrol/log_dialogs.h"

#include "libs/libfreshen/task.h"
#include "ovclient/ovclient.h"
#include "programs/servercontrol/server_process.h"

#include <algorithm>

namespace manager {

LogDialogs::LogDialogs(QWidget* window) : window_(window)
{
    listener_ = LogErrorAddClient([this](const LOGMESSAGE& message) {
        // The daemon's output and a mail that could not be sent are for the log alone. So is what the update object
        // and its tasks log: it has its own dialogs, and an automatic check must not open one every few minutes.
        if (message.module == relayed_log_source || message.module == "mail" || message.module == "freshen" ||
            freshen::TASK::runsHere() || LOGGEDTEXTS::collectsHere())
            return;
        QMetaObject::invokeMethod(
            this, [this, text = QString::fromStdString(message.text)] { show(text); }, Qt::QueuedConnection);
    });
}

LogDialogs::~LogDialogs() { LogErrorRemoveClient(listener_); }

void LogDialogs::show(const QString& text)
{
    if (std::ranges::find(queue_, text) != queue_.end()) return;
    queue_.push_back(text);
    if (queue_.size() > 1) return;
    for (; !queue_.empty(); queue_.pop_front())
        KXErrorKit::popDialog(window_, queue_.front(), QMessageBox::Information);
}

static thread_local const LOGGEDTEXTS* collector = nullptr;

LOGGEDTEXTS::LOGGEDTEXTS(int level)
{
    collector = this;
    listener_ = LogErrorAddClient([this, level](const LOGMESSAGE& message) {
        if (collector == this && message.level <= level) texts_ << QString::fromStdString(message.text);
    });
}

LOGGEDTEXTS::~LOGGEDTEXTS()
{
    LogErrorRemoveClient(listener_);
    collector = nullptr;
}

bool LOGGEDTEXTS::collectsHere() { return collector; }

}  // namespace manager
