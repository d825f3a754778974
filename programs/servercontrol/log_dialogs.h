#pragma once

#include "kxlib/items/job.h"
#include "kxlib/log/log.h"

#include <QStringList>
#include <QWidget>
#include <deque>

namespace manager {

// While it exists, what any thread of this program logs is shown in dialogs, one after the other. A message that is
// logged again while it waits or is being shown gets no further dialog.
class LogDialogs : public QObject {
public:
    explicit LogDialogs(QWidget* window);
    ~LogDialogs() override;

private:
    void show(const QString& text);

    QWidget* const window_;
    std::deque<QString> queue_;  // the first one is being shown
    int listener_ = 0;
};

// While it exists, the caller tells the user itself what this thread logs: it is collected here and gets no dialogs.
class LOGGEDTEXTS {
public:
    explicit LOGGEDTEXTS(int level = LOG_LEVEL_ERROR);  // and what is worse
    ~LOGGEDTEXTS();
    LOGGEDTEXTS(const LOGGEDTEXTS&) = delete;

    const QStringList& texts() const { return texts_; }
    static bool collectsHere();

private:
    QStringList texts_;
    int listener_ = 0;
};

}  // namespace manager
