// The announcement of a new version: one that arrives, and the one that the update follows.
#pragma once

#include "bl/ipm/ver_check.h"
#include "tuva/service_locator.h"
#include "update_values.h"

namespace bl::product_update {

struct VersionContent {
    ipm::VerCheck announcement;  // an empty content id withdraws what the source announced before
    ContentSource source = ContentSource::None;
    tuva::string8_t oemEtag;  // only of an answer to an OEM installation

    bool IsOem() const { return !oemEtag.empty(); }
};

class StoredContent {
public:
    StoredContent(UpdateValues& values, tuva::IServiceLocator& locator, tuva::ITracer* tracer)
        : values_(values), locator_(locator), tracer_(tracer) {}

    bool Exists() const { return !values_.contentId.Get().empty(); }
    bool IsOemScenario() const { return !values_.oemContentCachedEtag.Get().empty(); }

    // Whether this installation can use it, as it is now.
    bool IsApplicable(const VersionContent& content) const;
    // Whether it has a say in what is stored.
    bool IsDifferent(const VersionContent& content) const;

    // Whether it is the running version that was announced, or an older one.
    bool IsInstalled() const;

    // The source is written first and reset last, the id the other way round: what was cut off between shows.
    bool IsPartial() const { return !Exists() && values_.contentSource != ContentSource::None; }
    void Store(const VersionContent& content, bool withoutReboot);
    void Reset();

private:
    UpdateValues& values_;
    tuva::IServiceLocator& locator_;
    tuva::ITracer* const tracer_;
};

}  // namespace bl::product_update
