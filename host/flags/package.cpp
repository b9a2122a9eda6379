#include "host/process/package.h"

#include "host/flags/flag_table.h"
#include "host/process/host.h"

namespace host::flags {
namespace {

void Serve(Host& host) {
    host.Serve<Events<tuva::IHostFeatureFlagsEvents>>();
    host.Serve<FlagTable>();
}

}  // namespace

extern const Package kPackage{
    .serve = Serve,
};

}  // namespace host::flags
