#pragma once
// The settings of a desktop program: one file for each installation, in the user's own configuration directory.

#include <QByteArray>
#include <string>

class KXRegistry {  // sections of keys, held in memory between open and save
public:
    static std::string getregname(const std::string& directory, const std::string& name);
    bool open(const std::string& file);  // a missing file is an empty store; false: unreadable, defaults answer
    int save(const std::string& file);   // 0 or -1
    void purge();

    bool existsNoCreate(const std::string& section) const;
    bool exists(const std::string& section, const std::string& key) const;
    // A key that is missing or unreadable gives the fallback.
    std::string gettext(const std::string& section, const std::string& key, const std::string& fallback = {}) const;
    unsigned long getulong(const std::string& section, const std::string& key, unsigned long fallback = 0) const;
    bool getbool(const std::string& section, const std::string& key, bool fallback = false) const;
    QByteArray getdata(const std::string& section, const std::string& key) const;
    void puttext(const std::string& section, const std::string& key, const std::string& value);
    void putulong(const std::string& section, const std::string& key, unsigned long value);
    void putbool(const std::string& section, const std::string& key, bool value);
    void putdata(const std::string& section, const std::string& key, const QByteArray& value);
};
