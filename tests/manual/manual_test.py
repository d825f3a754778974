#!/usr/bin/env python3
"""Does all tasks of a page of the manual, one after the other, or checks the links of all pages.

  tests/manual/manual_test.py docs/jobs.md build/release
  tests/manual/manual_test.py links

Each page has a machine of its own, with processes and a network that nobody else sees. The ports of a fresh server are
free there, and all of the manual's addresses are there, too. What a page takes for granted, such as printers and files,
is made by taken_for_granted.sh. The tables below name what can't be done in a test, and what is done otherwise.
"""
import os
import re
import subprocess
import sys
import tempfile
import time
from collections import Counter
from pathlib import Path

SOURCES = Path(__file__).resolve().parents[2]
MANUAL = ["README.md", *sorted(f"docs/{page.name}" for page in SOURCES.glob("docs/*.md"))]

# Lines with one of these texts are left out.
LEFT_OUT = {
    "sudo ": "changes this machine",
    "systemctl stop": "changes this machine",
    "| at ": "leaves work for this machine",
    "xdg-": "changes a user's desktop",
    "git ": "changes the sources",
    "./test": "is what runs this",
    "lp -d ": "needs a queue of CUPS, which only root can make",
    "bin/ovslave ": "needs a second computer",
    "--server OTHER ": "needs another server",
    "maintain PRO-4000": "needs a real printer, which has papers",
    "media HP ": "needs a real printer, which has said that it keeps private jobs",
    "Personnel": "is for the same printer",
    "freshen PRODUCTFILE": "isn't part of the system",
}
# Blocks that begin so hold no commands.
NO_COMMANDS = {
    "[Print]": "a share of Samba",
    "set mailserver ": "settings of Monit",
    "Kelvaro Updater.app": "the place of the updater program",
    "<freshen version=": "a catalog of updates",
    "<package type=": "a line of a catalog",
}
# These go on until Ctrl-C.
ENDLESS = ["bin/kxclient watch", "bin/kxclient log", "bin/ovserver -safe etc/kx.conf", "installation/bin/servercontrol"]
# What a reader writes in place of these.
EXAMPLES = {
    "HOST": "localhost",
    "05e393eb5e7ad2a8": "$(awk '/Removed Pagesetup Window/ {print $NF}' ovserver.log)",
    "1798770418314036": "$(bin/kxclient versions media Roll | awk 'END {print $1}')",
    "setsid -f installation": "installation",  # so that it can be ended
    "date -d 2027-01-01 ": "date -d tomorrow ",  # all that was printed has been printed today
}
# What is done before the tasks with these texts, since earlier ones have left something else.
BEFORE = {
    "/notice/ && ": "bin/kxclient print --no-wait --to Shelf ~/notice.pdf",
    "addprinter New ": "bin/kxclient rename printer Entrance Roll",
    "{gid: 2001}": "bin/kxclient adduser tom",
    "server is silent": "set +o pipefail",  # grep finds nothing
    "Move to a new computer\nmkdir": "./run stop; rm -r installation",
    'rm -rf "$(realpath installation)"': "unset KXCLIENT_USER KXCLIENT_PASSWORD",
    " row.tif": "bin/kxclient set media Roll sheet_width=0",  # this roll is wider
    "| grep letter": "until bin/kxclient jobs print | grep letter; do sleep 0.2; done",
}


def sections(page):
    """Each heading, with the text under it."""
    parts = re.split(r"^#+ (.*)\n", (SOURCES / page).read_text(), flags=re.M)
    return list(zip(parts[1::2], parts[2::2]))


def blocks(page):
    """Each indented block, with the heading over it."""
    for heading, text in sections(page):
        for block in re.findall(r"(?:^ {4}.*\n\n*)+", text, re.M):
            yield heading, "\n".join(line.strip() for line in block.splitlines()).strip()


# ---- links


def anchors(page):
    """As the usual forges make them of headings."""
    seen = Counter()
    for heading, _ in sections(page):
        anchor = re.sub(r"[^\w\- ]", "", heading.lower()).replace(" ", "-")
        yield f"{anchor}-{seen[anchor]}" if seen[anchor] else anchor
        seen[anchor] += 1


def wrong_links():
    for page in [*MANUAL, "CONTRIBUTING.md"]:
        for heading, text in sections(page):
            for link in re.findall(r"\]\(([^)\s]+)\)", text):
                if re.match(r"https?:", link):
                    continue
                name, _, anchor = link.partition("#")
                target = (SOURCES / page).parent / name if name else SOURCES / page
                if not target.exists():
                    yield f'{page}, "{heading}": there is no file for the link {link}'
                elif anchor and anchor not in anchors(target):
                    yield f'{page}, "{heading}": there is no heading for the link {link}'


def stale_entries():
    manual = "\n".join(f"{heading}\n{block}\n" for page in MANUAL for heading, block in blocks(page))
    for text in [*LEFT_OUT, *NO_COMMANDS, *ENDLESS, *EXAMPLES, *BEFORE]:
        if text not in manual:
            yield f"No command of the manual has {text!r} any more: take it out of {__file__}"


# ---- commands

OWN_MACHINE = ["unshare", "--net", "--pid", "--fork", "--kill-child", "--mount-proc"]
SET_UP = """
PATH=$PATH:/sbin:/usr/sbin
ip link set lo up
ip address add 192.0.2.1/24 dev lo  # also all others of this network
if [ -d /etc/systemd/system ]; then mount -t tmpfs tmpfs /etc/systemd/system; fi  # ./run mustn't find real servers
"""
SKIPPED = 77  # for ctest


class READER:
    """Somebody who has the sources, where he has started a fresh server by ./run."""

    def __init__(self, home, build):
        self.home = home
        self.sources = home / "orvane"
        self.installation = self.sources / "installation"
        self.patience = 300 if build.name == "release" else 3000  # seconds for a task

        (self.sources / "build").mkdir(parents=True)
        (self.sources / "build" / build.name).symlink_to(build)
        (self.sources / "install").symlink_to(SOURCES / "install")
        subprocess.run(["cp", "-r", SOURCES / "run", SOURCES / "tools", self.sources], check=True)
        (self.installation / "etc").mkdir(parents=True)
        (self.installation / "etc/kx.conf").write_text(f"allowed_directories = {home}\n")

        for folder in "data", "mnt/flatbed", "mnt/office/posters", "opt", "srv/customers", "tmp":
            (home / folder).mkdir(parents=True)
        (home / "opt/orvane").symlink_to(self.installation)
        (home / "environment").touch()
        os.environ.update(HOME=str(home), preset=build.name, already_built="yes", QT_QPA_PLATFORM="offscreen")
        self.run("./run", self.sources)

    def run(self, commands, folder):
        """Answers what they say, or raises it. What they export stays. All passwords are "letmein"."""
        script = f"""
            . ~/environment
            trap 'export -p >~/environment' EXIT
            trap 'echo "This has failed: $BASH_COMMAND"' ERR
            set -eo pipefail
            {commands}"""
        shell = ["timeout", str(self.patience), "bash", "-c", 'yes letmein | bash -c "$0" 2>&1', script]
        done = subprocess.run(shell, cwd=folder, stdout=subprocess.PIPE, text=True)
        if done.returncode:
            raise RuntimeError(done.stdout + ("It doesn't end" if done.returncode == 124 else ""))
        return done.stdout

    def do(self, heading, block):
        if block.startswith(tuple(NO_COMMANDS)):
            return
        before = [commands for text, commands in BEFORE.items() if text in f"{heading}\n{block}\n"]
        lines = [self.typed(line) for line in block.split("\n") if not any(text in line for text in LEFT_OUT)]
        commands = self.with_jobs("\n".join(before + lines))
        in_sources = re.search(r"\./run|\binstallation\b", commands)
        self.run(commands, self.sources if in_sources else self.installation)
        if "./run stop" in commands:
            self.run("./run", self.sources)

    def typed(self, line):
        """What the reader types for a line of the manual."""
        line = re.sub(r"^([\d*/-]+ ){5}", "", line)  # the times of a line for cron
        line = re.sub(r"(?<![\w.])/(data|mnt|opt|srv|tmp)\b", rf"{self.home}/\1", line)
        for example, own in EXAMPLES.items():
            line = line.replace(example, own)
        if line in ENDLESS:
            return f"timeout --signal=INT 3 {line} || [ $? = 124 ]"
        if setting := re.match(r"\w+ = ", line):
            file = "installation/etc/kx.conf"
            return f"grep '^{setting[0]}' {file}; sed -i 's|^{setting[0]}.*|{line}|' {file}; ./run stop"
        if re.match(r"bin/kxclient (hold|move) ", line):
            return f"until {line}; do sleep 1; done"  # jobs that are just being worked on are left out
        return line

    def with_jobs(self, commands):
        """With the numbers of jobs that wait, in place of 12 and the like."""
        numbers = {}

        def waiting_job(example):
            if example[0] not in numbers:
                answer = self.run("bin/kxclient print --no-wait --to Shelf poster.pdf", self.installation)
                numbers[example[0]] = number = re.search(r"job (\d+)", answer)[1]
                self.wait(lambda: f" {number} " in self.jobs("print"))
            return numbers[example[0]]

        if "bin/kxclient" not in commands:
            return commands
        return re.sub(r"(?<= )(12|13|14|79|80|81)(?=[ ;]|$)", waiting_job, commands, flags=re.M)

    def jobs(self, queue=""):
        return self.run(f"bin/kxclient jobs {queue}", self.installation)

    def wait(self, is_done):
        end = time.monotonic() + self.patience / 3
        while not is_done() and time.monotonic() < end:
            time.sleep(0.2)

    def unprinted(self):
        """What is left in hot folders, and jobs that have failed or aren't drawn: nothing else tells of them."""
        drop = self.installation / "drop"

        def under_way():
            files = [str(path) for path in drop.rglob("*") if path.is_file()]
            return files + re.findall(r"^ *\d+ +(?:spool|autodetect|image|render)(?! +failed).*", self.jobs(), re.M)

        self.wait(lambda: not under_way())
        failed = re.findall(r"^.* failed (?!.* broken ).*", self.jobs(), re.M)  # taken_for_granted.sh has made that one
        return under_way() + failed


def do_page(page, build):
    """Answers what has failed."""
    failures = []
    with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as home:
        reader = READER(Path(home), build)
        reader.run(f"bash '{SOURCES}/tests/manual/taken_for_granted.sh' {page}", reader.installation)
        for heading, block in blocks(page):
            try:
                reader.do(heading, block)
            except (RuntimeError, OSError) as error:
                failures.append(f'{page}, "{heading}":\n{error}')
        failures += [f"{page} leaves this unprinted: {what}" for what in reader.unprinted()]
        reader.run("./run stop", reader.sources)
    return failures


def main(what, build=None):
    if what == "links":
        complaints = [*wrong_links(), *stale_entries()]
    elif not any(blocks(what)):
        complaints = []
    elif os.getpid() == 1:  # the first process of the page's own machine
        subprocess.run(["sh", "-ec", SET_UP], check=True)
        complaints = do_page(what, Path(build))
    elif subprocess.run([*OWN_MACHINE, "true"]).returncode == 0:
        os.execvp("unshare", [*OWN_MACHINE, sys.executable, __file__, what, os.path.abspath(build)])
    else:
        print("A machine of its own can't be had here: that needs root")
        return SKIPPED
    print(*complaints, sep="\n")
    return bool(complaints)


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:]))
