/*
 * Keeps settings as text in nested maps, section then key, and moves them to and from an INI file
 * through QSettings. open replaces what is in memory with the file's content, the typed getters
 * and putters convert from and to that text, and save writes everything back. Each put marks its
 * key as written; purge goes by these marks, so it belongs after the puts and before save.
 */
#include "kxapp/registry.h"

#include "kxapp/files.h"

#include <QSettings>
#include <QStandardPaths>
#include <algorithm>
#include <charconv>

namespace {

// QSettings takes slashes and backslashes for separators of groups.
QString encoded(const std::string& name) { return QByteArray::fromStdString(name).toPercentEncoding(" "); }
// Undoes encoded. The name a/b is stored as a%2Fb, so a plain slash in a stored key can only be a
// separator.
std::string decoded(const QString& name) { return QByteArray::fromPercentEncoding(name.toUtf8()).toStdString(); }

}  // namespace

std::string KXRegistry::getregname(const std::string& directory, const std::string& name)
{
    const std::string settings = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation).toStdString();
    return settings + "/orvane/" + name + '-' + KXDir::shortDigest(directory) + ".conf";
}

bool KXRegistry::open(const std::string& file)
{
    file_ = file;
    sections_.clear();
    QSettings settings(QString::fromStdString(file), QSettings::IniFormat);
    settings.setIniCodec("UTF-8");
    const QStringList keys = settings.allKeys();
    if (settings.status() != QSettings::NoError) return false;
    // The last slash parts the section from the key; a key without a slash lands in the section
    // with the empty name.
    for (const QString& key : keys)
        sections_[decoded(key.section('/', 0, -2))][decoded(key.section('/', -1))].text =
            settings.value(key).toString().toStdString();
    return true;
}

int KXRegistry::save(const std::string& file)
{
    QSettings settings(QString::fromStdString(file), QSettings::IniFormat);
    settings.setIniCodec("UTF-8");
    // Without this, keys that purge dropped from memory would survive in the file.
    settings.clear();
    for (const auto& [section, values] : sections_)
        for (const auto& [key, value] : values)
            settings.setValue(encoded(section) + '/' + encoded(key), QString::fromStdString(value.text));
    settings.sync();
    return settings.isWritable() && settings.status() != QSettings::AccessError ? 0 : -1;
}

void KXRegistry::purge()
{
    const auto written = [](const auto& entry) { return entry.second.written; };
    // If old was read from the file and new was put since, old goes. A section whose keys were
    // only read stays whole.
    for (auto& [section, values] : sections_)
        if (std::ranges::any_of(values, written)) std::erase_if(values, std::not_fn(written));
}

bool KXRegistry::existsNoCreate(const std::string& section) const { return sections_.contains(section); }

bool KXRegistry::exists(const std::string& section, const std::string& key) const
{
    return existsNoCreate(section) && sections_.at(section).contains(key);
}

std::string KXRegistry::gettext(const std::string& section, const std::string& key, const std::string& fallback) const
{
    return exists(section, key) ? sections_.at(section).at(key).text : fallback;
}

unsigned long KXRegistry::getulong(const std::string& section, const std::string& key, unsigned long fallback) const
{
    const std::string text = gettext(section, key);
    unsigned long value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The number must end at the string's closing null, so 12x gives the fallback, as do an empty
    // text, a minus sign and a number too large for the type.
    return error == std::errc() && *end == '\0' ? value : fallback;
}

bool KXRegistry::getbool(const std::string& section, const std::string& key, bool fallback) const
{
    const std::string text = gettext(section, key);
    return text == "true" || (text != "false" && fallback);
}

QByteArray KXRegistry::getdata(const std::string& section, const std::string& key) const
{
    return QByteArray::fromBase64(QByteArray::fromStdString(gettext(section, key)));
}

void KXRegistry::puttext(const std::string& section, const std::string& key, const std::string& value)
{
    // The mark is set even when the text is the same as before, so that purge keeps the key.
    sections_[section][key] = {.text = value, .written = true};
}

void KXRegistry::putulong(const std::string& section, const std::string& key, unsigned long value)
{
    puttext(section, key, std::to_string(value));
}

void KXRegistry::putbool(const std::string& section, const std::string& key, bool value)
{
    puttext(section, key, value ? "true" : "false");
}

void KXRegistry::putdata(const std::string& section, const std::string& key, const QByteArray& value)
{
    puttext(section, key, value.toBase64().toStdString());
}
