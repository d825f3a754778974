/*
 * Runs one work function on a thread of its own, while the window is touched only on the GUI
 * thread, through queued calls. When the work returns, such a call joins the thread, deletes the
 * window and emits ended().
 */
#include "libs/libfreshen/task.h"

#include "kxlib/threads/guarded.h"

namespace freshen {

// Each thread has its own copy, so this is true on the thread of any task.
static thread_local bool is_task_thread = false;

bool TASK::runsHere() { return is_task_thread; }

TASK::TASK(QProgressDialog* window, std::function<void(TASK&)> work) : window_(window)
{
    if (window) connect(window, &QProgressDialog::canceled, this, &TASK::cancel);
    const auto end = [this] {
        thread_.join();
        delete window_;
        Q_EMIT ended();
    };
    thread_ = std::thread([this, work = std::move(work), end] {
        is_task_thread = true;
        guarded(false, [&] { return work(*this), true; });
        QMetaObject::invokeMethod(this, end, Qt::QueuedConnection);
    });
}

TASK::~TASK()
{
    cancel();
    if (thread_.joinable()) thread_.join();
    delete window_;
}

void TASK::cancel()
{
    cancelled_ = true;
    // Wakes a beginStep() that waits for the window. ~TASK() relies on it: while it joins, the GUI
    // thread can't run the queued call that would post.
    shown_.post();
    Q_EMIT cancelled();
}

void TASK::showValue(int value)
{
    const auto show = [this, value] {
        if (window_) window_->setValue(value);
    };
    QMetaObject::invokeMethod(this, show, Qt::QueuedConnection);
}

bool TASK::beginStep(const QString& label, int value, bool last)
{
    if (cancelled_) return false;
    const auto show = [this, label, value, last] {
        if (window_) {
            window_->setLabelText("    " + label);
            window_->setValue(value);
            if (last) window_->setCancelButton(nullptr);
        }
        shown_.post();
    };
    QMetaObject::invokeMethod(this, show, Qt::QueuedConnection);
    shown_.wait();
    return !cancelled_;
}

}  // namespace freshen
