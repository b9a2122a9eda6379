#include "bl/product/password_generator.h"

#include <bit>

#include "bl/core/package.h"

namespace bl::product {
namespace {

using namespace product_platform;
using namespace tuva;

constexpr std::uint32_t kLongest = 1024;

class PasswordGenerator final : public Implements<IPasswordGenerator> {
public:
    static constexpr ClassId kClassId{0x6C372E36};

    explicit PasswordGenerator(IServiceLocator& locator)
        : tracer_(Get<ITracer>(locator)), library_(Get<pwdlib::IPasswordGenerator>(locator)) {}

    result_t GeneratePassword(std::uint32_t length, std::uint32_t classes,
                              sensitive_string16_t& password) override {
        if (classes == 0 || (classes & ~pwdlib::kAllClasses) || length > kLongest ||
            length < static_cast<std::uint32_t>(std::popcount(classes)))
            return eInvalidArgument;
        return TUVA_TRY(tracer_.get(), library_->Generate(length, classes, password));
    }

private:
    const InterfacePtr<ITracer> tracer_;
    const InterfacePtr<pwdlib::IPasswordGenerator> library_;
};

}  // namespace

extern const ServiceObject kPasswordGenerator = ServiceObject::Of<PasswordGenerator>();

}  // namespace bl::product
