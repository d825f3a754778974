#pragma once
// One walk through a PDF document shows everything that its pages draw with to finders. Each finder answers one
// question, and only looks. What must be otherwise in the document, it changes when all pages are known.

#define POINTERHOLDER_TRANSITION 4
#include <qpdf/QPDFObjectHandle.hh>

#include <map>
#include <string>
#include <vector>

constexpr int DEEPEST = 40;  // forms in forms

// What a page, or a part of it, draws with.
using USES = unsigned;  // a sum of these
constexpr USES SPOTS = 1;
constexpr USES MIXTURES = 2;            // colours of several inks, which get no plates
constexpr USES INCOMPLETE = 4;          // a gradient or picture that can't be drawn
constexpr USES FIELD_OF_LINES = 16;     // whose text only the newer reader breaks into lines
constexpr USES FIELD_WITH_PLACES = 32;  // its text is at the right or in cells, where only the older reader draws it
constexpr USES BLENDS = 64;             // something half transparent, or has it at hand
constexpr USES TONES = 128;             // a photograph or gradient, in which colours run into each other
constexpr USES MARKS = 256;             // register marks, which have to stand on each film
constexpr USES DAMAGED = 8;             // a picture or a drawing whose data aren't what was written

// A colour space and where it stands: under a key of a dictionary, or in another colour space.
struct SPACEPLACE {
    QPDFObjectHandle owner;
    std::string key;
    int item = 0;

    QPDFObjectHandle space() { return owner.isArray() ? owner.getArrayItem(item) : owner.getKey(key); }
    void replace(QPDFObjectHandle with);
};

// Each function gets one thing that pages draw with, and says what a page uses that does. Things that the
// file names but doesn't have come as null, where a finder may want to know of them.
class FINDER {
public:
    FINDER() = default;
    FINDER(const FINDER&) = delete;
    virtual ~FINDER() = default;

    virtual USES page(QPDFObjectHandle) { return 0; }
    virtual USES annotation(QPDFObjectHandle) { return 0; }
    virtual USES form(QPDFObjectHandle, bool /*in_mask*/) { return 0; }  // also a pattern of such a kind
    // One stream, or several that belong together, and what their names mean.
    virtual USES drawing(QPDFObjectHandle /*streams*/, QPDFObjectHandle /*resources*/) { return 0; }
    virtual USES picture(QPDFObjectHandle) { return 0; }    // or null
    virtual USES shading(QPDFObjectHandle) { return 0; }    // or null
    virtual USES resources(QPDFObjectHandle) { return 0; }  // the list of what follows
    virtual USES colourSpace(SPACEPLACE) { return 0; }      // also those in others
    virtual USES state(QPDFObjectHandle) { return 0; }      // of ExtGState
    virtual USES font(const std::string& /*name*/, QPDFObjectHandle) { return 0; }

    virtual bool change() { return false; }  // true: the document isn't what it was
};

// Each object is visited once, whatever number of pages share it.
class WALK {
public:
    explicit WALK(std::vector<FINDER*> finders) : finders_(std::move(finders)) {}
    USES uses(QPDFObjectHandle page);  // what the page inherits is already in the page itself

private:
    template <class Look> USES ask(const Look& look);
    template <class Look> USES once(QPDFObjectHandle object, const Look& look);
    USES appearance(QPDFObjectHandle look);
    // outer_resources: for a form that has none of its own
    USES form(QPDFObjectHandle stream, QPDFObjectHandle outer_resources, int depth, bool in_mask);
    USES drawing(QPDFObjectHandle streams, QPDFObjectHandle resources);
    USES resources(QPDFObjectHandle all, int depth, bool in_mask);
    USES picture(QPDFObjectHandle picture);
    USES shading(QPDFObjectHandle shading);
    USES colourSpace(SPACEPLACE place, int depth);

    const std::vector<FINDER*> finders_;
    std::map<QPDFObjGen, USES> seen_;  // and what it leads to
};

// Calls look(name, object) for each entry, also for those that the file names and doesn't have.
template <class Look> void forEach(QPDFObjectHandle dictionary, const Look& look)
{
    if (!dictionary.isDictionary()) return;  // getKeys leaves out what isn't there
    for (const auto& [name, object] : dictionary.getDictAsMap()) look(name, object);
}

// The streams of a drawing, which is one or a list of several that belong together.
std::vector<QPDFObjectHandle> partsOf(QPDFObjectHandle drawing);

// Whether a colour space is a CMYK profile.
bool isCmykByProfile(QPDFObjectHandle space);

// Whether a colour space is RGB, also by a profile.
bool isRgb(QPDFObjectHandle space);

// Whether the pixels of a picture, by its dictionary, are of one bit, as those of a stencil.
bool isOneBit(QPDFObjectHandle picture);

// Whether a stream is packed in this way alone.
bool isPackedAs(const char* kind, QPDFObjectHandle stream);
