// Statistics of finished jobs as JSON, XML or CSV.
#include "kxlib/log/log.h"
#include "programs/ovserver/web/httpd_answer.h"
#include "programs/ovserver/web/sqldb_jobstats.h"

#include <QString>
#include <QUrlQuery>
#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <memory>
#include <strings.h>

namespace {

constexpr std::string_view document = "jobstats.jobstats.db";
constexpr std::string_view path_begin = "/api/jobstats.";

struct LENGTHUNIT {
    const char* name;
    double per_inch;
};
constexpr LENGTHUNIT units[] = {{"mm", 25.4}, {"in", 1},     {"cm", 2.54},   {"pt", 72},
                                {"pc", 6},    {"m", 0.0254}, {"ft", 1. / 12}};

struct ASKED {
    JOBSTATSFILTER filter;
    std::vector<std::string> columns;
    LENGTHUNIT unit = units[0];
};

ASKED readQuery(const std::string& text)
{
    const QUrlQuery query(QString::fromStdString(text).toCaseFolded());
    const auto value = [&](const char* key) { return query.queryItemValue(key, QUrl::FullyDecoded); };
    const auto number = [&](const char* key, std::int64_t otherwise) {
        bool read = false;
        const unsigned found = value(key).toUInt(&read);
        return read ? found : otherwise;
    };
    ASKED asked{{static_cast<int>(number("jobid", -1)), number("fromdate", 0), number("todate", 0)}};
    const QStringList names = value("columns").split(',');
    asked.columns = JobStatsDB::columns();
    std::vector<std::string> wanted;
    for (const std::string& column : asked.columns)
        if (names.contains(QString::fromStdString(column))) wanted.push_back(column);
    if (!wanted.empty()) asked.columns = wanted;
    const std::string unit = value("units").toStdString();
    for (const LENGTHUNIT& one : units)
        if (unit == one.name) asked.unit = one;
    return asked;
}

// What a format writes in place of a character; nullptr: itself.
using ESCAPES = std::array<const char*, 256>;

// Copies runs of harmless characters at once.
void appendEscaped(std::string& to, std::string_view text, const ESCAPES& escapes)
{
    std::size_t from = 0;
    for (std::size_t i = 0; i < text.size(); ++i)
        if (const char* const other = escapes[static_cast<unsigned char>(text[i])]) {
            to.append(text, from, i - from);
            to += other;
            from = i + 1;
        }
    to.append(text, from);
}

// The answer goes out as text/html, so nothing in it may look like a tag.
const ESCAPES json_escapes = [] {
    static char codes[0x40][8];
    ESCAPES escapes{};
    for (unsigned c = 0; c < 0x40; ++c)
        if (c < 0x20 || c == '<' || c == '>' || c == '&') {
            std::snprintf(codes[c], sizeof codes[c], "\\u%04x", c);
            escapes[c] = codes[c];
        }
    escapes['"'] = "\\\"";
    escapes['\\'] = "\\\\";
    return escapes;
}();
const ESCAPES xml_escapes = [] {
    ESCAPES escapes{};
    std::fill_n(escapes.begin(), 0x20, " ");  // XML has no way to write most of them
    escapes['\t'] = "&#x9;";
    escapes['\n'] = "&#xa;";
    escapes['\r'] = "&#xd;";
    escapes['"'] = "&quot;";
    escapes['&'] = "&amp;";
    escapes['<'] = "&lt;";
    escapes['>'] = "&gt;";
    return escapes;
}();
const ESCAPES csv_escapes = [] {
    ESCAPES escapes{};
    escapes['"'] = "\"\"";
    return escapes;
}();

void appendQuoted(std::string& to, std::string_view text, const ESCAPES& escapes)
{
    to += '"';
    appendEscaped(to, text, escapes);
    to += '"';
}

// A spreadsheet would take a text with such a beginning for a formula.
bool looksLikeFormula(std::string_view text)
{
    return !text.empty() && std::string_view("=+-@\t\r").find(text[0]) != text.npos;
}

void appendCsv(std::string& to, std::string_view text)
{
    if (text.find_first_of(",\"\n\r") == text.npos) to += text;
    else appendQuoted(to, text, csv_escapes);
}

struct ROWS {
    std::vector<std::string> names;  // of the fields; the last may be the unit of the lengths
    std::vector<bool> lengths;
    bool has_unit = false;
    LENGTHUNIT unit;
    SQLSTATEMENT row = {};
    std::size_t columns = 0;   // of a row; its id is behind them
    std::size_t count = 0;     // of the rows so far
    std::int64_t last_id = 0;  // of them
    bool ended = false;

    // Steps to the next row, as long as there is one and the part of the body isn't full.
    bool next(const std::string& part)
    {
        constexpr std::size_t full = 1 << 20;  // bytes
        if (part.size() >= full) return false;
        ended = !row.row();
        if (ended) return false;
        last_id = row.number(static_cast<int>(columns));
        ++count;
        return true;
    }

    // A text, or a number as it is written everywhere. `what` is SQLITE_TEXT, SQLITE_NULL and so on.
    template <class Write> void field(std::size_t at, const Write& write) const
    {
        if (has_unit && at == names.size() - 1) {
            const bool converted = [&] {
                for (std::size_t i = 0; i < lengths.size(); ++i)
                    if (lengths[i] && row.type(static_cast<int>(i)) != SQLITE_NULL) return true;
                return false;
            }();
            write(converted ? SQLITE_TEXT : SQLITE_NULL, converted ? unit.name : "");
            return;
        }
        const int column = static_cast<int>(at), type = row.type(column);
        char digits[32];
        const auto number = [&](auto value) {
            const char* const end = std::to_chars(digits, digits + sizeof digits, value).ptr;
            write(type, std::string_view(digits, static_cast<std::size_t>(end - digits)));
        };
        if (type == SQLITE_INTEGER && !lengths[at]) {
            number(row.number(column));
        } else if (type == SQLITE_FLOAT || type == SQLITE_INTEGER) {
            const double value = lengths[at] ? row.real(column) * unit.per_inch : row.real(column);
            if (std::isfinite(value)) number(value);
            else write(SQLITE_NULL, "");
        } else if (type == SQLITE_NULL) {
            write(type, "");
        } else {  // other programs may have written the file, and any bytes
            const auto bytes = row.bytes(column);
            const std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
            if (isAscii(text)) write(SQLITE_TEXT, text);
            else write(SQLITE_TEXT, validText(text));
        }
    }
};

// Each of these writes the next part of the body.
std::string asJson(ROWS& rows, const std::string& self)
{
    const std::size_t type = rows.names.size();  // a member of each row, beside its fields
    struct MEMBER {
        std::string name;
        std::size_t field;
    };
    std::vector<MEMBER> members;
    for (std::size_t i = 0; i < type; ++i) members.push_back({'"' + rows.names[i] + "\":", i});
    members.push_back({"\"type\":", type});
    std::ranges::sort(members, {}, &MEMBER::name);
    std::string body = rows.count == 0 ? "{\"data\":[" : "";
    while (rows.next(body)) {
        if (rows.count > 1) body += ',';
        char before = '{';
        for (const MEMBER& member : members) {
            (body += std::exchange(before, ',')) += member.name;
            if (member.field == type) ((body += '"') += document) += '"';
            else
                rows.field(member.field, [&](int kind, std::string_view text) {
                    if (kind == SQLITE_TEXT) appendQuoted(body, text, json_escapes);
                    else body += kind == SQLITE_NULL ? "null" : text;
                });
        }
        body += '}';
    }
    if (!rows.ended) return body;
    body += "],\"links\":{\"self\":";
    appendQuoted(body, self, json_escapes);
    body += "}}";
    return body;
}

std::string asXml(ROWS& rows, const std::string& self)
{
    std::string body;
    if (rows.count == 0) {
        body = "<!DOCTYPE " + std::string(document) + ">\n<" + std::string(document) + ">\n <links self=";
        appendQuoted(body, self, xml_escapes);
        body += "/>\n";
    }
    while (rows.next(body)) {
        body += " <record";
        for (std::size_t i = 0; i < rows.names.size(); ++i) {
            ((body += ' ') += rows.names[i]) += '=';
            rows.field(i, [&](int, std::string_view text) { appendQuoted(body, text, xml_escapes); });
        }
        body += "/>\n";
    }
    if (rows.ended) ((body += "</") += document) += ">\n";
    return body;
}

std::string asCsv(ROWS& rows, const std::string&)
{
    constexpr std::string_view byte_order_mark = "\xEF\xBB\xBF";  // without it spreadsheets don't expect UTF-8
    std::string body;
    while (rows.next(body)) {
        if (rows.count == 1)
            for (const std::string& name : rows.names) (body += body.empty() ? byte_order_mark : ",") += name;
        for (std::size_t i = 0; i < rows.names.size(); ++i) {
            body += i ? ',' : '\n';
            rows.field(i, [&](int kind, std::string_view text) {
                if (kind == SQLITE_TEXT && looksLikeFormula(text)) appendCsv(body, '\'' + std::string(text));
                else appendCsv(body, text);
            });
        }
    }
    return body;
}

// The finished jobs in one of the formats. A history may be long and its reader slow, so it is written in parts, and
// between two of them the server can go on with it.
class REPORT {
public:
    using FORMAT = std::string (*)(ROWS& rows, const std::string& self);
    REPORT(ASKED asked, FORMAT format, std::string self)
        : asked_(std::move(asked)), format_(format),
          self_(std::move(self)), rows_{.names = asked_.columns, .unit = asked_.unit, .columns = asked_.columns.size()}
    {
        for (const std::string& name : asked_.columns) rows_.lengths.push_back(name == "width" || name == "height");
        rows_.has_unit = std::ranges::find(rows_.lengths, true) != rows_.lengths.end();
        if (rows_.has_unit) rows_.names.push_back("units");
    }
    bool ended() const { return rows_.ended; }

    // Empty at the end. None: the history can't be read, and what there is would pass for all.
    std::optional<std::string> nextPart()
    {
        if (rows_.ended) return "";
        JobStatsDB history;
        if (!history.open()) return std::nullopt;
        std::optional<std::string> part;
        if (rows_.count > 0 || history.findRows(asked_.filter)) {
            if (rows_.count > 0) asked_.filter.first_id = rows_.last_id + 1;
            rows_.row = history.selectJobStats(asked_.columns, asked_.filter);
            part = format_(rows_, self_);
        }
        if (!part || history.failed()) {
            KXLOG(LOG_LEVEL_ERROR, "Error: text [%s]", history.error().c_str());
            part.reset();
        }
        rows_.row = {};
        return part;
    }

private:
    ASKED asked_;
    const FORMAT format_;
    const std::string self_;
    ROWS rows_;
};

// No page of another origin may read the figures, and none of them runs as a page of ours.
HttpAnswer apiAnswer(const std::string& status, std::string body, const std::string& fields = {},
                     std::function<std::optional<std::string>()> more = {})
{
    return httpdAnswer(status, html_type, std::move(body),
                       "Content-Security-Policy: sandbox\r\nX-Content-Type-Options: nosniff\r\n" + fields,
                       std::move(more));
}

std::string self(const HttpRequest& request)
{
    return validText(request.host.value_or("") + request.path + (request.query ? '?' + *request.query : ""));
}

HttpAnswer apiError(const HttpRequest& request, int status, const std::string& title)
{
    std::string body = "{\"links\":{\"self\":";
    appendQuoted(body, self(request), json_escapes);
    return apiAnswer(std::to_string(status) + ' ' + title, body + "},\"errors\":[{\"status\":\"" +
                                                               std::to_string(status) + "\",\"title\":\"" + title +
                                                               "\"}]}");
}

bool sameNoCase(std::string_view a, std::string_view b)
{
    return a.size() == b.size() && ::strncasecmp(a.data(), b.data(), a.size()) == 0;
}

}  // namespace

HttpAnswer answerApiRequest(const HttpRequest& request)
{
    const auto isOfType = [&](const char* type) { return sameNoCase(*request.content_type, type); };
    if (request.content_type && !isOfType(html_type) && !isOfType("text/html; charset=utf8"))
        return apiError(request, 415, "Unsupported Media Type");
    const std::string_view path = request.path;
    if (!sameNoCase(path.substr(0, path_begin.size()), path_begin)) return apiError(request, 404, "Not Found");
    constexpr std::pair<const char*, REPORT::FORMAT> formats[] = {{"json", asJson}, {"xml", asXml}, {"csv", asCsv}};
    const auto format = std::ranges::find_if(
        formats, [&](const auto& one) { return sameNoCase(path.substr(path_begin.size()), one.first); });
    if (format == std::end(formats)) return apiError(request, 400, "Bad Request");

    const auto report =
        std::make_shared<REPORT>(readQuery(request.query.value_or("")), format->second, "http://" + self(request));
    std::optional<std::string> body = report->nextPart();
    if (!body) return apiError(request, 500, "Internal Server Error");
    // CSV has no way to escape a tag, so a browser is to save it and not to show it.
    const char* const fields = format->second == asCsv ? "Content-Disposition: attachment\r\n" : "";
    if (report->ended()) return apiAnswer("200 OK", std::move(*body), fields);
    return apiAnswer("200 OK", std::move(*body), fields, [report] { return report->nextPart(); });
}
