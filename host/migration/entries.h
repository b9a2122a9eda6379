// Reads the lists of a settings file, which is external input.
#pragma once

#include <functional>

#include "tuva/exception.h"
#include "tuva/host/storage.h"

namespace host::migration {

template <class T>
T ReadValue(tuva::IStorage& node, const char* name) {
    T value{};
    tuva::variant_t target = tuva::variant_t::Ref(value);
    tuva::Check(node.GetValue(name, target));
    return value;
}

inline tuva::InterfacePtr<tuva::IStorage> ReadNode(tuva::IStorage& parent, const char* name) {
    tuva::InterfacePtr<tuva::IStorage> node;
    tuva::Check(parent.GetNode(name, node));
    return node;
}

// Calls `read` for each entry. If it throws, traces the failure and continues. Returns the first failure.
inline tuva::result_t ForEachEntry(tuva::ITracer* tracer, tuva::IStorage& list,
                                   const std::function<void(tuva::IStorage& entry)>& read) {
    std::uint32_t count = 0;
    tuva::result_t first = list.GetNodesCount(count);
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto readOne = [&] {
            tuva::InterfacePtr<tuva::IStorage> entry;
            tuva::Check(list.GetNode(i, entry));
            read(*entry);
        };
        const tuva::result_t result =
            Guarded(tracer, readOne, "host\tAn entry of the settings file is left out: ");
        if (Succeeded(first)) first = result;
    }
    return first;
}

}  // namespace host::migration
