// Installs the texts of the agreements, and stages the acceptance of the license agreement, which setup
// requires.
//
// The acceptance is staged once per machine. Lost or damaged data must not undo a later revocation.
#include "host/process/installation.h"

#include <algorithm>
#include <cstdlib>

#include "agreements.h"
#include "bl/agreements/agreements_service.h"
#include "bl/agreements/staging_area.h"
#include "host/process/host.h"
#include "host/process/words.h"
#include "tuva/letter_case.h"
#include "winapi/machine.h"
#include "winapi/machine/files.h"
#include "winapi/machine/registry.h"

namespace host::agreements {
namespace {

using namespace bl::agreements;

constexpr struct {
    const char16_t* language;
    const char* eula;
    const char* other;  // text after the agreement's ID
} kTexts[] = {
    {u"en", "End User License Agreement\n\nYou may use Norvane VPN on your own machines.\n",
     "\n\nYou may change your answer at any time.\n"},
    {u"de", "Endbenutzer-Lizenzvertrag\n\nSie dürfen Norvane VPN auf Ihren eigenen Rechnern nutzen.\n",
     "\n\nSie können Ihre Antwort jederzeit ändern.\n"},
    {u"fr", "Contrat de licence utilisateur final\n\nVous pouvez utiliser Norvane VPN sur vos machines.\n",
     "\n\nVous pouvez changer votre réponse à tout moment.\n"},
};

std::u16string StagingKey() {
    return PathIn(PathIn(u"HKLM", kProductKey), u"data\\" + Wide(AgreementsDataGroupName));
}

void StageEula(winapi::Registry& registry) {
    const std::u16string key = PathIn(StagingKey(), Wide(kEula));
    const bool interrupted = registry.Exists(key) && !registry.Get(key, Wide(AgreementsValueName));
    if (registry.Exists(StagingKey()) && !interrupted) return;
    registry.SetText(key, Wide(AgreementsTimeValueName), tuva::ToString16(tuva::DateTime::Now().ticks()));
    registry.SetNumber(key, Wide(AgreementsValueName), 1);
}

// Deletes staged answers that are older than a revocation. An earlier start leaves them if clearing them
// failed, or was lost in a damaged registry.
void DropStagedBeforeRevocation(licensing::agreements::IAgreementsManager& manager) {
    winapi::Registry& registry = winapi::Machine::Current().registry();
    tuva::vector_t<AgreementAcceptanceFact> answers;
    tuva::Check(manager.GetAllAcceptanceFacts(answers));
    for (const AgreementAcceptanceFact& answer : answers) {
        if (answer.accepted || answer.modificationTime == tuva::DateTime()) continue;
        const std::u16string key = PathIn(StagingKey(), Wide(answer.agreementId));
        const auto ticks = registry.GetText(key, Wide(AgreementsTimeValueName));
        if (!ticks) continue;
        const auto staged = std::strtoll(Narrow(*ticks).c_str(), nullptr, 10);
        if (std::cmp_less_equal(staged, answer.modificationTime.ticks())) registry.Delete(key);
    }
}

}  // namespace

void Install() {
    winapi::Machine& machine = winapi::Machine::Current();
    // Texts and storages are created after staging. If either exists, there was an earlier setup, even if its
    // registry keys are lost.
    const std::u16string texts = PathIn(kDocumentsFolder, u"vesp");
    if (!machine.files().Exists(texts) && !machine.files().Exists(PathIn(kDataFolder, kStoragesName)))
        StageEula(machine.registry());
    if (!machine.registry().Exists(StagingKey())) machine.registry().Create(StagingKey());

    for (const auto& agreement : DefaultSettings().agreements) {
        tuva::string16_t file = Wide(agreement.version + '_' + agreement.id);
        std::ranges::replace(file, u'.', u'_');
        tuva::text::ToLowerInPlace(file);
        for (const auto& [language, eula, other] : kTexts)
            InstallFile(PathIn(texts, language), file + u".txt",
                        agreement.id == kEula ? std::string(eula) : std::string(agreement.id) + other);
    }
}

void TakeStagedAnswers(Host& host) {
    const tuva::result_t taken = tuva::Guarded(host.tracer.get(), [&] {
        DropStagedBeforeRevocation(*tuva::Get<licensing::agreements::IAgreementsManager>(*host.locator));
        const auto service = tuva::Get<IAgreementsService>(*host.locator);
        tuva::Check(service->RegisterScheduledAgreements());
        return service->ClearScheduledAgreements();
    });
    if (Failed(taken)) {
        TUVA_TRACE(host.tracer.get(), 300) << "The staged agreements stay for the next start: " << taken;
    }
}

}  // namespace host::agreements
