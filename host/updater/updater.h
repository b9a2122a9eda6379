// Carries out the task "Updater": brings the files of the machine up to the index of a source.
#pragma once

#include "bl/updater/updater_identity.h"
#include "host/process/host.h"

namespace host::updater {

class Updater final : public TaskRunner {
public:
    explicit Updater(Host& host) : host_(host) {}

    ost::error_t Run(const ost::Serializable* settings, std::stop_token stop) override;

private:
    Host& host_;
    std::mutex running_;  // a copy of the profile is another task, but has the same files
};

::updater::UpdaterClientIdentity AskForIdentity(Host& host);            // throws
std::string BuildOf(const ::updater::UpdaterClientIdentity& identity);  // "21.26.1.404"

}  // namespace host::updater
