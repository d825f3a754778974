#pragma once
// One line in each record lists its fields. Storing, sending, comparing, JSON and finding references go by that list:
//
//     struct PAGEFILE {
//         std::string   path;
//         std::uint64_t size = 0;
//         KX_FIELDS(PAGEFILE, path, size)
//     };
//
// PAGEFILE::fields(record, visit) calls visit("path", record.path), visit("size", record.size) in that order.
// The order is also the stored one, so a field that is added later stands last.

#define KX_PARENS ()
#define KX_EXPAND(...) KX_EXPAND3(KX_EXPAND3(KX_EXPAND3(KX_EXPAND3(__VA_ARGS__))))
#define KX_EXPAND3(...) KX_EXPAND2(KX_EXPAND2(KX_EXPAND2(KX_EXPAND2(__VA_ARGS__))))
#define KX_EXPAND2(...) KX_EXPAND1(KX_EXPAND1(KX_EXPAND1(KX_EXPAND1(__VA_ARGS__))))
#define KX_EXPAND1(...) __VA_ARGS__
#define KX_VISIT_EACH(field, ...) \
    visit(#field, record.field);  \
    __VA_OPT__(KX_VISIT_AGAIN KX_PARENS(__VA_ARGS__))
#define KX_VISIT_AGAIN() KX_VISIT_EACH

#define KX_FIELDS(RECORD, ...)                                                                           \
    template <class Record, class Visitor> static constexpr void fields(Record& record, Visitor&& visit) \
    {                                                                                                    \
        KX_EXPAND(KX_VISIT_EACH(__VA_ARGS__))                                                            \
    }                                                                                                    \
    bool operator==(const RECORD&) const = default;
