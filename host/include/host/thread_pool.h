// Thread pools for the module.
#pragma once

#include "tuva/threads.h"

namespace host {

// Real threads, at most as many as asked for; they start when there is work, and end with the pool.
class ThreadPoolFactory final : public tuva::Implements<tuva::IThreadPoolFactory> {
public:
    tuva::result_t CreateThreadPool(const tuva::ThreadPoolParameters& parameters,
                                    tuva::InterfacePtr<tuva::IThreadPool>& pool) override;
};

}  // namespace host
