// What is done to the engine's items before a logic gets them.
#pragma once

#include <memory>

#include "bl/statistics/ipm_statistics.h"
#include "content.h"

namespace bl::ipm {

// A chain acts from its end to its head. Several threads may run it at once.
class ContentDecorator {
public:
    using Next = std::unique_ptr<const ContentDecorator>;

    virtual ~ContentDecorator() = default;
    // `type` is the one that was asked for. The array may be replaced by another.
    tuva::result_t Decorate(tuva::SerId type, ContentArrayPtr& contents) const;

protected:
    ContentDecorator(tuva::IServiceLocator& locator, std::string_view name, Next next);
    tuva::ITracer* tracer() const { return tracer_.get(); }

private:
    virtual void Apply(tuva::SerId type, ContentArrayPtr& contents) const = 0;

    const tuva::InterfacePtr<tuva::ITracer> tracer_;
    const Next next_;
};

// Makes addresses of files out of references to pictures and pages. Throws when the system reads no cabinets.
ContentDecorator::Next MakeExpandContentResourcesDecorator(tuva::IServiceLocator& locator,
                                                           ContentDecorator::Next next);

// The statistics must outlive the chain.
ContentDecorator::Next MakeDecoratorChain(tuva::IServiceLocator& locator,
                                          statistics::IIpmStatisticsSender& statistics);

}  // namespace bl::ipm
