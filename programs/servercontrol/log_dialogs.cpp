#include "programs/servercontrol/log_dialogs.h"

#include "kxlib/log/log.h"
#include "libs/libfreshen/task.h"
#include "ovclient/ovclient.h"
#include "programs/servercontrol/server_process.h"

namespace manager {

LogDialogs::LogDialogs(QWidget* window) : window_(window)
{
    listener_ = LogErrorAddClient([this](const LOGMESSAGE& message) {
        // The daemon's output and a mail that could not be sent are for the log alone. So is what the update object
        // and its tasks log: it has its own dialogs, and an automatic check must not open one every few minutes.
        if (message.module == relayed_log_source || message.module == "mail" || message.module == "freshen" ||
            freshen::TASK::runsHere())
            return;
        QMetaObject::invokeMethod(
            this, [this, message] { show(message); }, Qt::QueuedConnection);
    });
}

LogDialogs::~LogDialogs() { LogErrorRemoveClient(listener_); }

void LogDialogs::show(const LOGMESSAGE& message)
{
    queue_.push_back(message);
    if (queue_.size() > 1) return;
    for (; !queue_.empty(); queue_.pop_front())
        KXErrorKit::popDialog(window_, QString::fromStdString(queue_.front().routine),
                              QString::fromStdString(queue_.front().text), QMessageBox::Information);
}

}  // namespace manager
