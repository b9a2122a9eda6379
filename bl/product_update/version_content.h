// Announcements of new versions: received ones, and the stored one that the update follows.
#pragma once

#include "bl/ipm/ver_check.h"
#include "tuva/service_locator.h"
#include "update_values.h"

namespace bl::product_update {

struct VersionContent {
    ipm::VerCheck announcement;  // an empty content ID withdraws the source's last announcement
    ContentSource source = ContentSource::None;
    tuva::string8_t oemEtag;  // set only in the OEM scenario

    bool IsOem() const { return !oemEtag.empty(); }
};

class StoredContent {
public:
    StoredContent(UpdateValues& values, tuva::IServiceLocator& locator, tuva::ITracer* tracer)
        : values_(values), locator_(locator), tracer_(tracer) {}

    bool Exists() const { return !values_.contentId.Get().empty(); }
    bool IsOemScenario() const { return !values_.oemContentCachedEtag.Get().empty(); }

    // Returns whether this installation can currently use the announcement.
    bool IsApplicable(const VersionContent& content) const;
    // Returns whether the announcement can replace or withdraw the stored one.
    bool IsDifferent(const VersionContent& content) const;

    // Returns whether the running version is at least as new as the announced one.
    bool IsInstalled() const;

    // Detects an interrupted change: the source is stored first and reset last, the ID vice versa.
    bool IsPartial() const { return !Exists() && values_.contentSource != ContentSource::None; }
    void Store(const VersionContent& content, bool withoutReboot);
    void Reset();

private:
    UpdateValues& values_;
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
};

}  // namespace bl::product_update
