#include "bl/core/logic.h"
#include "bl/product/task_profiles.h"
#include "bl/updater/update_categories.h"
#include "tuva/letter_case.h"
#include "tuva/text.h"
#include "tuva/windows/environment.h"

namespace bl::updater {
namespace {

using namespace product_platform;
using product::ITaskManager2;

class TaskUpdateCategories final : public Logic<TaskUpdateCategories, Serves<ITaskUpdateCategories>,
                                                Fires<ITaskUpdateCategoryFilterEvent>> {
public:
    static constexpr tuva::ClassId kClassId{0x28F38C4E};
    static constexpr char kName[] = "TaskUpdateCategories";
    using Logic::Logic;

    tuva::result_t GetCategories(std::string_view profile, UpdateCategories& categories) override {
        return Guarded([&] {
            const tuva::string16_t components = tuva::text::ToUpper(ReadComponents(profile));
            categories.clear();
            if (components.empty()) return;
            for (const std::u16string_view category : tuva::text::Split(components, u";"))
                if (IsAccepted(profile, category)) categories.emplace_back(category);
        });
    }

private:
    tuva::string16_t ReadComponents(std::string_view name) {
        tuva::InterfacePtr<product::ITaskProfile> profile;
        tuva::Check(tuva::Get<ITaskManager2>(*context().locator, ITaskManager2::kServiceKey)
                        ->GetTaskProfile(name, profile));
        tuva::string16_t text;
        if (Failed(profile->GetTextValue("components", text))) return {};
        if (text.find(u'%') == text.npos) return text;
        return tuva::GetEnvironmentStringFromLocator(context().locator.get(), text);
    }

    bool IsAccepted(std::string_view profile, std::u16string_view category) {
        auto* const filters = Hub<ITaskUpdateCategoryFilterEvent>();
        return filters &&
               !filters->FirstAnswer(std::logical_not(), &ITaskUpdateCategoryFilterEvent::AcceptCategory,
                                     profile, category);
    }
};

}  // namespace

extern const LogicRegistryRecord kTaskUpdateCategories = LogicRegistryRecord::Of<TaskUpdateCategories>();

}  // namespace bl::updater
