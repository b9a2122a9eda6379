// Lists the members of a record, so that other code can read, write, and compare it.
//
//   TUVA_FIELDS(FileInfo, filename, status)
//
// is the short form of
//
//   static constexpr auto Fields() {
//       return tuva::Fields(tuva::Field{"filename", &FileInfo::filename},
//                           tuva::Field{"status", &FileInfo::status});
//   }
//
// Use the long form if a member is stored under another name.
#pragma once

#include <tuple>

namespace tuva {

template <class Record, class Member>
struct Field {
    const char* name;
    Member Record::* member;
};
template <class Record, class Member>
Field(const char*, Member Record::*) -> Field<Record, Member>;

template <class... F>
constexpr auto Fields(F... fields) {
    return std::tuple<F...>(fields...);
}

}  // namespace tuva

#define TUVA_FIELDS(Record, ...)                                                            \
    /* A template, so that unused lists cost no compile time. */                            \
    template <class Self = Record>                                                          \
    static constexpr auto Fields() {                                                        \
        return ::tuva::Fields(__VA_OPT__(TUVA_EXPAND(TUVA_FIELD_LIST(Self, __VA_ARGS__)))); \
    }

// A macro can't call itself, so TUVA_FIELD_AGAIN delays the call until the next expansion.
#define TUVA_FIELD_LIST(Record, first, ...) \
    ::tuva::Field{#first, &Record::first} __VA_OPT__(, TUVA_FIELD_AGAIN TUVA_PARENTHESES(Record, __VA_ARGS__))
#define TUVA_FIELD_AGAIN() TUVA_FIELD_LIST
#define TUVA_PARENTHESES ()
#define TUVA_EXPAND(...) TUVA_EXPAND4(TUVA_EXPAND4(TUVA_EXPAND4(TUVA_EXPAND4(__VA_ARGS__))))
#define TUVA_EXPAND4(...) TUVA_EXPAND3(TUVA_EXPAND3(TUVA_EXPAND3(TUVA_EXPAND3(__VA_ARGS__))))
#define TUVA_EXPAND3(...) TUVA_EXPAND2(TUVA_EXPAND2(TUVA_EXPAND2(TUVA_EXPAND2(__VA_ARGS__))))
#define TUVA_EXPAND2(...) TUVA_EXPAND1(TUVA_EXPAND1(TUVA_EXPAND1(TUVA_EXPAND1(__VA_ARGS__))))
#define TUVA_EXPAND1(...) __VA_ARGS__
