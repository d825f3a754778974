#pragma once
// The one way in which the library talks to the network.

#include <QDateTime>
#include <QNetworkReply>
#include <QUrl>
#include <chrono>

namespace freshen {

class TASK;

// What the transfers of one task share. The pointers are borrowed for the call.
struct CHANNEL {
    QNetworkAccessManager* manager = nullptr;  // null: one of the transfer's own
    TASK* task = nullptr;                      // shows percent, and cancels
    QString user_agent;
    QString proxy_user, proxy_password;
    std::chrono::milliseconds silence = std::chrono::seconds(30);  // so long without a byte is a time-out
};

struct REQUEST {
    QUrl url;
    bool head_only = false;  // follows no redirection either
    QDateTime if_modified_since;
    QIODevice* sink = nullptr;  // takes the body as it arrives; null: the answer holds it, 16 MiB at most
};

struct ANSWER {
    enum { COMPLETE, NOT_MODIFIED, CANCELLED, NETWORK_ERROR, NOT_STORED } outcome = NETWORK_ERROR;
    QNetworkReply::NetworkError error = QNetworkReply::NoError;  // of NETWORK_ERROR
    int http_status = 0;                                         // of the service's refusal, if that is the error
    QByteArray body;
    QDateTime last_modified;
};

// It waits in an event loop of its own, so it belongs on a task's thread.
ANSWER transfer(const REQUEST& request, const CHANNEL& channel);

// The update_service of the configuration, without a closing slash. Empty when it is unset or not an https address.
QString serviceAddress();

}  // namespace freshen
