# Shared by run, test and bench: installs what is missing, builds, lays out an installation.
caller=$PWD program=$(readlink -f "$0") arguments=("$@")
begun=${begun:-$(date +%s.%N)}
PATH+=:/usr/sbin:/sbin  # dpkg needs them, and root who has come by su lacks them
cd "$(dirname "$program")" || exit 1
top=$PWD
preset=${preset:-release}
build=$top/build/$preset
staging=$top/build/staging-$(id -u)  # nobody else could remove what his broken-off update leaves

say() { printf '%s\n' "$*"; }

# use_installation DIRECTORY: the one that the rest is about.
use_installation() {
    local others
    installation=$(readlink -m "$1")
    identity=$(stat -c '%u %d %i' "$installation" 2>/dev/null) || return 0  # it is yet to be made
    owner=${identity%% *}
    # Others could have led root astray there, except its owner and the user whose scripts these are.
    others=$(namei -o "$1" | awk 'NR > 1 {print $2}' |
        grep -vxF -e root -e "$(find "$installation" -maxdepth 0 -printf %u)" -e "$(find . -maxdepth 0 -printf %u)")
    if [ "$(id -u)" = 0 ] && [ -n "$others" ]; then
        say "$installation belongs to $(stat -c %U "$installation")," \
            "and a folder or link on the way there to somebody else"
        exit 1
    fi
    [ "$(stat -Lc %u "$installation/lock" 2>/dev/null || echo "$owner")" = "$owner" ] || {
        say "$installation belongs to $(stat -c %U "$installation"), and the server in it has run as" \
            "$(stat -Lc %U "$installation/lock"). Give all of it to one user: chown -R USER: ${installation@Q}"
        exit 1; }
}

# as_user ID COMMAND...: also a function of these scripts that needs no more of their variables than where the build is.
as_user() (
    # In a session of its own it can't type commands into root's terminal.
    # Ctrl-C doesn't get there either: it ends this shell, which then ends the command.
    setsid setpriv --reuid="$1" --regid="$(id -g "$1")" --init-groups --reset-env \
        bash -c "$(declare -f; declare -p top preset build); \"\$@\"" - "${@:2}" <&0 &
    trap "kill -- -$! 2>/dev/null" EXIT
    wait $!
    status=$?
    trap - EXIT
    exit $status
)

# Does in the installation, as its owner, what happens there: he could have put anything in its place.
as_owner() (
    cd "$installation" 2>/dev/null || exit 1
    [ "$(stat -c '%u %d %i' .)" = "$identity" ] || { say "$installation isn't the directory that it was" >&2; exit 1; }
    exec 9<&-  # what is started here mustn't keep the build's lock
    if [ "$(id -u)" != 0 ] || [ "$owner" = 0 ]; then "$@"; exit; fi
    # It never gets root's terminal, where it could swallow a part of what root types next.
    [ ! -t 0 ] || exec </dev/null
    [ ! -t 2 ] || exec 2> >(exec cat >&2)
    if [ -t 1 ]; then as_user "$owner" "$@" | cat; exit "${PIPESTATUS[0]}"; fi
    as_user "$owner" "$@"
)

# Says so on another system than Debian 12 and what is made from it, which has at least its C library.
is_debian_12() {
    local version library architecture
    version=$(cat /etc/debian_version 2>/dev/null)
    library=$(dpkg-query -W -f='${Version}' libc6 2>/dev/null)
    architecture=$(dpkg --print-architecture 2>/dev/null || uname -m)
    [[ $version == 12* || $library == 2.36-9* ]] && [[ $architecture =~ ^(amd64|arm64)$ ]] && return
    say "This system needs Debian 12 with 64 bits, on a computer or virtual machine of its own." \
        "Here is $(. /etc/os-release; echo "$PRETTY_NAME"), $architecture"
    return 1
}

# missing_packages SECTION...: those that this machine lacks.
missing_packages() {
    local section wanted installed
    for section in "$@"; do
        wanted="$wanted $(awk -v s="[$section]" '/^\[/ {on = $0 == s; next} on && !/^#/' install/packages)"
    done
    installed=$(dpkg-query -W -f='${db:Status-Status} ${Package}\n' $wanted 2>/dev/null | sed -n 's/^installed //p')
    printf '%s\n' $wanted | grep -vxF "$installed" | tr '\n' ' '
}

install_packages() {  # SECTION...
    local missing removed
    missing=$(missing_packages "$@")
    [ -n "$missing" ] || return 0
    is_debian_12 || { trap - EXIT; exit 1; }  # nothing was broken off
    say "Installing packages: $missing"
    local root=
    [ "$(id -u)" = 0 ] || root=sudo
    $root true || {
        # Who is in that group has only mistyped the password.
        id -nG | grep -qw sudo || {
            trap - EXIT
            say "sudo doesn't let you do that yet. Give this, restart the computer, and come back:"
            say "  su -lc 'apt-get install -y sudo; adduser $(id -un) sudo'"; }
        exit 1; }
    $root env DEBIAN_FRONTEND=noninteractive dpkg --configure -a      # an earlier run may have been stopped in the middle
    $root apt-get update -qq ||  # one source of several may be dead, and the others have all
        say "Going on without that. If another program is installing packages, this waits for its end"
    removed=$(apt-get install -s --no-install-recommends $missing 2>/dev/null | sed -n 's/^Remv \([^ ]*\).*/\1/p')
    [ -z "$removed" ] || say "They take the place of:" $removed
    $root env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends \
        -o DPkg::Lock::Timeout=900 $missing >/dev/null ||
        { say "These packages can't be installed: $missing"; exit 1; }
}

# build_targets TARGET...: says nothing when all is up to date.
build_targets() {
    [ -z "${already_built:-}" ] || return 0
    local log=$build.log notice status builder made_for
    builder=$(stat -c %u .)
    # What root writes there would keep that user from building again.
    if [ "$(id -u)" = 0 ] && [ "$builder" != 0 ] && as_user "$builder" test -w "$top" 2>/dev/null; then
        # Earlier versions did so. The tests' installations have owners of their own.
        [ ! -e build ] || find build -path 'build/*/scratch' -prune -o ! -user "$builder" -exec chown -h "$builder" {} +
        as_user "$builder" build_targets "$@" || exit
        return
    fi
    [ -e build ] || [ -w . ] || {
        say "This folder belongs to $(stat -c %U .). Give it to yourself: sudo chown -R $(id -un): ${top@Q}"
        trap - EXIT
        exit 1; }
    mkdir -p build
    [ -w build ] || {
        say "$top/build belongs to $(stat -c %U build). Only that user and root can build there"
        trap - EXIT  # nothing was broken off
        exit 1; }
    [ -w ~ ] || export CCACHE_DISABLE=1  # its files lie at home
    # Its files name the place that the sources had. Where they were moved or copied to, it begins anew.
    made_for=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$build/CMakeCache.txt" 2>/dev/null)
    [ "${made_for:-.}" -ef . ] || rm -rf "$build"
    [ ! -f "$build/build.ninja" ] || [ -s "$build/build.ninja" ] || rm -rf "$build"  # a power cut has emptied it
    if [ ! -f "$build/build.ninja" ]; then
        say "Configuring"
        cmake --preset "$preset" >"$log" 2>&1 || { tail -30 "$log"; is_debian_12; exit 1; }
    fi
    (sleep 2 &>/dev/null && say "Building (the first time takes some minutes)") &
    notice=$!
    (
        flock 8
        # A power cut leaves files with nothing in them, which ninja takes for built. Its phony targets are the sources.
        ninja -C "$build" -t targets all | sed -n '/: phony$/!s/: [^:]*$//p' | tr '\n' '\0' |
            env -C "$build" find -files0-from - -maxdepth 0 -type f -size 0 -delete 2>/dev/null
        # Ninja starts two compilers more than there are processors, and each takes up to 400 MB beside what else runs.
        compilers=$(awk '/^MemTotal/ {print int($2 / 600000) + ($2 < 600000)}' /proc/meminfo)
        [ "$compilers" -gt "$(($(nproc) + 1))" ] || set -- -j "$compilers" "$@"
        exec ninja -C "$build" "$@"
    ) 8<"$build" >"$log" 2>&1
    status=$?
    kill $notice 2>/dev/null
    [ $status = 0 ] || {
        grep -A5 -E 'error|FAILED|undefined' "$log" | head -60
        say "The build failed; all of it: $log"
        is_debian_12
        exit 1; }
}

# For as_owner, as are the other functions with relative paths. Where the owner has made a pipe, cat would wait for ever.
content() { dd if="$1" iflag=nonblock bs=1M status=none 2>/dev/null; }

# An ended process may still be listed, in some containers for ever. Root can't look at more of others' processes there.
# One whose first thread has ended holds its files until the last one has.
is_running() { [[ $1 =~ ^[0-9]+$ && $(cat "/proc/$1/task/"*/stat 2>/dev/null) == *") "[!XZ]* ]]; }

# The process that holds the installation's lock.
server_process() {
    local id
    id=$(content lock/ovserver.lock)
    # A copied installation also has the lock file, but that server works in the original.
    is_running "$id" && [[ $(cat "/proc/$id/comm" 2>/dev/null) == ov* ]] &&
        { [ ! -e "/proc/$id/cwd" ] || [ "/proc/$id/cwd" -ef . ]; } && echo "$id" && return
    # After "rm -rf installation/*" it goes on without its lock, and keeps the next one from its ports.
    for id in $(grep -ls '^ov' /proc/[0-9]*/comm | cut -d/ -f3); do
        [[ $(readlink "/proc/$id/exe") == "$PWD/bin/ov"*" (deleted)" ]] && echo "$id" && return
    done
    return 1
}

# The file and the installation of each systemd unit that starts a server or render node.
units() {
    grep -Hs '^ExecStart=/.*/bin/ov\(server\|slave\)' /etc/systemd/system/*.service |
        sed 's|:ExecStart=| |; s|/bin/ov[^/]*\( .*\)*$||'
}

# The unit of this installation, which may go by another path there.
unit() {
    local file directory
    command -v systemctl >/dev/null || return
    while read -r file directory; do
        [ "$directory" -ef "$installation" ] && basename "$file" && return
    done < <(units)
}

# Goes on as root, unless this user may do all that follows.
get_rights() {
    [ "$(id -u)" = 0 ] || [ ! -e "$installation" ] || { [ -O "$installation" ] && [ -z "$(unit)" ]; } && return
    say "The rest needs the rights of root"
    exec env -C "$caller" sudo env already_built=yes begun="$begun" "$program" "${arguments[@]}" 9<&-  # it takes the lock itself
}

# A server that a killed manager has left behind belongs to the next one that is opened there.
is_managed() {
    local id
    grep -qsz '^ORVANE_SERVER_MANAGER=' "/proc/$(server_process)/environ" || return
    for id in $(grep -ls '^servercontrol$' /proc/[0-9]*/comm | cut -d/ -f3); do
        [ "/proc/$id/cwd" -ef . ] && return
    done
    return 1
}
end_server() {
    local id
    id=$(server_process) || return 0
    kill "$id" || return
    for _ in $(seq 1 400); do is_running "$id" || return 0; sleep 0.1; done  # it gives its lock back a little earlier
    say "The server (process $id) doesn't end"
    return 1
}
stop_server() {
    as_owner server_process >/dev/null || return 0
    get_rights
    ! as_owner is_managed ||
        { say "The server manager runs this server and would start it again. Quit the manager first"; exit 1; }
    say "Stopping the server. What is coming out of a printer begins anew at the next start"
    (trap '' INT  # it would go on ending after that
     [ -z "$(unit)" ] || systemctl stop "$(unit)"
     as_owner end_server) || exit 1
}

# Lays out the installation again when something in it has changed. What its owner has there stays, and so do folders
# that are links or lie on other disks. A later call makes good for one that was broken off.
lay_out() {
    local state
    exec 9<"$build"
    flock 9  # two calls mustn't do the same at once
    [ -n "${identity:-}" ] || use_installation "${installation:-$top/installation}"
    # Its files know their place, so they are also laid out again where it has moved.
    state="$installation $(find "$build/tree" "$top/install" -type f -printf '%P %s %T@\n' | LC_ALL=C sort | sha256sum)"
    # Who has started over with "rm -rf installation/*", or has removed only lib, has left that file there.
    { as_owner test -e bin/ovserver -a -e lib/built_from && [ "$(as_owner content .laid-out)" = "$state" ]; } ||
        replace_files "$state"
    as_owner touch -d "@$begun" .laid-out 2>/dev/null  # sources that have changed since may not be in it
    exec 9<&-
}

replace_files() {
    local needed room
    get_rights
    say "Laying out the installation in $installation"
    if [ ! -e "$installation" ]; then
        # It belongs to the user who has the sources, also where root comes first.
        { [ "$(id -u)" = 0 ] && as_user "$(stat -c %u .)" mkdir "$installation" 2>/dev/null; } || mkdir -p "$installation"
        use_installation "$installation"
    fi
    rm -rf "$staging" "$build/install_manifest.txt" "$top/build/install.log"  # which may be another user's
    DESTDIR=$staging cmake --install "$build" --prefix "$installation" >"$top/build/install.log" 2>&1 ||
        { tail -20 "$top/build/install.log"; exit 1; }
    needed=$(du -sk "$staging" | cut -f1)
    room=$(as_owner df --output=avail . lib 2>/dev/null | sed 1d | sort -n | head -1)
    [ "$room" -gt "$needed" ] || { say "The disk is too full: that needs $((needed / 1024 + 1)) MB"; exit 1; }
    stop_server
    as_owner rm -f .laid-out
    new_files . ! -path './lib/icc/*' | as_owner tar -xp &&
        new_files ./lib/icc | as_owner tar -xp --skip-old-files &&
        as_owner sync -f . lib &&  # else a power cut soon after leaves programs with nothing in them
        say "$1" | as_owner tee .laid-out >/dev/null || exit 1
    rm -rf "$top"/build/staging* 2>/dev/null  # another user's may have to stay
}
# Without the folders: tar closes those that are there while it works, and a broken-off update would leave them closed.
new_files() (cd "$staging$installation" && find "$@" ! -type d -print0 | tar -c --null -T -)
