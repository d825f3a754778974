#pragma once
// Long work of the update object. It has a thread of its own and one window, which is gone before anything else is
// shown, so no window waits for another.

#include "kxlib/threads/abort.h"

#include <QPointer>
#include <QProgressDialog>
#include <functional>
#include <thread>

namespace freshen {

// The object and its signals belong to the GUI thread.
class TASK : public QObject {
    Q_OBJECT
public:
    // The window, which may be null, becomes the task's.
    TASK(QProgressDialog* window, std::function<void(TASK&)> work);
    ~TASK() override;  // cancels the work and waits for its end

    void cancel();
    bool hasWindow() const { return window_; }

    // The rest is for the work.
    static bool runsHere();  // on the calling thread
    bool isCancelled() const { return cancelled_; }
    void showValue(int value);
    // The window shows a step before it begins. False: the user has cancelled. The last step can't be cancelled.
    bool beginStep(const QString& label, int value, bool last = false);

Q_SIGNALS:
    void cancelled();
    void ended();

private:
    QPointer<QProgressDialog> window_;
    std::atomic<bool> cancelled_ = false;
    KXEVENT shown_;
    std::thread thread_;
};

}  // namespace freshen
