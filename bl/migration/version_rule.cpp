#include "bl/migration/version_rule.h"

#include "bl/migration/upgrade_exception.h"

namespace bl::upgrade {

using ost::error_t;

error_t SettingsTreePair::SelectInSource(std::u16string_view path) {
    return source_.SelectNode(path);
}

error_t SettingsTreePair::SelectInBoth(std::u16string_view path) {
    if (const error_t error = SelectInSource(path); Failed(error)) return error;
    return IsOneTree() ? ost::sOk : destination_.SelectNode(path);
}

error_t SettingsTreePair::FilterSource(const CopyRuleList& rules) {
    return source_.ApplyFilter(rules);
}

error_t SettingsTreePair::RearrangeProfiles() {
    return IsOneTree() ? ost::sFalse : source_.RearrangeProfiles(destination_);
}

error_t SettingsTreePair::CopySourceToDestination() {
    return IsOneTree() ? ost::sFalse : destination_.CopyFrom(source_);
}

VersionToVersionRule::VersionToVersionRule(std::uint32_t fromCode, std::uint32_t toCode,
                                           std::shared_ptr<UpgradeContext> source,
                                           std::shared_ptr<UpgradeContext> destination,
                                           tuva::InterfacePtr<tuva::ITracer> tracer)
    : fromCode_(fromCode),
      toCode_(toCode),
      source_(std::move(source)),
      destination_(std::move(destination)),
      tracer_(std::move(tracer)),
      treePair_(*source_, *destination_) {}

error_t VersionToVersionRule::Apply() {
    error_t error = ost::sOk;
    const auto fails = [&](error_t step, std::source_location where = std::source_location::current()) {
        if (Succeeded(error = step)) return false;
        TUVA_TRACE(tracer_.get(), 300) << "Rule failed, err: " << Signed(error)
                                       << ", file: " << where.file_name() << ", line: " << where.line();
        return true;
    };

    TUVA_TRACE(tracer_.get(), 700) << "Upgrading from " << fromCode_ << " (" << source_->GetTypeName()
                                   << ") to " << toCode_ << " (" << destination_->GetTypeName() << ")";
    const CopyRuleList rules = GetCfgCopyRules(toCode_);

    if (fails(treePair_.SelectInSource(u"Product"))) return error;
    TUVA_TRACE(tracer_.get(), 700) << "Applying filter to source";
    if (fails(treePair_.FilterSource(rules))) return error;

    if (fails(treePair_.SelectInBoth(u"Product/profiles"))) return error;
    TUVA_TRACE(tracer_.get(), 700) << "Rearranging profiles";
    if (fails(treePair_.RearrangeProfiles())) return error;

    if (fails(treePair_.SelectInBoth(u"Product"))) return error;
    TUVA_TRACE(tracer_.get(), 700) << "Copying source to destination";
    if (fails(treePair_.CopySourceToDestination())) return error;
    return ost::sOk;
}

}  // namespace bl::upgrade
