// Fixture for upgraders, with an old and a new installation.
#pragma once

#include "bl/partner/bundle_storage.h"
#include "testing/logic_test.h"
#include "tuva/host/storage_tree.h"
#include "tuva/host/upgrade.h"

namespace vesp {

// An installation with its storages in a folder.
class StoredData final : public tuva::Implements<tuva::IPersistentDataSet> {
public:
    StoredData(const tuva::string16_t& folder, tuva::InterfacePtr<tuva::ITracer> tracer)
        : storages_(folder, std::move(tracer)) {}

    // Translates the name to a class and continues as for a class, so `missing` applies here too.
    // Names that aren't in the map give eNotFound.
    tuva::result_t OpenStorage(std::u16string_view service,
                               tuva::InterfacePtr<tuva::IStorage>& storage) override {
        const auto found = names.find(service);
        return found == names.end() ? tuva::eNotFound : OpenComponentStorage(found->second, storage);
    }
    tuva::result_t OpenComponentStorage(tuva::ClassId service,
                                        tuva::InterfacePtr<tuva::IStorage>& storage) override {
        // Checked before anything is opened, so `storage` stays unchanged.
        if (missing) return tuva::eNotFound;
        tuva::InterfacePtr<tuva::IPersistentStorage> root;
        const tuva::result_t result = storages_.Open(service, root);
        storage = root;
        return result;
    }

    // The keys are views: a name that a test adds must outlive the map, as a literal does.
    std::map<std::u16string_view, tuva::ClassId> names{
        {u"bl.BundleStandaloneStorage", product_platform::kBundleStorageClass}};
    // Makes opening a storage return eNotFound, as if the installation weren't there.
    bool missing = false;

private:
    host::PersistentStorages storages_;
};

// Runs an upgrader from `before` to `now`, two installations in separate folders. A test fills the
// old one with Fill, calls Upgrade, and compares the paths from Now with what it expects.
struct UpgraderTest : LogicTest {
    tuva::result_t Upgrade(tuva::ClassId upgrader) {
        tuva::InterfacePtr<tuva::IPersistentStorageUpgrader> object;
        // An upgrader that can't be created throws. The result of the upgrade itself goes back to
        // the test, which may expect a failure.
        tuva::Check(
            locator->GetInterface(tuva::IPersistentStorageUpgrader::kIid, Code(upgrader), object.PutVoid()));
        return object->Upgrade(before.get(), now.get());
    }
    // "A/x" is the value x in the node A.
    static void Fill(StoredData& installation, tuva::ClassId service,
                     std::initializer_list<std::string_view> paths) {
        tuva::InterfacePtr<tuva::IStorage> root;
        tuva::Check(installation.OpenComponentStorage(service, root));
        for (const std::string_view path : paths) {
            const std::size_t end = path.find('/');
            // Splits at the first slash: "A/x" gives the node A and the name "x". Without a slash,
            // `end` is npos and the value belongs to the root; `end + 1` then wraps to 0, so the
            // name is the whole path.
            const auto node = end == path.npos ? root : tuva::storage::OpenNode(*root, path.substr(0, end));
            // The value is its own path, so a test can tell where a moved value came from.
            tuva::Check(node->SetValue(path.substr(end + 1), path));
        }
    }
    // Lists the values below a node, its own first and then those of its children, recursively. A
    // root with the value x and a node A with the value y gives "x", "A/y". The order within a
    // node is the storage's, not sorted.
    static std::vector<std::string> Paths(tuva::IStorage& node, const std::string& prefix = {}) {
        std::vector<std::string> paths;
        tuva::string8_t name;
        // The end of the list shows as the first index that fails.
        for (std::uint32_t i = 0; Succeeded(node.GetValueName(i, name)); ++i)
            paths.push_back(prefix + std::string(name));
        tuva::InterfacePtr<tuva::IStorage> child;
        for (std::uint32_t i = 0; Succeeded(node.GetNode(i, child)); ++i) {
            tuva::Check(child->GetName(name));
            const auto below = Paths(*child, prefix + std::string(name) + "/");
            paths.insert(paths.end(), below.begin(), below.end());
        }
        return paths;
    }
    std::vector<std::string> Now(tuva::ClassId service) {
        tuva::InterfacePtr<tuva::IStorage> root;
        tuva::Check(now->OpenComponentStorage(service, root));
        return Paths(*root);
    }

    tuva::InterfacePtr<StoredData> before = tuva::Make<StoredData>(u"C:\\Old", tracer);
    tuva::InterfacePtr<StoredData> now = tuva::Make<StoredData>(u"C:\\New", tracer);
};

}  // namespace vesp
