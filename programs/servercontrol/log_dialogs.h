#pragma once

#include "kxlib/items/job.h"

#include <QWidget>
#include <deque>

namespace manager {

// While it exists, what any thread of this program logs is shown in dialogs, one after the other.
class LogDialogs : public QObject {
public:
    explicit LogDialogs(QWidget* window);
    ~LogDialogs() override;

private:
    void show(const LOGMESSAGE& message);

    QWidget* const window_;
    std::deque<LOGMESSAGE> queue_;  // the first one is being shown
    int listener_ = 0;
};

}  // namespace manager
