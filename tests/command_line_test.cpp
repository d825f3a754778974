// What somebody types who runs a print shop, and what he reads.
#include "tests/support/documents.h"
#include "tests/support/installation.h"
#include "tests/support/peers.h"

#include "kxlib/system/plain_text.h"

#include <algorithm>
#include <csignal>
#include <fstream>
#include <future>
#include <gmock/gmock.h>

// Runs the command-line client against a freshly started server and compares what it prints with
// what an operator should read. The first test sends a long table of commands to one server and
// then follows restored items, a restart, failed and moved jobs. The other two run the client on a
// pseudo-terminal through onTerminal, where it adds advice, and they often cut a suggested command
// out of that advice and run it. Within a test the server keeps its state, so the order of
// commands counts; where work goes on in the background, waitUntil polls until the awaited state
// is there.
TEST(CommandLine, doesWhatAnOperatorNeeds)
{
    INSTALLATION server;
    server.start();
    // These four files are input for "add" rows further down, which name them by their full path.
    // The pool's member White doesn't exist yet: a later row adds that printer, another adds the
    // pool, and removing White has to take the pool along. dots.json asks for 2 levels, and its
    // row checks that the stored profile has 2 and not 4.
    std::ofstream(server.root / "pool.json") << R"({"members": [{"key": "White"}]})";
    std::ofstream(server.root / "curve.json") << R"({"curves": [{"table": [0, 50, 100]}]})";
    std::ofstream(server.root / "ticket.json") << "{}";
    std::ofstream(server.root / "dots.json") << R"({"ink_limits": [90], "bands": {"levels": 2}})";
    // The single quotes belong to the string because the command goes through a shell and the name
    // contains blanks and a comma. The client quotes names the same way in its advice, so rows can
    // also use this string within the text they expect.
    const std::string media = "'Glossy paper, 720 dpi'";
    // The rows share one server and run from top to bottom, so many rest on those above them. For
    // instance 'platen gap=LARGE' is stored as Large for the glossy paper, then its copy Matte
    // gets Default, and the glossy paper must still show Large. Job numbers count on the order as
    // well: "release 2" and "cancel 1" mean the two jobs that the maintain rows have queued. A new
    // row must leave names, numbers and settings as the rows below expect them.
    const struct {
        // Appears only in the message of a failed check. Labels of neighbouring rows often read on
        // as one sentence, such as "lengths with units", "are stored in inches".
        const char* what;
        // What is typed after the program's name. Lengths are converted before they are stored:
        // crop_top=0.127m is 127 mm / 25.4 = 5 inches and "254 mm" within the logo is 10, the two
        // numbers that the next row looks for. Bits can be changed singly: after options2-=0x1002
        // options2+=512 the field is 268435969 = 268435456 + 512 + 1, so 512 is in and neither bit
        // of 0x1002 is left.
        std::string command;
        // The answer must contain each text of "says" and none of "never". An empty "says" proves
        // nothing, so rows for a silent success forbid "kxclient", the name found in usage lines
        // and suggested commands. The removal of White suggests a restore command itself and
        // therefore forbids only "kxclient:" with its colon. "3  print" is forbidden because three
        // requests for upkeep must leave two jobs: Head Clean was asked for again while the first
        // one still waited.
        std::vector<std::string> says, never = {};
    } lines[] = {
        {"printers", "printers", {"on", "SC-P9000"}},
        {"a printer off", "switch SC-P9000 off", {}, {"kxclient"}},
        {"upkeep, each once", "maintain SC-P9000", {"Print Nozzle Check Pattern", "Head Clean"}, {"head clean"}},
        {"a driver's function", "maintain SC-P9000 'Head Clean'", {}, {"kxclient"}},
        {"it waits once", "maintain SC-P9000 'Head Clean'", {}, {"kxclient"}},
        {"a nozzle check", "maintain SC-P9000 'print nozzle check pattern'", {}, {"kxclient"}},
        {"no such function", "maintain SC-P9000 Coffee", {"no function \"Coffee\""}},
        {"the queue",
         "jobs print",
         {"1  print      waiting     0 %  SC-P9000  Head Clean (printer SC-P9000 is switched off on this server)\n",
          "2  print      waiting     0 %  SC-P9000  Print Nozzle Check Pattern (printer SC-P9000 is switched off on this server)\n"},
         {"3  print"}},
        {"hold a queue", "hold print", {}, {"kxclient"}},
        {"held", "jobs print", {"held"}, {"waiting"}},
        {"on again", "switch SC-P9000 on", {}, {"kxclient"}},
        {"release one", "release 2", {}, {"kxclient"}},
        {"cancel the other", "cancel 1", {}, {"kxclient"}},
        {"settings by their labels", "settings media " + media, {"Ink Set", "8 Colour ", "Media Type", "| "}},
        {"change one", "settings media " + media + " 'platen gap=LARGE'", {}, {"kxclient"}},
        {"changed", "settings media " + media, {"Platen gap                   Large"}},
        {"not a choice",
         "settings media " + media + " 'Platen gap=Huge'",
         {"\"Platen gap\" can't be \"Huge\"; it can be Default | "}},
        {"not a setting",
         "settings media " + media + " Colour=red",
         {"There is no setting \"Colour\"; there are ", " | Platen gap | "}},
        {"another plug-in", "settings destination 'Folder prints' Folder=prints/out", {}, {"kxclient"}},
        {"a destination", "test 'Folder prints'", {"out is no folder"}},
        {"and back", "settings destination 'Folder prints' 'Folder = prints'", {}, {"kxclient"}},
        {"without the blank", "settings destination 'Folder prints'", {"Folder                       prints\n"}},
        {"names, not keys", "show pagesetup", {"\"printer_key\": \"SC-P9000\""}, {"\"copies\""}},
        {"all fields", "show --all pagesetup SC-P9000", {"\"copies\": 0"}},
        {"a curve in percent",
         "add separation-table Even '" + (server.root / "curve.json").string() + "'",
         {"Even"},
         {"kxclient"}},
        {"has 256 tones", "show separation-table Even", {"\"AAECAwQF", "/P3+/w==\""}},
        {"the other way round", "set separation-table Even 'curves=[{\"table\": [100, 0]}]'", {}, {"kxclient"}},
        {"no percentage",
         "set separation-table Even 'curves=[{\"table\": [0, 101]}]'",
         {"curves[0].table: not two or more numbers from 0 to 100"}},
        {"the last good one", "show separation-table Even", {"\"//79/Pv6", "AwIBAA==\""}},
        {"less ink",
         "add paper-profile Dry --media " + media + " '" + (server.root / "dots.json").string() + "'",
         {"Dry"},
         {"kxclient"}},
        {"of those that the printer has",
         "show paper-profile Dry",
         {"\"band_type\": 9", "\"levels\": 2", " 90\n"},
         {"\"levels\": 4"}},
        {"a new roll", "set media " + media + " supply_length=1181 supply_since=1", {}, {"kxclient"}},
        {"a copy", "copy media " + media + " Matte", {"Matte"}, {"kxclient"}},
        {"is another one", "show media Matte", {"driver_file_name"}, {"supply"}},
        {"not twice", "copy media " + media + " Matte", {"There is another media named \"Matte\""}},
        {"its settings", "settings media Matte 'Platen gap=Default'", {}, {"kxclient"}},
        {"are its own", "settings media " + media, {"Platen gap                   Large"}},
        {"a paper for another printer", "copy media Matte Cloth", {"Cloth"}, {"kxclient"}},
        {"of a model", "settings media Cloth 'Media Type=Canvas Satin'", {}, {"kxclient"}},
        {"that has it, too", "set media Cloth driver_file_name=drv-epson-sc-p9500.so", {"Print mode is"}, {"Media T"}},
        {"or not", "set media Cloth driver_file_name=drv-epson-sc-f9300.so", {"Paper type is now Fabric"}},
        {"has other settings", "settings media Cloth", {"Vertical line print mode"}, {"Platen gap"}},
        {"and stores them", "settings media Cloth 'Paper type=Rigid'", {}, {"kxclient"}},
        {"it is gone", "remove media Cloth", {"brings it back"}},
        {"which", "show media", {"Which one? `bin/kxclient items media`"}},
        {"a set-up for it", "copy pagesetup SC-P9000 Posters", {"Posters"}, {"kxclient"}},
        {"fields",
         "set pagesetup Posters media_key=Matte copies=3 options2-=0x1002 options2+=512 x_scale=0.5 measuring_file_name=7 printer_key=",
         {},
         {"kxclient"}},
        {"set",
         "show pagesetup Posters",
         {"\"media_key\": \"Matte\"", "\"copies\": 3", "\"options2\": 268435969", "\"x_scale\": 0.5", "\"7\"",
          "\"intent\": 1"},
         {"printer_key"}},
        {"switches by name", "set pagesetup Posters rotation=270 nesting=on hot_folder=on", {"rotation is now 270"}},
        {"are bits", "show pagesetup Posters", {"\"options1\": 320", "\"options3\": 516"}},
        {"a whole word",
         "set pagesetup Posters options2=32",
         {"hot_folder is now off", "raw_port is now on", "Its raw port is 91"},
         {"nesting"}},
        {"listed",
         "set pagesetup Posters",
         {"nesting              on ", "copies               3\n", "x_scale              50%\n"}},
        {"of the only item", "set system", {"status_pages         on ", "unknown_files        fail "}},
        {"checks are kept", "set system check_history=on", {"check_history is now on"}},
        {"a port that is taken",
         "set pagesetup Posters hot_folder=on tcp_port=" + std::to_string(server.port),
         {"hot_folder is now on", "no jobs come in by raw_port:\n", "used by the server"}},
        {"and a free one", "set pagesetup Posters tcp_port=" + std::to_string(server.port + 8), {}, {"kxclient"}},
        {"a folder that isn't allowed",
         "set pagesetup Posters drop_folder=/etc/in",
         {"no jobs come in by hot_folder:\n", "allowed_directories"}},
        {"a copy with its own port", "copy pagesetup Posters Flyers", {"Its raw port is"}, {"kxclient"}},
        {"and its own folder", "show pagesetup Flyers", {"Matte"}, {"/etc/in"}},
        {"no such value", "set pagesetup Posters rotation=45", {"rotation can be sheet | auto | 90"}},
        {"options without effect", "settings printer SC-P9000 'Platen gap=Large'", {"settings media " + media}},
        {"of a page set-up too", "settings pagesetup Posters", {"settings media 'Matte'"}},
        {"the example of the help",
         "settings media " + media + " 'Cutter Control= Auto Cutting Off '",
         {},
         {"kxclient"}},
        {"a choice that another one forbids",
         "addprinter White SC-S80600 --set 'Inks to use=Colour + White'",
         {"Added"}},
        {"is told", "settings media White 'Paper Type=Banner'", {"Inks to use is now Colour\n"}, {"kxclient"}},
        {"and refused",
         "settings media White 'Inks to use=Colour + Metallic'",
         {"\"Inks to use\" can't be \"Colour + Metallic\" with the other settings; it is \"Colour\""}},
        {"white toner",
         "addprinter Toner C941 --set 'Printer model=OKI C941/Pro9541/ES9541' --set 'Inks to use=CMYK + White'",
         {"Added"}},
        {"which black pages lack", "set media Toner colourspace=0", {"Inks to use is now CMYK\n"}, {"kxclient"}},
        {"RGB isn't printed at all", "set media Toner colourspace=1", {"it can be 2 (CMYK), "}},
        {"and why",
         "settings media Toner 'Inks to use=CMYK + White'",
         {"the colour space CMYK allows it: `bin/kxclient set media 'Toner' colourspace=2`"}},
        {"also of a new one",
         "addprinter Grey C941 --colours black --set 'Printer model=OKI C941/Pro9541/ES9541' --set 'Inks to use=CMYK + White'",
         {"Nothing was added", "--colours cmyk allows it"}},
        {"further inks",
         "addprinter More SC-P9000 --colours extended",
         {"beyond CMYK\n    --set 'Ink Set=8 Colour | K3"}},
        {"and their profile",
         "addprinter More SC-P9000 --colours extended --set 'Ink Set=Violet'",
         {"7 channels (Cyan, Magenta, Yellow, Black, Orange, Green, Violet)"}},
        {"which may separate the light inks",
         "addprinter Light SC-P9000 --colours ncolour",
         {"8 channels (Light Cyan, Cyan, Light Magenta, Magenta, Yellow, Light Grey, Grey, Black)"}},
        {"another name for it all",
         "rename printer Toner Laser",
         {"Renamed printer Toner", "Renamed destination Toner", "Renamed media Toner", "Renamed pagesetup Toner"}},
        {"with its options", "settings media Laser", {"Inks to use"}},
        {"which have the new name, too", "items usergui", {" Laser\n"}},
        {"a ticket", "add ticket Miller '" + (server.root / "ticket.json").string() + "'", {"Miller"}},
        {"for all that comes", "set pagesetup Posters jobticket_key=Miller", {}, {"prints with"}},
        {"decides its fields",
         "set pagesetup Posters calibration_check=on",
         {"prints with the calibration_check of its job ticket: `bin/kxclient set ticket 'Miller' 'calibration_check=on'`"}},
        {"and no others", "set pagesetup Posters mirror=on", {"mirror is now on"}},
        {"until it is removed", "remove ticket Miller", {"Pagesetup Posters no longer prints with it"}},
        {"then they count again",
         "set pagesetup Posters mirror=off calibration_check=on",
         {"calibration_check is now on"}},
        {"as before", "set pagesetup Posters calibration_check=off", {"calibration_check is now off"}},
        {"a pool", "add pool Alone '" + (server.root / "pool.json").string() + "'", {"Alone"}, {"kxclient"}},
        {"a printer retires",
         "removeprinter White",
         {"Removed pool Alone", "Removed printer White. `bin/kxclient restore printer ", "Removed media White"},
         {"kxclient:"}},
        {"with all that was its own", "items destination", {"Folder prints"}, {"White"}},
        {"a printer with a list", "addprinter Flat drv-cet-k2.so --resolution 498x300 127.0.0.1:1", {"Added"}},
        {"of resolutions", "printer Flat", {"Resolutions  498x300, 498x600"}},
        {"no such field", "set system slots=3", {"slots: there is no such field"}},
        {"a part of its name", "set pagesetup SC-P9000 scale=2", {"did you mean x_scale or y_scale? `bin"}},
        {"what is done otherwise", "set pagesetup SC-P9000 size=A2", {"type image_width=420mm, or"}},
        {"nor on paper, but in a page set-up",
         "set media " + media + " image_width=20",
         {"did you mean `bin/kxclient set pagesetup NAME 'image_width=20'`?"}},
        {"an option is no field",
         "set media " + media + " 'Platen gap=Large'",
         {"did you mean `bin/kxclient settings media " + media + " 'Platen gap=Large'`?"}},
        {"nor a field an option",
         "settings media " + media + " x_resolution=360",
         {"did you mean `bin/kxclient set media " + media + " 'x_resolution=360'`?"}},
        {"a comma", "set pagesetup Posters image_width=60,5cm", {"not a number; type 600mm, 60cm or 23.62in"}},
        {"within an item", R"(set pagesetup Posters 'logo={"x": "2,5cm"}')", {"logo.x: not a number; type 600mm"}},
        {"less than nothing", "set pagesetup Posters crop_top=-1cm", {"can't be below 0"}},
        {"lengths with units", R"(set pagesetup Posters crop_top=0.127m 'logo={"x": "254 mm"}')", {}},
        {"are stored in inches", "show pagesetup Posters", {"\"crop_top\": 5", "\"x\": 10"}},
        {"decided by the print mode",
         "set media Laser x_resolution=1440",
         {"print mode decides the resolution: `bin/kxclient settings media 'Laser'`"}},
        {"no such item", "set pagesetup Posters media_key=Glossy", {"There is no media \"Glossy\""}},
        {"no such printer", "removeprinter Roll", {"There is no printer \"Roll\""}},
        {"nor one to restore", "restore printer Roll", {"comes back by the key"}, {"kxclient items"}},
        {"no such option", "jobs --all", {"\"jobs\" has no option --all"}},
        {"remove", "remove media " + media, {"brings it back"}},
        {"removed", "settings media " + media, {"There is no media"}},
        {"a wrong class", "items printesr", {"There is no class of items named \"printesr\""}},
        {"a wrong command", "prnit x", {"There is no command \"prnit\"; did you mean print?"}},
        {"another word for it", "stop 1", {"did you mean cancel or switch?"}},
        {"an option that is a field", "print --width 60cm a.pdf", {"has no option --width; type image_width=60cm"}},
        {"too few words", "cancel", {"Usage: kxclient cancel NUMBER...|QUEUE"}},
        {"help", "help settings", {"kxclient settings media 'Glossy"}},
        {"a missing file", "print nothing.pdf", {"Can't read nothing.pdf: No such file"}},
        {"neither a file nor a field",
         "print --to SC-P9000 /etc/passwd image_widht=60cm",
         {"There is no file image_widht=60cm, and image_widht: there is no such field"}},
        {"a field with a path",
         "print --to SC-P9000 /etc/passwd pres_profile=match/cmyk.icc",
         {"pres_profile: there is no such field; `bin/kxclient set pagesetup 'SC-P9000'` names them"}},
        {"a size without its unit", "print --to SC-P9000 /etc/passwd image_width=600", {"such as image_width=600mm"}},
        {"half a scale", "print --to SC-P9000 /etc/passwd x_scale=50%", {"Also type y_scale=50%"}},
        {"an angle alone", "print --to SC-P9000 /etc/passwd rotation_angle=30", {"Also type rotation=free"}},
        {"a width below 0", "print --to SC-P9000 /etc/passwd image_width=-5cm", {"can't be below 0"}},
        {"what has an option", "print --to SC-P9000 /etc/passwd copies=3", {"type --copies '3'"}},
        {"what lasts", "print --to SC-P9000 /etc/passwd output_profile=a.icc", {"can't be chosen for one print"}},
        {"a folder behind a file",
         "print '" + (server.root / "pool.json").string() + "' /etc",
         {"Can't print /etc: it is a folder"},
         {"job"}},
        {"a file of one's own as a test", "print --test pool.json", {"There is no test print pool.json"}},
        {"no copies", "print --copies 0 pool.json", {"\"0\" is no number of copies"}},
        {"copies of an empty cell", "print --copies '' pool.json", {"\"\" is no number of copies"}},
        {"a command as a queue", "cancel print 1", {"name either queues or job numbers"}},
        {"a queue behind a job", "cancel 1 print", {"name either queues or job numbers"}},
        {"a printer as a queue", "cancel SC-P9000", {"`bin/kxclient cancel --from 'SC-P9000'` ends all its jobs"}},
        {"a preview in place of a document",
         "preview 1 '" + (server.root / "pool.json").string() + "'",
         {"pool.json is there already"}},
        {"plug-ins", "plugins destinations", {"rawsocket.so", "Raw socket Rev 1.0"}},
    };
    // Ends up with the answer to the last command that begins with "remove", removeprinter
    // included. That is the removal of the glossy paper, and the steps after the loop bring back
    // exactly this item, so a further row of that kind below it would make them restore something
    // else.
    std::string removed;
    for (const auto& line : lines) {
        const std::string said = server.client(line.command);
        // A failed expectation doesn't stop the loop, so one run shows all rows that differ. As
        // rows build on each other, the first failure is the one to look at.
        for (const std::string& text : line.says)
            EXPECT_NE(said.find(text), std::string::npos) << line.what << ": " << said;
        for (const std::string& text : line.never)
            EXPECT_EQ(said.find(text), std::string::npos) << line.what << ": " << said;
        if (line.command.starts_with("remove")) removed = said;
    }
    // Nothing above has printed a page or run a check, so the database must come from the server's
    // start or from the commands of the table.
    EXPECT_TRUE(std::filesystem::exists(server.root / "lib/databases/calcheck.db")) << "also before the first check";
    // "Removed. `kxclient restore 76 0123...` brings it back."
    const std::size_t from = removed.find("restore"), to = removed.find('`', from);
    // One check covers both searches: if "restore" is missing, from is npos, and a search that
    // starts there finds nothing either. The text between the two positions is the command without
    // the program's name, as server.client wants it.
    ASSERT_NE(to, std::string::npos);
    EXPECT_NE(server.client(removed.substr(from, to - from)).find("Glossy"), std::string::npos);
    // The table left the platen gap of this paper at Large before removing it, which differs from
    // the Default chosen for its copy. Finding Large again shows that the stored settings came
    // back and not just the item.
    EXPECT_NE(server.client("settings media " + media).find("Platen gap                   Large"), std::string::npos)
        << "its settings came back, too";

    // Makes a newer version of the settings, so that the one with Large becomes an earlier version
    // that can be asked for.
    server.client("settings media " + media + " 'Platen gap=Default'");
    const std::string versions = server.client("versions media " + media);
    // Finds the lowest line of the list that mentions "its settings": the inner search gives the
    // place of the words, the outer one the line break before them, and + 1 the first character of
    // that line. The version to restore is the line's first word, up to the blank.
    const std::size_t last = versions.rfind('\n', versions.rfind("its settings")) + 1;
    server.client("restore media " + media + ' ' + versions.substr(last, versions.find(' ', last) - last));
    EXPECT_NE(server.client("settings media " + media).find("Platen gap                   Large"), std::string::npos)
        << "an earlier version of the settings:\n"
        << versions;

    const std::string printed = server.client("print --test welcome.pdf");
    EXPECT_NE(printed.find("welcome is printed: "), std::string::npos) << printed;
    EXPECT_NE(printed.find("how it looks: "), std::string::npos) << printed;
    // Prints mode and group of each file in the folder and counts the different pairs. One line
    // means that print files and pictures all agree; the count would be 0 if the folder had no
    // files, so an empty folder can't pass.
    EXPECT_EQ(shell("stat -c '%a %g' '" + (server.root / "prints").string() + "'/* | sort -u | wc -l").output, "1\n")
        << "who may see a print file may see its picture";

    // With the printer off the job stays in the queue, which leaves time to restart the server
    // while a client is waiting for its end.
    server.client("switch SC-P9000 off");
    // The client returns only when its job has ended, so it needs a thread of its own.
    // std::launch::async matters: a deferred call would not begin before get(), and the job
    // awaited on the next line would never appear.
    auto waiting = std::async(std::launch::async, [&] { return server.client("print --test welcome.pdf"); });
    // The job must be in the print queue before the server ends, otherwise the restart would hit a
    // client that is still sending its document.
    ASSERT_TRUE(waitUntil([&] { return server.client("jobs print").find("switched off") != std::string::npos; }));
    EXPECT_EQ(server.end(SIGTERM), 0);
    server.start();
    server.client("switch SC-P9000 on");
    // The client was started before the restart and gets its answer after it. So the job has to
    // survive in the server, and the client has to connect again and go on waiting for the same
    // job.
    EXPECT_THAT(waiting.get(), testing::HasSubstr("welcome is printed: ")) << "a restart ends the connection alone";

    // A program is no printable document, so this job must fail. The client says so, and the list
    // of jobs keeps the reason in parentheses behind the name, which is why the pattern escapes
    // one pair of them.
    const std::string failed = server.client("print '" + (server.root / "bin/kxclient").string() + "'");
    EXPECT_NE(failed.find("kxclient failed"), std::string::npos) << failed;
    EXPECT_THAT(server.client("jobs"), testing::ContainsRegex("failed  .*SC-P9000  kxclient \\(.+\\)\n"));
    // The client's answer contains "job " and the number; + 4 skips these four characters and atoi
    // stops at the first character that is no digit. The number is kept as text for the searches
    // in the list below.
    const std::string sent = server.client("print --no-wait --to Flat --test welcome.pdf"),
                      number = std::to_string(std::atoi(sent.c_str() + sent.find("job ") + 4));
    EXPECT_TRUE(waitUntil([&] { return server.client("jobs").find("(127.0.0.1 is busy") != std::string::npos; }));
    // A move that succeeds prints nothing. While the server is trying to connect it can be
    // refused, so the whole command is repeated until the answer is empty.
    const auto moved = [&] { return server.client("move --from Flat SC-P9000").empty(); };
    EXPECT_TRUE(waitUntil(moved)) << "between two tries to connect";
    EXPECT_TRUE(waitUntil([&] { return server.client("jobs done").find(number + "  done") != std::string::npos; }))
        << server.client("job " + number);

    // Only root may take on another user's identity with setpriv, so the block is left out for
    // other users.
    if (::geteuid() == 0) {  // another user of the machine, who can't read a configuration that the server has made
        // Mode 0660 leaves the file to its owner and group. The stranger below has neither this
        // user nor this group, and --clear-groups also takes away the groups inherited from root.
        std::filesystem::permissions(server.root / "etc/kx.conf", std::filesystem::perms(0660));
        const std::string stranger =
            "setpriv --reuid=65534 --regid=65534 --clear-groups '" + (server.root / "bin/kxclient").string() + "' ";
        // Without a readable configuration the client can't know the server, and must tell how to
        // name it instead of merely failing.
        EXPECT_THAT(shell(stranger + "printers").output, testing::HasSubstr("kxclient --server localhost"));
        const std::string address = "--server localhost:" + std::to_string(server.port);
        // With the address on the command line the same user can print. The exit status is checked
        // here too, as scripts go by it.
        const SHELLRESULT printed_too = shell(stranger + address + " print --test welcome.pdf");
        EXPECT_EQ(printed_too.status, 0) << printed_too.output;
    }
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Runs a command in the installation's folder as if somebody had typed it. `script` gives it a
// pseudo-terminal, by which the client can tell a person from a script, and /dev/null takes the
// recording. "keyboard" is a shell command whose output is typed in; the default "true" writes
// nothing and ends the input at once. Lines of the result end in "\r\n", so callers cut a
// suggested command off at '\r'.
static std::string onTerminal(const INSTALLATION& server, const std::string& command,
                              const std::string& keyboard = "true")
{
    // Quoted twice: the folder as a word within the command, then the whole command as a single
    // argument of -c.
    const std::string typed = "cd " + KXShellWord(server.root) + " && " + command;
    // `script` runs the command with the shell named in SHELL. Bash is set because some commands
    // of the tests use {1..100}, which a plain sh needn't expand.
    return shell(keyboard + " | SHELL=/bin/bash script -qec " + KXShellWord(typed) + " /dev/null").output;
}

// What scripts needn't read.
TEST(CommandLine, tellsOnATerminalWhatIsOftenMeantOtherwise)
{
    using testing::HasSubstr, testing::Not;
    INSTALLATION server;
    server.start();
    const auto type = [&](const std::string& command) { return onTerminal(server, command); };
    // Five pages, so five jobs in the print queue; exam.pdf has two empty ones.
    std::ofstream(server.root / "plan.ps") << "%!PS\n5 {showpage} repeat\n";
    std::ofstream(server.root / "exam.pdf") << document({"", ""});
    std::ofstream(server.root / "password") << "secret\n";
    // Keeps the jobs waiting, so that they can be held, released and moved without a race against
    // the printing.
    server.client("switch SC-P9000 off");
    const std::string printed = server.client("print --no-wait " + KXShellWord(server.root / "plan.ps"));
    const std::string number = std::to_string(std::atoi(printed.c_str() + printed.find("job ") + 4));
    // Counts the print jobs with this status, but gives 0 unless the whole list has five lines.
    // While the document is still being worked on, the list can have other lines; the wait below
    // thus ends only when just the five pages are left.
    const auto jobsThatAre = [&](const std::string& status) {
        const std::string jobs = server.client("jobs");
        return std::ranges::count(jobs, '\n') == 5 ? countOf(jobs, "print      " + status) : 0;
    };
    ASSERT_TRUE(waitUntil([&] { return jobsThatAre("waiting") == 5; })) << server.client("jobs");
    // Both rounds go the same way. Holding one page leaves 1 held and brings the advice how to
    // hold the rest; after running that command 5 are held and nothing more is said. The release
    // then starts from 5 held, gives 1 waiting, and 5 after the advice.
    for (const auto& [command, status] : {std::pair{"hold ", "held"}, {"release ", "waiting"}}) {
        // The inner parentheses are needed: command is a plain character pointer here, and two of
        // those can't be added, but command + number is a std::string.
        const std::string told = type("bin/kxclient " + (command + number));
        EXPECT_EQ(jobsThatAre(status), 1) << told;
        const std::size_t rest = told.find("bin/kxclient");
        ASSERT_NE(rest, std::string::npos) << told;
        EXPECT_EQ(type(told.substr(rest, told.find('\r', rest) - rest)), "") << told;
        EXPECT_EQ(jobsThatAre(status), 5) << told;
    }

    // Makes a media called SC-P9000 next to the printer and page set-up of that name, while the
    // page set-up still prints on the glossy paper. One of the cases changes this copy and must be
    // told that the printer uses another one.
    server.client("copy media 'Glossy paper, 720 dpi' SC-P9000");
    server.client("adduser Tom < " + KXShellWord(server.root / "password"));
    // Left open within the name on purpose; the uses below complete it with tom or Tom. The filter
    // drops the user of that name from the list that goes back to the server. "tom" matches
    // nobody, so "Nothing has changed", and Tom remains for the prints made in his name further
    // down.
    const std::string without = "bin/kxclient show users --all | jq 'map(select(.name != \"";
    // These run in order as well. Widths are inches unless a unit is given: 60 is 60 x 25.4 = 1524
    // mm, and a height of 20 makes that 1524 x 508 mm. The move to Baryta then names 228.6 mm,
    // from the row with 9 inches, and the 150% left by a row before it. The "true;" before a
    // command that goes to the background ends the "cd ... &&" put in front by onTerminal;
    // otherwise the cd would go to the background too and the loop after it would run elsewhere.
    const struct {
        std::string command, says;
    } cases[] = {
        {"bin/kxclient preview plan.ps page.png", "print --no-wait --to PRINTER 'plan.ps'"},
        {"bin/kxclient removeprinter SC-P9000", "bin/kxclient cancel {"},
        {"true; bin/kxclient print --copies 3 exam.pdf & for i in {1..100}; do bin/kxclient jobs print | grep -q 'exam page 2' "
         "&& break; sleep 0.2; done; sleep 2; kill $!; bin/kxclient cancel --document $(bin/kxclient jobs | awk '/exam/ "
         "{print $1}')",
         "'exam.pdf' --pages $(printf '. %.0s' {1..3}) -- sets.pdf"},
        {"bin/kxclient set pagesetup SC-P9000 x_scale=2", "such as plan page 5; `bin/kxclient move --document"},
        {"bin/kxclient set pagesetup SC-P9000 x_scale=3", "print --to 'SC-P9000' x_scale=300% y_scale=100% FILE"},
        {"bin/kxclient set pagesetup SC-P9000 x_scale=200", "Type x_scale=200%, or x_scale=20000%"},
        {"bin/kxclient set pagesetup SC-P9000 image_width=600mm",
         "bin/kxclient print --to 'SC-P9000' image_width=600mm FILE"},
        {"bin/kxclient set pagesetup SC-P9000 image_width=60", "image_width is now 60 inches, 1524 mm"},
        {"bin/kxclient set pagesetup SC-P9000 image_width=1524mm x_scale=150%",
         "image_width is now 60 inches, 1524 mm"},
        {"bin/kxclient set pagesetup SC-P9000 image_height=20",
         "stretched to 1524 x 508 mm. To keep their shape: `bin"},
        {"bin/kxclient set pagesetup SC-P9000 image_width=9 image_height=9", "stretched to 228.6 x 228.6 mm"},
        {"bin/kxclient move " + number + " Baryta",
         "without SC-P9000's image_width=228.6mm image_height=228.6mm x_scale=150%."},
        {"bin/kxclient mask pagesetup SC-P9000 700", "bin/kxclient set pagesetup 'SC-P9000' hot_folder=off"},
        {"cp plan.ps 'plan#pages=2.ps'; bin/kxclient print plan#pages=2.ps", "count only in a hot folder"},
        {"bin/kxclient set media SC-P9000 output_profile=cmyk.icc && bin/kxclient set media SC-P9000 colourspace=0",
         "`bin/kxclient set media 'SC-P9000' output_profile=`"},
        {"bin/kxclient set pagesetup SC-P9000 crop_top=1cm", "Crops are measured on the page in its own size"},
        {"bin/kxclient set pagesetup SC-P9000 intent=0", "for RGB ones, such as photographs, intent_rgb counts"},
        {"bin/kxclient set pagesetup SC-P9000 rotation_angle=20", "no effect without rotation=free"},
        {"bin/kxclient set media SC-P9000 sheet_width=610mm", "the roll is taken to be 610 mm wide"},
        {"bin/kxclient settings media SC-P9000 'Media Type=Canvas'", "It prints with Photo Black; if"},
        {"bin/kxclient copy media SC-P9000 New; bin/kxclient set media New driver_file_name=drv-epson-sc-p9500.so "
         "sheet_width=610mm",
         "The roll's width isn't known now"},
        {"bin/kxclient copy media SC-P9000 \"Rag d'Arches\"", "such as 'Rag d'\\''Arches 2'"},
        {"bin/kxclient set media SC-P9000 sheet_width=420mm",
         "for i in 'Glossy paper, 720 dpi' 'Rag d'\\''Arches'; do bin/kxclient set media \"$i\" sheet_width=420mm; done"},
        {"bin/kxclient settings media SC-P9000 'Platen gap=Large'", "SC-P9000 prints on another media set-up: Glossy"},
        {without + "tom\"))' | bin/kxclient change users ''", "Nothing has changed"},
        {"bin/kxclient print --test welcome.pdf & sleep 2; kill $!", "bin/kxclient cancel --document"},
        {"bin/kxclient set pagesetup SC-P9000 image_height=0; bin/kxclient help print | grep '^ *bin/' | sed 's/poster.pdf/--no-wait --test welcome.pdf/' | sh -e",
         "welcome.pdf: job"},
        {"bin/kxclient addprinter Rag drv-cet-k2.so --resolution 498x300 socket://127.0.0.1:1", "switch 'Baryta' off"},
        {"bin/kxclient switch Baryta on", "switch 'Rag' off"},
    };
    server.client("addprinter Baryta drv-cet-k2.so --resolution 498x300 127.0.0.1:1");
    for (const auto& c : cases) EXPECT_THAT(type(c.command), HasSubstr(c.says));
    // The cases have left a roll width, sizes, a crop and a scale behind. They are cleared, so
    // that the labels below get their own size: 4000 points x 25.4 / 72 = 1411 mm by 72 points =
    // 25 mm.
    server.client("set media 'Glossy paper, 720 dpi' sheet_width=0");
    server.client("set pagesetup SC-P9000 image_width=0 image_height=0 crop_top=0 x_scale=1");
    // The page is far longer than a roll is wide and uses a spot colour, so a single document
    // brings up the advice on size and the one on the colour CutContour.
    std::ofstream(server.root / "label.ps")
        << "%!PS\n<</PageSize[4000 72]>>setpagedevice [/Separation /CutContour /DeviceCMYK "
           "{0 exch dup 0}] setcolorspace 1 setcolor 0 0 72 72 rectfill showpage\n";
    // Returns what the client says up to the moment when the job could be printed. The client runs
    // in the background and the loop looks for the job's name, the file name up to its first dot,
    // for up to 100 x 0.2 = 20 seconds. Two more seconds let the client write its advice, then it
    // is ended, since with the printer off it would wait on.
    const auto beginOf = [&](const std::string& file) {  // until it could be printed
        return type("true; cp label.ps " + file + "; bin/kxclient print " + file +
                    " & for i in {1..100}; do bin/kxclient jobs print | grep -q " + file.substr(0, file.find('.')) +
                    " && break; sleep 0.2; done; sleep 2; kill $!");
    };
    EXPECT_THAT(beginOf("wide.ps"),
                testing::AllOf(HasSubstr("wide.ps gets 1411 mm wide"), HasSubstr("also this one while it waits"),
                               HasSubstr("wide.ps: The document's colour CutContour")))
        << "while it can still be cancelled";
    // With a known width of 610 mm the 1411 mm can't lie across the roll, so the size is now told
    // as 25 x 1411 mm.
    server.client("set media 'Glossy paper, 720 dpi' sheet_width=610mm");
    EXPECT_THAT(beginOf("turned.ps"), HasSubstr("turned.ps gets 25 x 1411 mm"));
    // The earlier print of turned.ps belongs to the default user. Tom, chosen by the two
    // variables, must not be told of it, while the same command without them brings the advice.
    EXPECT_THAT(type("KXCLIENT_USER=Tom KXCLIENT_PASSWORD=secret bin/kxclient print --no-wait turned.ps"),
                Not(HasSubstr("An earlier print")))
        << "that isn't his";
    EXPECT_THAT(type("bin/kxclient print --no-wait turned.ps"),
                HasSubstr("An earlier print of turned hasn't ended; if this one replaces it: `bin/kxclient cancel"));
    // A case above has moved the first page of plan to Baryta. The document must still be
    // recognised, and the suggested command must name the number of that first page.
    EXPECT_THAT(
        type("bin/kxclient print --no-wait --to SC-P9000 plan.ps"),
        HasSubstr("An earlier print of plan hasn't ended; if this one replaces it: `bin/kxclient cancel --document " +
                  number + '`'))
        << "its first page is elsewhere";
    // This time the name is spelled as it is stored, so a user is really removed. It has to come
    // after the print in Tom's name.
    EXPECT_THAT(type(without + "Tom\"))' | bin/kxclient change users ''"), Not(HasSubstr("Nothing")));

    server.client("copy pagesetup SC-P9000 Wide");
    server.client("copy pagesetup SC-P9000 Posters");
    server.client("set pagesetup Posters mirror=on raw_port=on");
    // "\r" right behind mirror=on means that the list of differences ends there: raw_port,
    // switched on by the same command, isn't mentioned.
    EXPECT_THAT(type("bin/kxclient copy pagesetup SC-P9000 Posters"), HasSubstr("named \"Posters\", with mirror=on\r"));
    EXPECT_THAT(
        type("bin/kxclient set pagesetup SC-P9000 hot_folder=off"),
        HasSubstr("for i in 'Wide' 'Posters'; do bin/kxclient set pagesetup \"$i\" hot_folder=off raw_port=off; "));
    // The advice is a shell loop over the page set-ups through which jobs still come in. Running
    // it has to close them all, so the same mask command has nothing left to say afterwards.
    const std::string told = type("bin/kxclient mask printer SC-P9000 700");
    const std::size_t closing = told.find("for i in");
    ASSERT_NE(closing, std::string::npos) << told;
    EXPECT_THAT(type(told.substr(closing, told.find('\r', closing) - closing)), HasSubstr("raw_port is now off"));
    EXPECT_EQ(type("bin/kxclient mask printer SC-P9000 700"), "") << "all are closed";
    // Posters has its hot folder closed by now, and a copy takes that over; the client tells how
    // to open the new one.
    EXPECT_THAT(type("bin/kxclient copy pagesetup Posters Flyers"), HasSubstr("set pagesetup 'Flyers' hot_folder=on"));

    // The print queue holds jobs of two printers, so the client asks before it ends them all. As
    // onTerminal types nothing by default, there is no consent and the jobs stay, which the next
    // line checks.
    EXPECT_THAT(type("bin/kxclient cancel print"), HasSubstr("These are jobs of SC-P9000 and Baryta"));
    EXPECT_THAT(server.client("jobs print"), HasSubstr("plan")) << "they wait as before";
    EXPECT_THAT(type("bin/kxclient cancel --from SC-P9000"), HasSubstr("plan"));

    // The same kinds of commands brought advice on the terminal above. Through server.client there
    // is no terminal, and the answer has to stay empty.
    EXPECT_EQ(server.client("set pagesetup SC-P9000 image_width=50"), "") << "a script reads it";
    EXPECT_EQ(server.client("switch Baryta on"), "");
    EXPECT_EQ(server.end(SIGTERM), 0);
}

// Follows jobs through their stages and checks the advice that fits each: while a page is
// computed, waits, is nested, is done or has failed. Printers are switched off or nesting is
// switched on to keep a job in the stage that is wanted, and jobWith finds it there. Most waits
// are ASSERTs, because without the job its number would be empty and the commands after it would
// mean nothing.
TEST(CommandLine, tellsOnATerminalWhatElseCanBeDoneWithAJob)
{
    using testing::HasSubstr, testing::Not;
    INSTALLATION server;
    server.start();
    const auto type = [&](const std::string& command) { return onTerminal(server, command); };
    // The number of the job whose line in the list has these texts; empty if there is none.
    const auto jobWith = [&](const std::string& status, const std::string& name) {
        // Both texts become one regular expression, so "image +active" allows for the blanks
        // between two columns, and the status must come before the name. awk prints the first
        // column without a line break and stops at the first match, so the result can go straight
        // into a command.
        return shell("cd " + KXShellWord(server.root) + " && bin/kxclient jobs | awk '/" + status + ".*" + name +
                     "/ {printf \"%s\", $1; exit}'")
            .output;
    };
    // The server makes the hot folder some time after its start; a file can be dropped only when
    // it is there.
    ASSERT_TRUE(waitUntil([&] { return std::filesystem::exists(server.root / "drop/SC-P9000"); }));
    // This job is meant to fail and is needed only near the end, where its cancellation is
    // checked.
    server.drop("SC-P9000", "letter.docx", "Dear");
    // The loop never ends, so its job surely stays active until it is cancelled.
    std::ofstream(server.root / "endless.ps") << "%!PS\n{} loop\n";

    server.client("print --no-wait " + KXShellWord(server.root / "endless.ps"));
    ASSERT_TRUE(waitUntil([&] { return !jobWith("image +active", "endless").empty(); })) << server.client("jobs");
    const std::string endless = jobWith("active", "endless");
    // Holding can't stop what is being worked on already, so the advice is to switch the printer
    // off. For a whole queue there may be several printers, hence the word PRINTER in place of a
    // name.
    EXPECT_THAT(type("bin/kxclient hold " + endless), HasSubstr("bin/kxclient switch 'SC-P9000' off"));
    EXPECT_THAT(type("bin/kxclient hold print"), HasSubstr("bin/kxclient switch PRINTER off"));
    // Needed to stop the endless program, which would otherwise keep the server busy for the rest
    // of the test.
    server.client("cancel --document " + endless);

    // A job that is done can't be released. The client offers a command that prints the document
    // again, and that command is run to see that it works as it stands.
    server.client("print --test welcome.pdf");
    const std::string told = type("bin/kxclient release " + jobWith("done", "welcome"));
    const std::size_t again = told.find("bin/kxclient print");
    ASSERT_NE(again, std::string::npos) << told;
    EXPECT_THAT(type(told.substr(again, told.find('\r', again) - again)), HasSubstr("is printed"));

    // Options in the name of a dropped file count here: of four pages only 2 and 3 are printed,
    // with two copies each.
    server.drop("SC-P9000", "exam#copies=2#pages=2-3.pdf", document({"", "", "", ""}));
    ASSERT_TRUE(waitUntil([&] { return !jobWith("done", "exam page 3").empty(); })) << server.client("jobs");
    const std::string exam = jobWith("done", "exam page 3");
    // For a finished page both commands suggest a line beginning with qpdf. It prints a document
    // called "some" that has a page 2 but no page 3, and the two copies are kept: "2, 2 printed".
    for (const std::string& command : {"move " + exam + " SC-P9000", "release " + exam}) {
        const std::string answer = type("bin/kxclient " + command);
        const std::size_t same = answer.find("qpdf");
        ASSERT_NE(same, std::string::npos) << answer;
        EXPECT_THAT(type(answer.substr(same, answer.find('\r', same) - same)), HasSubstr("some page 2 is printed"));
        const std::string page = jobWith("done", "some page 2");
        EXPECT_THAT(server.client("job " + page), HasSubstr("2, 2 printed")) << answer;
        EXPECT_EQ(jobWith("done", "some page 3"), "") << answer;
        // Otherwise the second round would find the page printed by the first one and pass without
        // a print of its own.
        server.client("cancel " + page);
    }
    server.client("cancel --document " + exam);

    server.client("addprinter Office drv-epson-wf-c869r.so");
    // The rectangle covers the whole page, 960 x 540 points, so something would be lost at the
    // edges unless the page is fitted. The drawing's 842 x 1191 points are 297 x 420 mm, the size
    // of A3.
    std::ofstream(server.root / "slides.pdf") << document({"0 0 960 540 re f"}, 960, 540);
    std::ofstream(server.root / "drawing.pdf") << document({"0 0 842 1191 re f"}, 842, 1191);
    for (const std::string name : {"slides", "drawing"}) {
        const std::string answer = type("bin/kxclient print --to Office " + name + ".pdf");
        const std::size_t whole = answer.find("bin/kxclient copy"), other = answer.find("To print", whole);
        // If there is no suggested command, both positions are npos and the comparison fails
        // before anything is cut out.
        ASSERT_LT(whole, other) << answer;
        // Only the drawing may be offered its paper size first. If "on A3:" is missing, find gives
        // npos, which is greater than whole, and the left side is false as it should be for the
        // slides.
        EXPECT_EQ(answer.find("on A3:") < whole, name == "drawing") << answer;
        std::string commands = answer.substr(whole, other - whole);
        // The advice has several lines here. Carriage returns from the terminal would become part
        // of the last word of each command.
        std::erase(commands, '\r');
        type(commands);
        EXPECT_TRUE(waitUntil([&] { return !jobWith("done", name).empty(); })) << server.client("jobs");
        EXPECT_THAT(server.client("jobs"), Not(HasSubstr("fit"))) << "all of it is printed";
        // Empties the list of finished jobs, so that the next round looks at its own.
        server.client("cancel done");
    }

    // 150 x 240 points are 53 x 85 mm, small enough that one card to a sheet wastes paper. The
    // advice has to appear for copies and for several files alike; on the roll it gives a length,
    // 30 x 84.7 mm being about 2.5 m.
    std::ofstream(server.root / "card.pdf") << document({"", ""}, 150, 240);
    for (const auto& [printed, says] :
         {std::pair{"Office --copies 6 card.pdf", "6 copies of 53 x 85 mm take a sheet each, and 10 fit side by side"},
          {"Office card.pdf card.pdf card.pdf card.pdf",
           "The first 6 pages of 53 x 85 mm take a sheet each, and 10 fit side by side: see \"Names from a list\""},
          {"SC-P9000 --copies 30 card.pdf", "30 copies of 53 x 85 mm take 2.5 m of the roll, and 21 fit side by side"}})
        EXPECT_THAT(type(std::string("bin/kxclient print --to ") + printed), HasSubstr(says));

    server.client("copy media 'Glossy paper, 720 dpi' Card");
    server.client("copy pagesetup SC-P9000 Half");
    // The slides are 960 x 540 points, 339 x 190 mm; at 50% they get 169 x 95 mm, the numbers
    // expected below. Quarter is copied after this and so has the same scale.
    server.client("set pagesetup Half x_scale=50% y_scale=50%");
    server.client("copy pagesetup Half Quarter");
    EXPECT_THAT(type("bin/kxclient print --to Half slides.pdf"),
                HasSubstr("gets 169 x 95 mm; its own size is 339 x 190"));
    std::ofstream(server.root / "full.pdf") << document({"0 0 9 9 re f"}, 3168, 90);  // as wide as the roll
    EXPECT_THAT(type("bin/kxclient print --to SC-P9000 full.pdf"), Not(HasSubstr("its own size")));
    // From here on jobs for this printer and its page set-ups stay in the queue, where they can be
    // moved.
    server.client("switch SC-P9000 off");
    // The paper is chosen for this print alone and isn't that of the page set-up. A move must
    // mention it, as must the next one with negative=on, which can't go along to Office.
    server.client("print --no-wait --to Half --media Card " + KXShellWord(server.root / "slides.pdf"));
    ASSERT_TRUE(waitUntil([&] { return !jobWith("print +waiting", "slides").empty(); })) << server.client("jobs");
    EXPECT_THAT(type("bin/kxclient move " + jobWith("print +waiting", "slides") + " Quarter"),
                HasSubstr("media_key='Card'"));
    server.client("print --no-wait --to SC-P9000 negative=on " + KXShellWord(server.root / "card.pdf"));
    ASSERT_TRUE(waitUntil([&] { return !jobWith("print +waiting", "card page 2").empty(); })) << server.client("jobs");
    EXPECT_THAT(type("bin/kxclient move --document " + jobWith("print +waiting", "card") + " Office"),
                HasSubstr("without negative=on, chosen for this print"));

    server.client("set pagesetup SC-P9000 nesting=on");
    server.client("print --no-wait --to SC-P9000 " + KXShellWord(server.root / "card.pdf"));
    // Page 2 must have arrived in the nest before it is held. It then stays behind when flush
    // closes the sheet, so the sheet is made of the first page.
    ASSERT_TRUE(waitUntil([&] { return !jobWith("nest +waiting", "card page 2").empty(); })) << server.client("jobs");
    server.client("hold " + jobWith("nest +waiting", "card page 2"));
    server.client("flush SC-P9000");
    ASSERT_TRUE(waitUntil([&] { return !jobWith("nested +waiting", "card").empty(); })) << server.client("jobs");
    // An empty answer means success. The printer is still off, so the pages of the sheet can be
    // taken back and sent elsewhere.
    EXPECT_EQ(server.client("move --document " + jobWith("nested +waiting", "card") + " Half"), "")
        << "its sheet isn't printed yet";
    // About 1 x 3.2 m, large enough that drawing it takes a while and the preview can be asked for
    // in the meantime.
    std::ofstream(server.root / "wall.pdf") << document({"0 0 2800 9000 re f"}, 2800, 9000);
    server.client("print --no-wait --to SC-P9000 " + KXShellWord(server.root / "wall.pdf"));
    // Both conditions are tried anew each time, since the job can leave this stage between the two
    // commands; the wait ends as soon as one try catches it.
    EXPECT_TRUE(waitUntil([&] {
        const std::string wall = jobWith("render +active", "wall");
        return !wall.empty() &&
               server.client("preview " + wall + " /dev/null").find("still being drawn") != std::string::npos;
    }));
    EXPECT_TRUE(waitUntil([&] { return !jobWith("nest +waiting", "wall").empty(); })) << server.client("jobs");
    // The wall waits in a sheet that nothing else fills, so a person is told how to print it now.
    // Scripts get the bare list, which the next line makes sure of.
    EXPECT_THAT(type("bin/kxclient jobs"), HasSubstr("bin/kxclient flush 'SC-P9000'"));
    EXPECT_THAT(server.client("jobs"), Not(HasSubstr("flush"))) << "a script reads it";

    ASSERT_TRUE(waitUntil([&] { return !jobWith("failed", "letter").empty(); })) << server.client("jobs");
    const std::string letter = jobWith("failed", "letter");
    // timeout sends the interrupt after 2 seconds, as Ctrl-C would. "sleep 3" types nothing but
    // keeps the input open for longer than that, so the client is interrupted while it still gives
    // time to think again and not ended by the end of its input.
    EXPECT_THAT(onTerminal(server, "timeout --foreground -s INT 2 bin/kxclient cancel " + letter, "sleep 3"),
                HasSubstr("Ctrl-C"));
    // The same number as before shows that the interrupted command has cancelled nothing.
    EXPECT_EQ(jobWith("failed", "letter"), letter) << "its file may be the only one";
    EXPECT_EQ(server.client("cancel " + letter), "") << "a script doesn't think again";
    EXPECT_EQ(jobWith("failed", "letter"), "");

    // The first page is complete, then the unknown word "nothing" stops the program. So page 1
    // waits in the nest while page 2 fails, both from one dropped file.
    server.drop("SC-P9000", "half.ps", "%!PS\nshowpage nothing");
    ASSERT_TRUE(waitUntil([&] { return !jobWith("failed", "half page 2").empty(); })) << server.client("jobs");
    ASSERT_TRUE(waitUntil([&] { return !jobWith("nest +waiting", "half").empty(); })) << server.client("jobs");
    // Both remaining jobs of the file go in one command. One has to stay in the list as cancelled,
    // since removing it too would lose the dropped document.
    server.client("cancel " + jobWith("waiting", "half") + ' ' + jobWith("failed", "half page 2"));
    EXPECT_NE(jobWith("cancelled", "half"), "") << "with the only copy of its file";
    EXPECT_EQ(server.end(SIGTERM), 0);
}
