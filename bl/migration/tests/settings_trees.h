// Builds registries of old settings, and both kinds of settings trees.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "bl/migration/upgrade_context.h"
#include "tuva/testing.h"

namespace bl::upgrade {

using namespace std::literals;
using ost::RegistryKey;
using ost::ValueType;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using Tree = std::shared_ptr<UpgradeContext>;

// "Product\a" adds a key, "Product\a:x" a value x with the number 1, and "Product\a:x=text" one with a text.
inline RegistryKey Registry(std::initializer_list<std::string_view> entries) {
    RegistryKey root;
    root.Create(u"Product\\settings");
    for (const std::string_view entry : entries) {
        const std::size_t colon = entry.find(':'), equals = entry.find('=');
        RegistryKey& key = root.Create(ost::String(entry.substr(0, colon)));
        if (colon == entry.npos) continue;
        const ost::String name(entry.substr(colon + 1, equals - colon - 1));
        key.SetValue(equals == entry.npos ? ost::RegistryValue(name, 1)
                                          : ost::RegistryValue(name, ost::String(entry.substr(equals + 1))));
    }
    return root;
}

inline ost::Blob Saved(const RegistryKey& registry) {
    ost::Blob bytes;
    EXPECT_EQ(SaveRegistry(registry, bytes), ost::sOk);
    return bytes;
}

// Returns all values and empty keys below a path: "a\b:x" and "a\c".
inline std::vector<std::string> Leaves(UpgradeContext& tree, std::u16string_view path) {
    RegistryKey branch;
    EXPECT_EQ(tree.SelectNode(path), ost::sOk);
    EXPECT_EQ(tree.ExportSelected(branch), ost::sOk);
    std::vector<std::string> leaves;
    const auto add = [&](auto& self, const RegistryKey& key, const std::string& at) -> void {
        for (const auto& value : key.values) leaves.push_back(at + ":" + ost::ToUtf8(value.name));
        for (const auto& child : key.keys)
            self(self, child, (at.empty() ? at : at + "\\") + ost::ToUtf8(child.name));
        if (key.values.empty() && key.keys.empty()) leaves.push_back(at);
    };
    add(add, branch, "");
    return leaves;
}

struct SettingsTreeTest : testing::Test {
    SettingsTreeTest() { locator->Add<tuva::ITracer>(tracer); }

    Tree Old(const RegistryKey& registry) {
        Tree tree;
        EXPECT_EQ(CreateRegContext(*locator, Saved(registry), tree), ost::sOk);
        return tree;
    }
    Tree Live(ost::cProfileEx& profile) {
        Tree tree;
        EXPECT_EQ(CreateProfileContext(*locator, tree, &profile), ost::sOk);
        return tree;
    }

    tuva::InterfacePtr<tuva::testing::RecordingTracer> tracer = tuva::Make<tuva::testing::RecordingTracer>();
    tuva::InterfacePtr<tuva::testing::Locator> locator = tuva::Make<tuva::testing::Locator>();
};

}  // namespace bl::upgrade
