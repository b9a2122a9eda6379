#include "host/process/package.h"

#include "host/flags/flag_table.h"
#include "host/process/host.h"

namespace host::flags {

extern const Package kPackage{
    .serve = [](Host& host) { host.Serve<FlagTable>(); },
};

}  // namespace host::flags
