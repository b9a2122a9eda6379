#include "bl/partner/bundle_storage.h"

#include "bl/core/package.h"
#include "tuva/host/storage_tree.h"

namespace product_platform {
namespace {

using namespace tuva;
using storage::OpenNode;

constexpr char kInstallationType[] = "BundleInstalationType";  // existing storages use this spelling

class BundleStandaloneStorageAccessor final : public Implements<IBundleStandaloneStorage> {
public:
    static constexpr ClassId kClassId = kBundleStorageClass;

    explicit BundleStandaloneStorageAccessor(IServiceLocator& locator)
        : root_(OpenNode(*Get<IPersistentStorage>(locator), "BundleStandaloneRootNode")) {}

    bool GetInstallationType(std::uint32_t& type) override {
        InterfacePtr<IStorage> node;
        variant_t value = variant_t::Ref(type);
        return Succeeded(root_->GetNode(kInstallationType, node)) &&
               Succeeded(node->GetValue("Value", value));
    }
    bool SetInstallationType(std::uint32_t type) override {
        Check(OpenNode(*root_, kInstallationType)->SetValue("Value", type));
        Check(root_->Flush());
        return true;
    }

private:
    const InterfacePtr<IStorage> root_;
};

}  // namespace

extern const ServiceObject kBundleStorage = ServiceObject::Of<BundleStandaloneStorageAccessor>();

}  // namespace product_platform
