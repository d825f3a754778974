/*
 * Reads a model's XML library, or the record that a driver's options carry, into one document and
 * points at the paper list that the queries use. Whatever is opened passes through useDocument,
 * which drops former selections; the list is picked by serial number or, without one, merged from
 * those of several printers. save works without an object: it loads the file afresh, swaps one
 * printer's list and replaces the file, under the mutex that openfile takes too. A medium is
 * chosen after opening and after setSerialNumber, because both can rebuild the elements that the
 * pointers refer to.
 */
#include "libs/libkx_canon/ivec/medialib.h"

#include "kxlib/files/content.h"
#include "kxlib/files/files.h"
#include "kxlib/log/log.h"
#include "kxlib/output/page_data.h"
#include "kxlib/store/store.h"
#include "kxlib/threads/makers.h"
#include "kxlib/usergui/options.h"
#include "libs/libkx_canon/ivec/command.h"

#include <QByteArray>
#include <ctime>
#include <filesystem>
#include <optional>
#include <set>
#include <sys/stat.h>

namespace canon {

namespace {

constexpr const char* any_printer = "Any";
constexpr const char* list_name = "papertype_info_list";
constexpr const char* place_name = "printer";  // its serial number, and the address at which it has answered

// The root of a library file, which is the missing element if the file isn't there or doesn't parse. Nothing if the
// file can't be read. The caller holds the library's mutex.
std::optional<XMLELEMENT> load(const std::string& path)
{
    std::error_code unreadable;
    // If the check itself fails, as in a directory that may not be searched, the read decides.
    // save must not take such a file for a missing one and overwrite other printers' lists.
    if (!std::filesystem::exists(path, unreadable) && !unreadable) return XMLELEMENT{};
    const std::optional<std::string> bytes = KXReadFile(path);
    if (!bytes) return std::nullopt;
    XMLELEMENT root = KXXmlRead(*bytes);
    if (!root) KXLOG(LOG_LEVEL_ERROR, "Error while parsing XML data from %s", path.c_str());
    return root;
}

}  // namespace

std::string IVECMedialib::medialibPath(const std::string& model)
{
    return isPlainFileName(model) ? MEDIA_DIRECTORY + ('/' + model) + "/medialib.xml" : "";
}

void IVECMedialib::useDocument(XMLELEMENT root)
{
    document = std::move(root);
    selectPapertypeInfoList();
    // These may point into the elements that the assignment above has replaced.
    currentMedia = currentPrintquality = &none;
    updatedTime = 0;
}

void IVECMedialib::selectPapertypeInfoList()
{
    paperInfoList = &findPapertypeInfoList(currentSerialNumber);
    auto lists = document.all(list_name);
    if (!currentSerialNumber.empty() || std::ranges::distance(lists) < 2) return;
    // The first list is copied whole and gains from the later ones the entries whose element name
    // and id are new. If one printer has only a hidden_papertype 7 and the next a full record 7,
    // both stay, since their names differ.
    allMedia = *paperInfoList;
    std::set<std::string> known;  // what one printer hides, another may offer
    for (const XMLELEMENT& media : allMedia.children) known.insert(media.name + media.attribute("id"));
    for (const XMLELEMENT& list : lists)
        for (const XMLELEMENT& media : list.children)
            if (known.insert(media.name + media.attribute("id")).second) allMedia.append(media);
    paperInfoList = &allMedia;
}

int IVECMedialib::openfile(const std::string& installed)
{
    const std::string path = KXPageDataPath(installed);
    const std::lock_guard lock(canonlibMutex());
    useDocument(load(path).value_or(XMLELEMENT{}));
    // The time is read under the same lock as the content, so save can't swap the file in between.
    // It stays 0, as useDocument has set it, if nothing was parsed.
    if (struct stat facts; document && ::stat(path.c_str(), &facts) == 0) updatedTime = facts.st_mtime;
    return hasMedia() ? 0 : -1;
}

int IVECMedialib::open(const std::string& model)
{
    return openfile(model.find(MEDIA_DIRECTORY) != model.npos ? model : medialibPath(model));
}

int IVECMedialib::open(const USERGUI* options, const std::string& model)
{
    loadABWP(options);
    setSerialNumber(optionText(options, IVEC_GADGET_SERIALNUMBER));
    const std::string record = optionText(options, IVEC_GADGET_PRINTMODE);
    if (record.empty()) return open(model);
    // The record's root is a papertype_info_list, which serves as the selected list itself. A
    // record that can't be parsed fails here, without a try at the model's file.
    useDocument(KXXmlRead(QByteArray::fromBase64(QByteArray::fromStdString(record)).toStdString()));
    return document ? 0 : -1;
}

int IVECMedialib::open(KXKEY_ELEMENT options_key, const std::string& model)
{
    if (options_key.high == 0 || options_key.low == 0) return -1;
    const auto stored = KXPeekDBItemUsingKey(options_key, TYPE_USERGUI);
    return open(stored ? stored->get<TYPE_USERGUI>() : nullptr, model);
}

void IVECMedialib::loadABWP(const USERGUI* options)
{
    toneX = optionValue(options, IVEC_GADGET_TONE_X, 0);
    toneY = optionValue(options, IVEC_GADGET_TONE_Y, 0);
    brightness = optionValue(options, IVEC_GADGET_BRIGHTNESS, 0);
    contrast = optionValue(options, IVEC_GADGET_CONTRAST, 0);
}

int IVECMedialib::save(XMLELEMENT list, const std::string& model, const std::string& serial_number,
                       std::int64_t updated, const std::string& address)
{
    const std::string path = medialibPath(model);
    if (!list || path.empty() || serial_number.empty()) return -1;
    list.set("model", model).set("serialnumber", serial_number);
    list.set("version", paperinfoCurrentVersion()).set("updated", std::to_string(updated));

    const std::lock_guard lock(canonlibMutex());
    std::optional<XMLELEMENT> root = load(path);
    if (!root) return -1;  // it may hold the lists of other printers
    // An absent or unparsable file has given the missing element, which is replaced by an empty
    // device_list like a root of any other name.
    if (root->name != "device_list") root = XMLELEMENT{"device_list"};
    const auto hasMedia = [](const XMLELEMENT& some) { return bool(some.child("ivec:papertype_info")); };
    if (!hasMedia(list))
        for (const XMLELEMENT& old : root->all(list_name))
            if (old.attribute("serialnumber") == serial_number && hasMedia(old)) {
                KXLOG(LOG_LEVEL_ERROR, "The %s with the serial number %s has listed no media", model.c_str(),
                      serial_number.c_str());
                return -1;
            }
    root->children.remove_if(
        [&](const XMLELEMENT& old) { return old.name == list_name && old.attribute("serialnumber") == serial_number; });
    root->append(std::move(list));
    if (!address.empty()) {
        // One address leads to one printer, the last that answered there, while a printer may be
        // noted at several addresses.
        root->children.remove_if(
            [&](const XMLELEMENT& old) { return old.name == place_name && old.attribute("address") == address; });
        root->add(place_name).set("address", address).set("serialnumber", serial_number);
    }
    // A record that was only just readable by itself may lie too deep in the file, and would spoil all of it.
    const std::string content = IVEC_DECLARATION + KXXmlWrite(*root);
    if (KXXmlRead(content) && KXReplaceFile(path, content) == 0) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Failed to write media library");
    return -1;
}

void IVECMedialib::setSerialNumber(const std::string& serial_number)
{
    currentSerialNumber = serial_number == any_printer ? "" : serial_number;
    selectPapertypeInfoList();
}

std::string IVECMedialib::serialNumberAt(const std::string& address) const
{
    for (const XMLELEMENT& place : document.all(place_name)) {
        const std::string& number = place.attribute("serialnumber");
        // A printer whose list has no media is passed over, and updateUSERGUI then offers the
        // serial numbers of all lists.
        if (place.attribute("address") == address && findPapertypeInfoList(number).child("ivec:papertype_info"))
            return number;
    }
    return {};
}

std::vector<std::string> IVECMedialib::serialNumbers() const
{
    std::vector<std::string> numbers{any_printer};
    for (const XMLELEMENT& list : document.all(list_name))
        if (const std::string& number = list.attribute("serialnumber"); !number.empty()) numbers.push_back(number);
    return numbers;
}

const XMLELEMENT& IVECMedialib::findPapertypeInfoList(const std::string& serial_number) const
{
    // A record from the options is itself a list and answers to every serial number. In a
    // device_list an empty number takes the first list.
    if (document.name != "device_list") return document.name == list_name ? document : none;
    for (const XMLELEMENT& list : document.all(list_name))
        if (serial_number.empty() || list.attribute("serialnumber") == serial_number) return list;
    return none;
}

std::string IVECMedialib::paperinfoVersion() const { return paperInfoList->attribute("version"); }

std::int64_t IVECMedialib::lastUpdated(const std::string& serial_number) const
{
    const std::string& updated = findPapertypeInfoList(serial_number).attribute("updated");
    if (serial_number.empty() || updated.empty()) return updatedTime;
    // Text that isn't a number converts to 0 and a negative number is raised to 0, so "12x" and
    // "-5" both give 0.
    return std::max(QByteArray::fromStdString(updated).toLongLong(), 0LL);
}

}  // namespace canon
