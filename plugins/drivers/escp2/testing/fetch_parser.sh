#!/bin/sh
# fetch_parser.sh DIRECTORY: puts gutenprint's parser of ESC/P2 streams there, from Debian's source package, and nothing of
# it anywhere else. The package's address follows from this machine's own apt sources; apt gets directories of its own.
set -e
parser=$1/parse-escp2
[ -s "$parser" ] && exit 0
mkdir -p "$1/lists/partial" "$1/cache/archives/partial"
cd "$1"
suite=$(. /etc/os-release && echo "$VERSION_CODENAME")
cat /etc/apt/sources.list /etc/apt/sources.list.d/*.list 2>/dev/null |
    awk -v suite="$suite" '$1 == "deb" { for (i = 2; i <= NF; i++) if ($i == suite) { sub(/^deb/, "deb-src"); print; exit } }' >sources.list
if [ ! -s sources.list ]; then
    awk -v suite="$suite" '/^URIs:/ { uri = $2 } /^Suites:/ { for (i = 2; i <= NF; i++) if ($i == suite) { print "deb-src", uri, suite, "main"; exit } }' \
        /etc/apt/sources.list.d/*.sources >sources.list
fi
set -- -qq -o Dir::Etc::sourcelist="$PWD/sources.list" -o Dir::Etc::sourceparts=- -o Dir::State::lists="$PWD/lists" -o Dir::Cache="$PWD/cache" \
    -o APT::Sandbox::User= -o Acquire::http::Timeout=20 -o Acquire::Retries=1
apt-get "$@" update
apt-get "$@" source --download-only --tar-only gutenprint
tar -xf gutenprint_*.orig.tar.* --wildcards --strip-components=2 '*/test/parse-escp2'
rm -rf lists cache gutenprint_*
[ -s "$parser" ]
