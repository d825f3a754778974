# Shared by run, test and bench: installs what is missing, builds, lays out an installation.
caller=$PWD program=$(readlink -f "$0") arguments=("$@")
cd "$(dirname "$program")" || exit 1
top=$PWD
preset=${preset:-release}
build=$top/build/$preset
installation=$top/installation

say() { printf '%s\n' "$*"; }

# install_packages SECTION...: only what this machine lacks.
install_packages() {
    local section wanted missing
    for section in "$@"; do
        wanted="$wanted $(awk -v s="[$section]" '/^\[/ {on = $0 == s; next} on && !/^#/' install/packages)"
    done
    missing=$(for package in $wanted; do
        [ "$(dpkg-query -W -f='${db:Status-Status}' "$package" 2>/dev/null)" = installed ] || printf '%s ' "$package"
    done)
    [ -n "$missing" ] || return 0
    say "Installing packages: $missing"
    local root=
    [ "$(id -u)" = 0 ] || root=sudo
    $root env DEBIAN_FRONTEND=noninteractive dpkg --configure -a      # an earlier run may have been stopped in the middle
    $root apt-get update -qq &&
        $root env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing >/dev/null ||
        { say "These packages can't be installed: $missing"; exit 1; }
}

# build_targets TARGET...: says nothing when all is up to date.
build_targets() {
    # What root writes there would keep this user from building again.
    [ -z "${already_built:-}" ] || return 0
    local log=$build.log notice status
    mkdir -p build
    if [ ! -f "$build/build.ninja" ]; then
        say "Configuring"
        cmake --preset "$preset" >"$log" 2>&1 || { tail -30 "$log"; exit 1; }
    fi
    (sleep 2 >/dev/null && say "Building (the first time takes some minutes)") &
    notice=$!
    flock "$build" ninja -C "$build" "$@" >"$log" 2>&1
    status=$?
    kill $notice 2>/dev/null
    [ $status = 0 ] || { grep -A5 -E 'error|FAILED|undefined' "$log" | head -60; say "The build failed; all of it: $log"; exit 1; }
}

# The process that holds the installation's lock.
server_process() {
    local id
    id=$(cat "$installation/lock/ovserver.lock" 2>/dev/null)
    [[ -n $id && $(cat "/proc/$id/comm" 2>/dev/null) == ov* ]] && echo "$id"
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
    exec env -C "$caller" sudo env already_built=yes "$program" "${arguments[@]}"
}

start_command=(bin/ovserver etc/kx.conf)
stop_server() {
    local id i
    id=$(server_process) || return 0
    get_rights
    [ "$(cat "/proc/$(awk '/^PPid/ {print $2}' "/proc/$id/status")/comm")" != servercontrol ] ||
        { say "The server manager runs this server and would start it again. Quit the manager first"; exit 1; }
    say "Stopping the server"
    mapfile -d '' start_command <"/proc/$id/cmdline"
    [ -z "$(unit)" ] || systemctl stop "$(unit)"
    server_process >/dev/null || return 0
    kill "$id" || exit 1
    for i in $(seq 1 400); do server_process >/dev/null || return 0; sleep 0.1; done
    say "The server (process $id) doesn't end"; exit 1
}

# The user whose server has run in an installation gets the directory itself, which somebody else may have made, and what
# root has left in it.
give_to_owner() {
    local owner
    owner=$(find "$installation/lock" "$installation" -maxdepth 0 ! -user 0 -printf '%U:%G\n' 2>/dev/null | head -1)
    [ "$(id -u)" != 0 ] || [ -z "$owner" ] ||
        { chown "$owner" "$installation"; chown -Rh --from=0 "$owner" "$installation"; }
}

# Lays out the installation again when something in it has changed. What its owner has there stays. The new files are
# written beside the old ones, so that a full disk leaves those as they are, and the server stands still only while they
# change places. A later call makes good for one that was broken off.
lay_out() {
    # The files know the place that they will have.
    local stamp=$installation/.laid-out staging=$installation/.new newest
    local new=$staging$installation
    newest=$(find "$build/tree" "$top/install" -type f -newer "$stamp" -print -quit 2>/dev/null || echo new)
    # An update may come from older sources than the last one.
    [ "${arguments[0]:-}" != update ] || cmp -s "$build/tree/lib/built_from" "$installation/lib/built_from" || newest=other
    [ -f "$stamp" ] && [ -z "$newest" ] && return 0
    get_rights
    say "Laying out the installation in $installation"
    mkdir -p "$installation/lib/icc"
    rm -rf "$staging" "$build/install_manifest.txt" "$top/build/install.log"  # which may be another user's
    trap 'rm -rf "$installation/.new"' EXIT
    DESTDIR=$staging cmake --install "$build" --prefix "$installation" >"$top/build/install.log" 2>&1 ||
        { tail -20 "$top/build/install.log"; exit 1; }
    stop_server
    touch -d @0 "$stamp"
    cp -rn "$new/lib/icc/." "$installation/lib/icc"
    rm -r "$new/lib/icc"
    # Into the folders that are there, which may be links or lie on other disks.
    local folder
    (cd "$new" && find . -type d) | while read -r folder; do
        mkdir -p "$installation/$folder" &&
            find "$new/$folder" -maxdepth 1 ! -type d -exec mv -f -t "$installation/$folder" {} + || exit 1
    done || exit 1
    rm -r "$staging"
    trap - EXIT
    give_to_owner
    touch "$stamp"
}
