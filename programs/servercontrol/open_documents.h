#pragma once
// A server manager that is started with files hands them to the one that runs already in the same installation, which
// is the working directory.

#include <QLocalServer>
#include <QStringList>
#include <functional>

namespace manager {

// True: a running server manager has taken the absolute paths.
bool handToRunningManager(const QStringList& files);

// Takes files from this user's later starts while it exists, unless another server manager does so already.
class OpenDocumentsService : public QLocalServer {
public:
    explicit OpenDocumentsService(std::function<void(const QStringList& files)> open);

private:
    void receive(QLocalSocket* sender);

    const std::function<void(const QStringList&)> open_;
};

}  // namespace manager
