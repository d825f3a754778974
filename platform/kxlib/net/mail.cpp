/*
 * Sends one plain-text mail by SMTP through libcurl. mailSend() puts both addresses into brackets,
 * builds the whole message in memory, and lets libcurl fetch it piece by piece through give().
 * Sender, recipient and subject lose their control characters first, as a line end in one of them
 * would start a new header line. After a failed transfer the server's last reply code decides
 * between the two error results.
 */
#include "kxlib/net/mail.h"

#include "kxlib/log/log.h"
#include "kxlib/net/transfer.h"
#include "kxlib/system/random.h"

#include <algorithm>
#include <QByteArray>
#include <QDateTime>
#include <cstring>
#include <string_view>
#include <sys/socket.h>

namespace {

bool isAscii(std::string_view text)
{
    // The bytes are taken as unsigned, since a signed char is never 0x80 or more.
    return std::ranges::none_of(text, [](unsigned char c) { return c >= 0x80; });
}

std::string base64(std::string_view text)
{
    // fromRawData() doesn't copy, so the bytes of `text` have to last until toBase64() is done.
    return QByteArray::fromRawData(text.data(), static_cast<int>(text.size())).toBase64().toStdString();
}

// An address for a header or an envelope: nothing in it ends either. Of "Name <address>" the address.
std::string address(const std::string& text)
{
    std::string plain = withoutControls(text);
    // The last "<" counts. Brackets and spaces still in the rest go next, so "a@b" and "Name
    // <a@b>" both end as "<a@b>".
    if (const std::size_t name_end = plain.rfind('<'); name_end != plain.npos) plain.erase(0, name_end);
    std::erase_if(plain, [](char c) { return c == '<' || c == '>' || c == ' '; });
    return '<' + plain + '>';
}

// What the mail says it is, whatever bytes a job's name holds.
std::string asUtf8(const std::string& text)
{
    // fromUtf8() puts a replacement character where bytes aren't valid UTF-8.
    return QString::fromUtf8(text.data(), static_cast<int>(text.size())).toStdString();
}

// Encoded words, cut between characters, on lines of at most 76. A text that only looks like one is encoded, too.
std::string subjectLine(const std::string& subject)
{
    const std::string text = asUtf8(withoutControls(subject));
    // 900 leaves room for the header's name within the 998 characters that a mail line may have.
    if (isAscii(text) && text.size() <= 900 && text.find("=?") == text.npos) return text;
    std::string line;
    for (std::size_t from = 0; from < text.size();) {
        // 39 bytes are 52 characters in base64, without padding; with 12 for the frame and 9 for
        // "Subject: " the first line has 73.
        std::size_t size = std::min<std::size_t>(39, text.size() - from);
        // A byte 10xxxxxx continues a character, so the cut moves back to that character's first
        // byte: a two-byte one at 38 and 39 gives a size of 38. At least one byte is taken, or the
        // outer loop would never end.
        while (from + size < text.size() && size > 1 && (static_cast<unsigned char>(text[from + size]) & 0xc0) == 0x80)
            --size;
        line += (from ? "\r\n =?UTF-8?B?" : "=?UTF-8?B?") + base64(std::string_view(text).substr(from, size)) + "?=";
        from += size;
    }
    return line;
}

std::string bodyLines(const std::string& body)
{
    std::string text;
    // Lines of a mail's text end in CR LF. This has to happen before the coding, which hides the
    // text's own line ends from the servers on the way.
    for (const char c : asUtf8(body)) text += c == '\n' ? std::string_view("\r\n") : std::string_view(&c, 1);
    const std::string coded = base64(text);
    std::string lines;
    for (std::size_t from = 0; from < coded.size(); from += 76) lines += coded.substr(from, 76) + "\r\n";
    return lines;
}

std::string message(const std::string& sender, const std::string& recipient, const std::string& subject,
                    const std::string& body)
{
    // `sender` is in brackets already, so what starts at its "@" also closes the Message-ID: from
    // "<a@b>" comes "@b>".
    const std::size_t at = sender.rfind('@');
    return "Date: " + QDateTime::currentDateTime().toString(Qt::RFC2822Date).toStdString() + "\r\nFrom: " + sender +
           "\r\nTo: " + recipient + "\r\nSubject: " + subjectLine(subject) + "\r\nMessage-ID: <" + KX_UUIDgen() +
           (at == sender.npos ? "@localhost>" : sender.substr(at)) +
           "\r\nMIME-Version: 1.0\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: base64\r\n\r\n" +
           bodyLines(body);
}

std::size_t give(char* to, std::size_t size, std::size_t count, void* left)
{
    std::string_view& text = *static_cast<std::string_view*>(left);
    const std::size_t part = std::min(size * count, text.size());
    std::memcpy(to, text.data(), part);
    // What is left shrinks with each call; when nothing is left, the 0 returned tells libcurl that
    // the mail is complete.
    text.remove_prefix(part);
    return part;
}

int isAborted(void* abort, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
{
    // Anything but 0 makes libcurl break the transfer off.
    return *static_cast<const ABORTFLAG*>(abort) != 0;
}

}  // namespace

int mailSend(const std::string& server, const std::string& sender, const std::string& recipient,
             const std::string& subject, const std::string& body, const ABORTFLAG* abort)
{
    // Stands before the handle, so that it is destroyed after it: libcurl may write here as long
    // as the handle exists.
    char reason[CURL_ERROR_SIZE] = "";  // it has the mail server's answer, where that refuses
    const CURLHANDLE handle = newTransfer("smtp");
    if (!handle) return -1;
    const std::string from = address(sender), to = address(recipient), text = message(from, to, subject, body);
    // Only points into `text`, which therefore has to outlive the transfer.
    std::string_view left = text;
    const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> recipients(curl_slist_append(nullptr, to.c_str()),
                                                                                 curl_slist_free_all);
    // libcurl copies a string given as an option, so this temporary may go; the list of recipients
    // isn't copied and has to stay.
    curl_easy_setopt(handle.get(), CURLOPT_URL, urlOf("smtp", server).c_str());
    curl_easy_setopt(handle.get(), CURLOPT_TIMEOUT, 30L);
    curl_easy_setopt(handle.get(), CURLOPT_ERRORBUFFER, reason);
    curl_easy_setopt(handle.get(), CURLOPT_MAIL_FROM, from.c_str());
    curl_easy_setopt(handle.get(), CURLOPT_MAIL_RCPT, recipients.get());
    curl_easy_setopt(handle.get(), CURLOPT_READFUNCTION, give);
    curl_easy_setopt(handle.get(), CURLOPT_READDATA, &left);
    curl_easy_setopt(handle.get(), CURLOPT_UPLOAD, 1L);
    if (abort) {
        // Without this, libcurl wouldn't call the progress function, and an abort would go
        // unnoticed.
        curl_easy_setopt(handle.get(), CURLOPT_NOPROGRESS, 0L);
        curl_easy_setopt(handle.get(), CURLOPT_XFERINFOFUNCTION, isAborted);
        curl_easy_setopt(handle.get(), CURLOPT_XFERINFODATA, const_cast<ABORTFLAG*>(abort));
    }
    const CURLcode result = curl_easy_perform(handle.get());
    if (result == CURLE_OK) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Cannot send mail to %s through %s: %s", recipient.c_str(), server.c_str(),
          *reason ? reason : curl_easy_strerror(result));
    // The handle would say good-bye, and wait for the answer of a server that may hang.
    curl_socket_t socket = CURL_SOCKET_BAD;
    curl_easy_getinfo(handle.get(), CURLINFO_ACTIVESOCKET, &socket);
    if (socket != CURL_SOCKET_BAD) ::shutdown(socket, SHUT_RDWR);
    long answer = 0;
    curl_easy_getinfo(handle.get(), CURLINFO_RESPONSE_CODE, &answer);
    const bool may_have_arrived = answer == 354;  // the server has asked for the text, and said nothing since
    // A 550 gives -2, whereas a 451, or a 0 when no reply came, gives -1.
    return answer >= 500 || may_have_arrived ? -2 : -1;
}
