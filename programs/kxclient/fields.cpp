/*
 * Takes stored items apart into JSON fields, applies what the user typed as FIELD=VALUE, and
 * builds items from the fields again. withAssignments() does the main work: for each assignment,
 * assign() writes the value, then checkThatFieldExists() refuses unknown names, and checkScale()
 * looks at the result. assign() itself accepts any name, so it must not be used without the check
 * after it. itemOfJson() resolves units and names of other items only when the fields become an
 * item. pagesetupForOnePrint() goes through this whole cycle once per assignment, to find the one
 * that a single print can't have.
 */
#include "programs/kxclient/fields.h"

#include "kxlib/items/json.h"
#include "kxlib/items/server.h"
#include "kxlib/items/setup.h"
#include "kxlib/output/pagesetup.h"
#include "programs/kxclient/commands.h"
#include "programs/kxclient/measures.h"
#include "programs/kxclient/settings.h"
#include "programs/kxclient/switches.h"

#include <QJsonArray>
#include <QJsonDocument>
#include <cstring>

namespace {

// "FIELD=VALUE", "FIELD+=BITS" or "FIELD-=BITS". The field's present value tells a text from the rest. Without a value
// it gets the usual one.
void assign(unsigned storage_class, QJsonObject& fields, const QJsonObject& usual, const std::string& assignment)
{
    const std::size_t equals = assignment.find('=');
    // Also guarantees a character in front of the sign, which is read below.
    if (equals == 0 || equals == std::string::npos) throw USAGEERROR("\"" + assignment + "\" is no FIELD=VALUE");
    // Words that setSwitch() takes are done with here; the rest treats the name as a plain field.
    if (setSwitch(storage_class, fields, assignment.substr(0, equals), assignment.substr(equals + 1))) return;
    const char sign = assignment[equals - 1];
    const bool bits = sign == '+' || sign == '-';
    // `bits` counts as 1 here and cuts off the sign: "flags+=4" gives the name "flags" and the
    // text "4".
    const QString name = QString::fromStdString(assignment.substr(0, equals - bits)),
                  text = QString::fromStdString(assignment.substr(equals + 1));
    const QJsonValue present = fields.value(name);
    bool whole = false;
    // `whole` stays false for an empty text, "1.5" or "600mm". "0x10" gives 16, while "010" is
    // read as 10.
    const qint64 number = text.toLongLong(&whole, text.startsWith("0x") ? 16 : 10);
    if (bits) {
        // An undefined field passes and counts as 0, so that the check which follows assign() can
        // report the unknown name with better advice.
        if (!whole || (!present.isDouble() && !present.isUndefined()))
            throw USAGEERROR("\"" + assignment + "\": only numbers have bits");
        const auto before = static_cast<qint64>(present.toDouble());
        // With 5 stored, += 2 makes 7; with 7 stored, -= 4 makes 3.
        fields[name] = sign == '+' ? before | number : before & ~number;
    } else if (present.isString()) {
        // Comes before the test for numbers, so that a name such as 123 stays a text.
        fields[name] = text.isEmpty() && name.endsWith("key") ? QString(16, '0') : text;
    } else if (text.isEmpty() && usual.contains(name)) {
        fields[name] = usual.value(name);
    } else if (whole) {
        fields[name] = number;
    } else {
        // The brackets turn a bare value into a JSON document. "1.5" and "true" become a number
        // and a truth value. "600mm" can't be parsed and "1,2" gives two elements, so both stay
        // texts; itemOfJson() deals with units later.
        const QJsonArray parsed = QJsonDocument::fromJson('[' + text.toUtf8() + ']').array();
        fields[name] = parsed.size() == 1 ? parsed[0] : text;
    }
}

// What people look for among the fields, though it is done otherwise.
constexpr const char *black_and_white = "see \"Print in black and white\" in docs/colours.md",
                     *size_or_paper = "type image_width=420mm, or choose a paper by `print --media NAME`";
// Each `begin` is compared with the start of the whole assignment, and the first match counts. An
// equals sign in it, as in "paper=", keeps longer field names from matching.
constexpr struct {
    const char *begin, *instead;
    unsigned storage_class = 0;  // 0: any
} done_otherwise[] = {
    {"grey", black_and_white},
    {"gray", black_and_white},
    {"colours", black_and_white},
    {"brightness", "see \"A document lighter or darker, or everything on a paper\" in docs/colours.md"},
    {"number-up", "see \"Two or more pages on a sheet\" in docs/printing.md"},
    {"cut_marks", "see \"Fold marks and lines beside the page\" in docs/files.md"},
    {"rotate", "type rotation=90", TYPE_PAGESETUP},
    {"size", size_or_paper, TYPE_PAGESETUP},
    {"format", size_or_paper, TYPE_PAGESETUP},
    {"paper=", size_or_paper, TYPE_PAGESETUP},
    {"fit", size_or_paper, TYPE_PAGESETUP},
};

void checkThatFieldExists(SERVERCONNECTION& server, const DBASEFILEINFO& info, const std::string& assignment)
{
    std::string field = assignment.substr(0, assignment.find('='));
    // Turns "flags+" from "flags+=4" into "flags". If there is nothing but signs, npos + 1 is 0
    // and all is erased.
    field.erase(field.find_last_not_of("+-") + 1);
    if (hasField(info.storage_class, field)) return;
    const std::string item = classWord(info.storage_class) + ' ' + shellWord(info.name);
    const std::optional<USERGUI> settings = offeredSettings(server, info);
    std::string with_settings = item;
    if (info.storage_class == TYPE_PAGESETUP)  // the options of its paper count
        if (const KXKEY_ELEMENT paper = itemOf<TYPE_PAGESETUP>(server, info.id).media_key; paper.isSet())
            with_settings = "media " + shellWord(nameOfKey(server, paper));
    // The best advice is a complete command: first for a setting of the driver, then whatever
    // commandForField() knows. The table above and the names that look alike are used only if both
    // have nothing.
    const std::string wanted = settings && hasSetting(*settings, field)
                                   ? "bin/kxclient settings " + with_settings + ' ' + shellWord(assignment)
                                   : commandForField(info, assignment);
    for (const auto& [begin, instead, storage_class] : done_otherwise)
        if (wanted.empty() && assignment.starts_with(begin) && (!storage_class || storage_class == info.storage_class))
            throw SERVERERROR(field + ": there is no such field; " + instead);
    const std::string like = joined(fieldsLike(info.storage_class, field), " or ");
    throw SERVERERROR(field + ": there is no such field; " +
                      (!wanted.empty() ? "did you mean `" + wanted + "`?"
                                       : (like.empty() ? "" : "did you mean " + like + "? ") + "`bin/kxclient " +
                                             (info.storage_class == TYPE_PAGESETUP ? "set " : "show --all ") + item +
                                             "` names them"));
}

}  // namespace

PACKETITEM contentOf(SERVERCONNECTION& server, const DBASEFILEINFO& info)
{
    // at() throws if the reply is empty, where [] would be undefined.
    return server.ask(KXLP_GET_ITEM, one<TYPE_DBREQUEST>({.id = info.id})).at(0);
}

PACKETITEM itemOfJson(SERVERCONNECTION& server, unsigned storage_class, const QJsonValue& json)
{
    std::string error;
    // Lets the JSON name another item instead of giving its key. An empty name gives a key that
    // isn't set, without a search.
    const auto key_of = [&](unsigned of_class, const std::string& name) {
        return name.empty() ? KXKEY_ELEMENT() : findItem(server, of_class, name).key;
    };
    std::optional<PACKETITEM> item = fromJson(storage_class, withoutUnits(json), error, key_of);
    if (!item) {
        // From "[0].width: ..." this takes "[0].width" and then "width". A path without a dot is
        // used whole, since npos + 1 is 0.
        const std::string path = error.substr(0, error.find(':'));  // such as "[0].width"
        const std::string example = exampleFor(path.substr(path.rfind('.') + 1));
        if (error.ends_with("no such field"))
            error += "; `bin/kxclient show --all " + classWord(storage_class) + " NAME` names them";
        else if (!example.empty()) error += "; type " + example;
        throw SERVERERROR("Not understood: " + error);
    }
    return std::move(*item);
}

QJsonObject fieldsOf(const PACKETITEM& item)
{
    const QJsonValue json = toJson(item, {.all_fields = true});
    if (!json.isObject()) throw USAGEERROR("This item is a list; `bin/kxclient change` replaces it");
    return json.toObject();
}

QJsonObject withAssignments(SERVERCONNECTION& server, const DBASEFILEINFO& info, QJsonObject fields,
                            std::span<const std::string> assignments)
{
    // An item made of an empty object has the default in every field; these are what "FIELD="
    // without a value falls back to.
    QJsonObject usual = fieldsOf(itemOfJson(server, info.storage_class, QJsonObject()));
    if (usual.contains("intent")) usual["intent"] = 1;  // as addprinter has it
    usual.remove("colourspace");                        // each printer has its own
    for (const std::string& assignment : assignments) {
        // Later assignments see the result of earlier ones. `fields` is the function's own copy,
        // so an exception leaves the caller's object as it was.
        assign(info.storage_class, fields, usual, assignment);
        checkThatFieldExists(server, info, assignment);
        checkScale(fields, assignment);
    }
    return fields;
}

PAGESETUP pagesetupForOnePrint(SERVERCONNECTION& server, const DBASEFILEINFO& info,
                               std::span<const std::string> assignments)
{
    // The message quotes the first assignment, so a caller that passes anything but a page set-up
    // must also pass at least one.
    if (info.storage_class != TYPE_PAGESETUP)
        throw SERVERERROR('"' + info.name + "\" is a pool; " + assignments[0] + " needs a page set-up behind --to");
    // The stored set-up goes through JSON just as the changed ones do below, so that the
    // comparison sees only what an assignment has changed.
    PACKETITEM item = itemOfJson(server, TYPE_PAGESETUP, fieldsOf(contentOf(server, info)));
    // A copy, because `item` is replaced in each round.
    const PAGESETUP stored = *item.get<TYPE_PAGESETUP>();
    constexpr std::pair<const char*, const char*> options[] = {
        {"copies=", "--copies "}, {"media_key=", "--media "}, {"jobticket_key=", "--ticket "}};
    // One at a time, so that an error can name the assignment at fault.
    for (const std::string& assignment : assignments) {
        for (const auto& [field, option] : options)
            if (assignment.starts_with(field))
                throw USAGEERROR("In place of " + assignment + " type " + option +
                                 shellWord(assignment.substr(std::strlen(field))));
        try {
            // Checked ahead of withAssignments(), which would throw the same error without the
            // hint that the argument may have been meant as a file.
            checkThatFieldExists(server, info, assignment);
        } catch (const SERVERERROR& error) {
            throw SERVERERROR("There is no file " + assignment + ", and " + error.what());
        }
        item = itemOfJson(server, TYPE_PAGESETUP, withAssignments(server, info, fieldsOf(item), {&assignment, 1}));
        const PAGESETUP& changed = *item.get<TYPE_PAGESETUP>();
        // forOnePrint() is given both versions; if its result differs from the changed one,
        // something in it can't be had for a single print.
        if (forOnePrint(stored, changed) != changed)
            throw SERVERERROR(assignment + " can't be chosen for one print. Print with a page set-up that has it:\n" +
                              "    bin/kxclient copy pagesetup " + shellWord(info.name) +
                              " NAME && bin/kxclient set pagesetup NAME " + shellWord(assignment));
    }
    // Left until all assignments are made, since a width and a height may come one after the
    // other.
    checkSizes(fieldsOf(item), assignments);
    PAGESETUP wanted = *item.get<TYPE_PAGESETUP>();
    // The key ties the result to the stored set-up, and `edited` says that it may depart from it.
    // chosenFor() in jobs.cpp uses both to work out what was chosen for the print.
    wanted.key = info.key;
    wanted.edited = true;
    return wanted;
}
