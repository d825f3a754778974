#pragma once
// One server manager for each installation, which is the working directory, and display. A later start hands the files
// that it was given to the first one, whose window comes to the front.

#include <QLocalServer>
#include <QStringList>
#include <QWidget>
#include <functional>

namespace manager {

// True: a running server manager has taken the absolute paths, if any, and shows itself.
bool handToRunningManager(const QStringList& files);

// This user's later starts wait for it while it exists, unless another server manager does so already: then it doesn't
// listen.
class OpenDocumentsService : public QLocalServer {
public:
    using OPEN = std::function<void(const QStringList& files)>;

    OpenDocumentsService();
    ~OpenDocumentsService() override;
    void close();
    void serve(QWidget* window, const OPEN& open);  // as long as the window exists
};

}  // namespace manager
