// Decorators for the engine's content items.
#pragma once

#include <memory>

#include "bl/statistics/ipm_statistics.h"
#include "content.h"

namespace bl::ipm {

// Each decorator runs the next one first. Thread-safe.
class ContentDecorator {
public:
    using Next = std::unique_ptr<const ContentDecorator>;

    virtual ~ContentDecorator() = default;
    // `type` is the requested type. May replace `contents`.
    tuva::result_t Decorate(tuva::SerId type, ContentArrayPtr& contents) const;

protected:
    ContentDecorator(tuva::IServiceLocator& locator, std::string_view name, Next next);
    tuva::ITracer* tracer() const { return tracer_.get(); }

private:
    virtual void Apply(tuva::SerId type, ContentArrayPtr& contents) const = 0;

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const Next next_;
};

// Replaces references to pictures and pages with file addresses. Throws if the system can't read cabinets.
ContentDecorator::Next MakeExpandContentResourcesDecorator(tuva::IServiceLocator& locator,
                                                           ContentDecorator::Next next);

// `statistics` must outlive the chain.
ContentDecorator::Next MakeDecoratorChain(tuva::IServiceLocator& locator,
                                          statistics::IIpmStatisticsSender& statistics);

}  // namespace bl::ipm
