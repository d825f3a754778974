# What a page of the manual takes for granted. $1 is the page. This runs in the folder of the installation, before the
# page's first command.
set -e

# printer NAME MODEL [ADDRESS]
printer() { bin/kxclient addprinter "$@" >/dev/null; }

# set_up CLASS OLD NEW: a copy.
set_up() { bin/kxclient copy "$@" >/dev/null; }

# document NAME PAGES WIDTH HEIGHT: a PDF with a blue rectangle on each page. Lengths are points.
document() {
    gs -q -sDEVICE=pdfwrite -dDEVICEWIDTHPOINTS="$3" -dDEVICEHEIGHTPOINTS="$4" -o "$1" \
        -c "$2 {.2 .4 .6 setrgbcolor 20 20 100 60 rectfill showpage} repeat"
}
posters() { for name in "$@"; do document "$name" 1 144 216; done; }
plans() { for name in "$@"; do document "$name" 8 144 216; done; }
cards() { document cards.pdf 1 241 156; }

pictures() { for name in "$@"; do convert -size 72x108 gradient:blue-white "$name"; done; }

roll() {
    printer Roll SC-P9000
    bin/kxclient set media Roll x_resolution=360 y_resolution=360 >/dev/null  # metres of paper are soon drawn
}
office() { printer Office WF-C869R --set 'Sheet size=A4'; }
flatbed() { printer Flatbed 'Teckwin TS2513L'; }

# A job that has failed, called "broken".
failed_job() {
    head -c 200 poster.pdf >broken.pdf
    ! bin/kxclient print broken.pdf >/dev/null 2>&1
}

posters poster.pdf
printer Shelf SC-P9000  # which is off, so that jobs wait there: those that the page calls 12 and the like
bin/kxclient switch Shelf off >/dev/null

case $1 in
README.md)
    cp poster.pdf ..
    ;;
docs/printing.md)
    roll
    office
    flatbed
    cards
    document flyer.pdf 2 144 216
    document wall.pdf 1 11339 200
    plans plans.pdf notes.pdf letter.pdf
    document poster.pdf 1 1191 1684  # larger than what its crops take
    document long.pdf 1 144 9200
    posters any.pdf label.pdf plan.pdf P-1.pdf P-2.pdf
    document slides.pdf 1 960 540
    python3 -m zipfile -c plans.zip P-1.pdf P-2.pdf
    mkdir photos
    pictures logo.png photo.jpg row.tif tile.tif photos/fair.tif
    ;;
docs/files.md)
    roll
    office
    plans notes.pdf
    posters banner.pdf letter.pdf letterhead.pdf new3.pdf old.pdf
    pictures logo.png marks.png
    ;;
docs/colours.md)
    roll
    office
    flatbed
    printer Canon iPF785
    printer Vinyl SC-S80600
    plans notes.pdf
    posters blank.pdf plan.pdf strip.pdf
    pictures logo.png photo.jpg
    convert photo.jpg -colorspace CMYK target.tif
    for profile in glossy.icc link.icc newsprint.icc; do cp lib/icc/match/cmyk.icc $profile; done
    ;;
docs/jobs.md)
    printer Roll SC-P9000 192.0.2.10
    socat -u TCP-LISTEN:9100,fork /dev/null >/dev/null 2>&1 &  # printers that take everything, at all addresses
    office
    printer Window SC-P9000
    set_up pagesetup Roll Posters
    plans plans.pdf
    mkdir -p ~/srv/evening
    posters letter.pdf urgent.pdf ~/notice.pdf ~/srv/evening/plan.pdf
    bin/kxclient print poster.pdf >/dev/null 2>&1
    mv prints/poster_*.ep2 prints/poster_12.ep2
    mkdir -p ~/fair/Roll
    posters ~/fair/Roll/stand.pdf
    failed_job
    ;;
docs/administration.md)
    printer Window SC-P9000
    printer Canon iPF830
    set_up pagesetup SC-P9000 Posters
    echo 'lena,letmein' >class.csv
    ;;
docs/network.md)
    roll
    office
    plans notes.pdf
    ;;
docs/update-service.md)
    echo letmein | bin/kxclient adduser anna >/dev/null
    mkdir -p new/lib
    echo '<freshen version="1.0"/>' >catalog.xml
    ;;
esac
