#pragma once
// The settings of a desktop program: one file for each installation, in the user's own configuration directory.
// Sections of keys are held in memory between open and save. Their names may hold any character.

#include <QByteArray>
#include <map>
#include <string>

class KXRegistry {
public:
    // The absolute path of the store of that name that belongs to the directory. The file need not exist.
    static std::string getregname(const std::string& directory, const std::string& name);
    bool open(const std::string& file);  // a missing file is an empty store; false: unreadable, defaults answer
    int save(const std::string& file);   // 0 or -1
    const std::string& file() const { return file_; }  // as given to open; empty before
    // In every section that was written since open, drops the keys that were not.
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

private:
    struct VALUE {
        std::string text;
        bool written = false;
    };
    std::string file_;
    std::map<std::string, std::map<std::string, VALUE>> sections_;
};
