# Shared by run, test and bench: installs what is missing, builds, lays out an installation.
cd "$(dirname "$(readlink -f "$0")")" || exit 1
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
    id=$(cat "$installation/lock/ovserver.lock" 2>/dev/null) && [ -n "$id" ] && kill -0 "$id" 2>/dev/null && echo "$id"
}

stop_server() {
    local id i
    id=$(server_process) || return 0
    say "Stopping the server"
    kill "$id"
    for i in $(seq 1 400); do kill -0 "$id" 2>/dev/null || return 0; sleep 0.1; done
    say "The server (process $id) doesn't end"; exit 1
}

# Lays out the installation again when something in it has changed. A running server is stopped first.
lay_out() {
    local stamp=$installation/.laid-out newest
    newest=$(find "$build/tree" "$top/install" -type f -newer "$stamp" -print -quit 2>/dev/null || echo new)
    [ -f "$stamp" ] && [ -z "$newest" ] && return 0
    stop_server
    say "Laying out the installation in $installation"
    cmake --install "$build" --prefix "$installation" >"$top/build/install.log" 2>&1 || { tail -20 "$top/build/install.log"; exit 1; }
    touch "$stamp"
}
