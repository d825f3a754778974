/*
 * Scripts a printer that speaks IVEC over HTTP. A POST carries out an operation and leaves its
 * result in a queue for the request's path; GETs on that path then take the results out one by
 * one. Operations on the transfer path hand out the resources of a medium, and those on other
 * paths answer questions about status and capabilities. One mutex covers the queues, the media and
 * the record of what was fetched, since the handler and the test use them from different threads.
 */
#pragma once
// Makes a scripted printer an IVEC printer with two media, three inks and a roll.

#include "kxlib/xml/xml.h"
#include "libs/libkx_canon/testing/media_fixture.h"
#include "tests/support/scripted_printer.h"

#include <algorithm>
#include <atomic>
#include <sstream>

namespace canon::fixture {

// Nothing is escaped, so the content may be made of further elements, and plain text must not hold
// markup. Attributes bring their own leading space.
inline std::string element(const std::string& name, const std::string& content, const std::string& attributes = "")
{
    return "<ivec:" + name + attributes + ">" + content + "</ivec:" + name + ">";
}

inline std::string ivecReply(const std::string& servicetype, const std::string& content)
{
    // The response begins with a line break, so a client has to trim it before comparing it with
    // OK.
    return "<?xml version='1.0' encoding='utf-8' ?>\r\n<cmd xmlns:ivec='urn:ivec'>" +
           element("contents", element("param_set", element("response", "\r\nOK") + content,
                                       " servicetype='" + servicetype + "'")) +
           "</cmd>";
}

// Cyan is running low, and 1.5 m are left on the roll.
inline std::string usualStatus()
{
    // The inks differ in what they report: cyan and yellow have a level, magenta has none, and
    // matte black has a level of 0 with a capacity. A client must tell a missing level from an
    // empty tank.
    const auto ink = [](const char* colour, const std::string& rest) {
        return element("ink", element("color", colour) + rest);
    };
    const std::string low_ink = element("severity", "30") + element("error_code", "1500") +
                                element("summary", "low ink") + element("additional_info", element("color", "C"));
    // The length is in hundredths of a millimetre: 150000 makes 1.5 m.
    const std::string roll = element("detection", "detected") + element("linger_length", "150000");
    return element("marker_info", ink("C", element("level", "10")) + ink("M", "") +
                                      ink("MBK", element("level", "0") + element("capacity", "700")) +
                                      ink("Y", element("level", "55"))) +
           element("wasteink", element("item", element("level", "30"))) + element("status", "sleep") +
           element("status_detail", "Attention") + element("status_detail_list", element("item", low_ink)) +
           element("inputbin_status", element("item", roll, " physicalinputbin='P01'") +
                                          element("item", element("detection", "none"), " physicalinputbin='P02'"));
}

// Its fields may be changed while nobody talks to it.
class IVECPRINTER {
public:
    // The handler may run as soon as this switches on; by then all members are ready, as the body
    // comes after their initialisation.
    explicit IVECPRINTER(NETWORK& network) : scripted(network) { switchOn(); }

    void switchOn()
    {
        scripted.onHttp(80, [this](const HTTPREQUEST& request) { return answer(request); });
    }

    // The media that the printer lists from now on, also while somebody talks to it.
    void list(std::vector<MEDIUM> present)
    {
        const std::lock_guard lock(mutex_);
        media = std::move(present);
    }

    // The resources that were asked for since the last call, each as "format key" or as the name of a profile.
    std::vector<std::string> takeFetched()
    {
        const std::lock_guard lock(mutex_);
        return std::exchange(fetched_, {});
    }

    std::string model = "PRO-2000 series", serial_number = "SN1", formats = "hmi1,hmi2,hmi3";
    std::vector<MEDIUM> media{plain_paper, glossy_photo};
    std::chrono::milliseconds time_for_a_resource{0};
    std::string hangs_up_at, gives_nothing_for;  // resources, named as by takeFetched
    std::atomic<bool> is_waking_up = false;      // it answers, but doesn't list its media yet

private:
    std::string answer(const HTTPREQUEST& request)
    {
        // Held for the whole request, including the pause for a resource, so list() and
        // takeFetched() wait until the answer is ready.
        const std::lock_guard lock(mutex_);
        std::vector<std::string>& answers = answers_[request.path];
        if (request.method == "GET") {
            // A GET with nothing queued, because no POST came first or the results are used up,
            // gets a conflict.
            if (answers.empty()) return httpAnswer("", "409 Conflict");
            std::string next = std::move(answers.front());
            answers.erase(answers.begin());
            return next;
        }
        // Kept by value, because the references below point into it.
        const XMLELEMENT contents = KXXmlRead(request.body).child("ivec:contents");
        const std::string& operation = contents.child("ivec:operation").text;
        const XMLELEMENT& parameters = contents.child("ivec:param_set");
        const bool transfer = request.path == "/canon/ij/command2/port2";
        const std::string body = transfer ? resource(operation, parameters) : query(operation, parameters);
        // Replaces whatever was still queued for this path. A result is one entry made of two
        // responses, an interim 202 followed directly by the 200 with the body, so the client has
        // to read on after the first. An empty body queues an empty answer, with no HTTP in it at
        // all.
        answers = {body.empty() ? "" : httpAnswer("wait", "202 Accepted") + chunked(body)};
        // The first GET after a status request finds no content, so the client has to ask again.
        if (operation == "GetStatus") answers.insert(answers.begin(), "HTTP/1.1 204 No Content\r\n\r\n");
        return httpAnswer("");
    }

    // Cuts the body into chunks of 300 bytes, with sizes in hex as HTTP wants them: 700 bytes go
    // out as 12c, 12c and 64, and then the closing 0.
    static std::string chunked(const std::string& body)
    {
        std::ostringstream text;
        text << "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n" << std::hex;
        for (std::size_t at = 0; at < body.size(); at += 300)
            text << body.substr(at, 300).size() << "\r\n" << body.substr(at, 300) << "\r\n";
        return text.str() + "0\r\n\r\n";
    }

    std::string query(const std::string& operation, const XMLELEMENT& parameters) const
    {
        // Operation and service type together choose the answer; an unknown pair gives an empty
        // one.
        const std::string question = operation + ' ' + parameters.attribute("servicetype");
        if (question == "GetStatus print") return ivecReply("print", usualStatus());
        if (question == "GetStatus counter")
            return ivecReply("counter", element("ink_accumulated_info",
                                                element("item", element("color", "PGY") + element("amount", "12.5"))));
        if (question == "GetCapability printer")
            return ivecReply("print", element("physicalinputbinid", "Upper roll", " physicalinputbin='P01'"));
        if (question == "GetCapability device")
            return ivecReply("device", element("model", model) + element("product_serialnumber", serial_number) +
                                           element("firmver", "1.2"));
        if (question != "GetCapability media") return "";
        // The same question has two meanings: with ReceiveData in it, it asks for the formats of
        // resources, otherwise for the list of media.
        if (parameters.child("ivec:ReceiveData"))
            return ivecReply("media",
                             element("ReceiveData", element("support_data_format", is_waking_up ? "" : formats)));
        std::string entries =
            element("papertype_info", element("visible", "OFF") + element("checksum", "1"), " id='h'");
        for (const MEDIUM& medium : media) entries += mediaEntry(medium);
        return ivecReply("media", element("papertype_info_list", entries));
    }

    // A transfer takes two steps. Other operations hand out a job number, and ReceiveData must
    // bring it back without the line break that followed it. A wrong number or an unknown medium
    // gives an empty answer.
    std::string resource(const std::string& operation, const XMLELEMENT& parameters)
    {
        const std::string reply = ivecReply("media", element("jobID", "0007\r\n"));
        if (operation != "ReceiveData") return reply;
        const auto medium = std::ranges::find(media, parameters.child("ivec:custom_papertype").text, &MEDIUM::id);
        if (medium == media.end() || parameters.child("ivec:jobID").text != "0007") return "";
        const std::string &format = parameters.child("ivec:format").text,
                          &profile = parameters.child("ivec:icc_name").text;
        scripted.pause(time_for_a_resource);
        // Noted before the two failures below, so takeFetched() also tells of resources that were
        // asked for but not delivered.
        fetched_.push_back(format == "icc_profile" ? profile : format + ' ' + medium->key);
        if (fetched_.back() == hangs_up_at) return "";
        // A well-formed reply with nothing behind it, unlike the empty answer above.
        if (fetched_.back() == gives_nothing_for) return reply;
        // The resource follows directly after the closing tag of the XML, so the client has to
        // find where the one ends and the other begins.
        if (format == "icc_profile") return reply + profileOf(*medium);
        if (format == "media_name") return reply + mediaName(*medium);
        // The printer doesn't say what kind of print modes they are.
        XMLELEMENT modes = KXXmlRead(printModes(*medium, format == "hmi1"   ? "abwp"
                                                         : format == "hmi2" ? "contone"
                                                                            : "halftone"));
        modes.attributes.clear();
        return reply + KXXmlWrite(modes, 2);
    }

    std::mutex mutex_;
    std::map<std::string, std::vector<std::string>> answers_;  // to the next GETs of each path
    std::vector<std::string> fetched_;

public:
    // The profile opens with a zero byte and a second closing tag. A reader that stops at the
    // zero, or looks for the last tag instead of the first, gets it wrong. The explicit length of
    // 9 keeps the zero in the string.
    static std::string profileOf(const MEDIUM& medium) { return std::string("\0\r\n</cmd>", 9) + medium.name; }

    SCRIPTEDPRINTER scripted;  // last, so that its threads end first
};

}  // namespace canon::fixture
