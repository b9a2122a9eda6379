#include "testing/logic_test.h"
#include "tuva/host/storage_tree.h"
#include "tuva/host/upgrade.h"

namespace product_platform {
namespace {

using namespace tuva;
using ::testing::ElementsAre;

constexpr ClassId kPersistentStorage{0x84F1C407}, kBundle{0x03B5FAFC};

// An installation whose storages stand in a folder.
class Installation final : public Implements<IPersistentDataSet> {
public:
    Installation(const string16_t& folder, InterfacePtr<ITracer> tracer)
        : storages_(folder, std::move(tracer)) {}

    result_t OpenStorage(std::u16string_view service, InterfacePtr<IStorage>& storage) override {
        return service == u"bl.BundleStandaloneStorage" ? OpenComponentStorage(kBundle, storage) : eNotFound;
    }
    result_t OpenComponentStorage(ClassId service, InterfacePtr<IStorage>& storage) override {
        if (missing) return eNotFound;
        InterfacePtr<IPersistentStorage> root;
        const result_t result = storages_.Open(service, root);
        storage = root;
        return result;
    }

    bool missing = false;

private:
    host::PersistentStorages storages_;
};

struct StorageUpgradersTest : vesp::LogicTest {
    result_t Upgrade(ClassId upgrader) {
        InterfacePtr<IPersistentStorageUpgrader> object;
        Check(locator->GetInterface(IPersistentStorageUpgrader::kIid, Code(upgrader), object.PutVoid()));
        return object->Upgrade(before.get(), now.get());
    }
    // "A/x" is the value x of the node A.
    static void Fill(Installation& installation, ClassId service,
                     std::initializer_list<std::string_view> paths) {
        InterfacePtr<IStorage> root;
        Check(installation.OpenComponentStorage(service, root));
        for (const std::string_view path : paths) {
            const std::size_t end = path.find('/');
            const auto node = end == path.npos ? root : storage::OpenNode(*root, path.substr(0, end));
            Check(node->SetValue(path.substr(end + 1), path));
        }
    }
    static std::vector<std::string> Paths(IStorage& node, const std::string& prefix = {}) {
        std::vector<std::string> paths;
        string8_t name;
        for (std::uint32_t i = 0; Succeeded(node.GetValueName(i, name)); ++i)
            paths.push_back(prefix + std::string(name));
        InterfacePtr<IStorage> child;
        for (std::uint32_t i = 0; Succeeded(node.GetNode(i, child)); ++i) {
            Check(child->GetName(name));
            const auto below = Paths(*child, prefix + std::string(name) + "/");
            paths.insert(paths.end(), below.begin(), below.end());
        }
        return paths;
    }
    std::vector<std::string> Now(ClassId service) {
        InterfacePtr<IStorage> root;
        Check(now->OpenComponentStorage(service, root));
        return Paths(*root);
    }

    InterfacePtr<Installation> before = Make<Installation>(u"C:\\Old", tracer);
    InterfacePtr<Installation> now = Make<Installation>(u"C:\\New", tracer);
};

constexpr ClassId kPersistentStorageUpgrader{0x3E891A71}, kBundleUpgrader{0x29E954BF};

TEST_F(StorageUpgradersTest, OldValuesJoinTheNewOnes) {
    Fill(*before, kPersistentStorage, {"A/x", "A/y", "B/", "z"});
    Fill(*now, kPersistentStorage, {"A/new", "C/c"});
    EXPECT_EQ(Upgrade(kPersistentStorageUpgrader), sOk);
    EXPECT_THAT(Now(kPersistentStorage), ElementsAre("z", "A/new", "A/x", "A/y", "C/c", "B/"));
}

TEST_F(StorageUpgradersTest, TheOldBundleReplacesTheNewOne) {
    Fill(*before, kBundle, {"A/x", "z"});
    Fill(*now, kBundle, {"A/new", "C/c", "own"});
    EXPECT_EQ(Upgrade(kBundleUpgrader), sOk);
    EXPECT_THAT(Now(kBundle), ElementsAre("own", "z", "A/x"));
}

TEST_F(StorageUpgradersTest, ANameThatIsNoIndexEndsTheCopy) {
    Fill(*before, kPersistentStorage, {"1/x", "7/x", "8/x"});
    EXPECT_EQ(Upgrade(kPersistentStorageUpgrader), eOutOfRange);
    EXPECT_THAT(Now(kPersistentStorage), ElementsAre("1/x"));
}

TEST_F(StorageUpgradersTest, NothingToUpgradeIsNoFailure) {
    for (const auto& installation : {before, now}) {
        installation->missing = true;
        EXPECT_EQ(Upgrade(kPersistentStorageUpgrader), sOk);
        EXPECT_EQ(Upgrade(kBundleUpgrader), sOk);
        installation->missing = false;
    }
    EXPECT_NE(Traces().find("Can't find new bl storage"), std::string::npos);
    EXPECT_NE(Traces().find("Didn't find in new storage: bl.BundleStandaloneStorage, result: 0x8000004c"),
              std::string::npos);
}

}  // namespace
}  // namespace product_platform
