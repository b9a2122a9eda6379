#include "winapi/flush.h"

#include "kernel.h"

namespace winapi {

LSTATUS RegFlushKey(HKEY) {
    return Enter(__func__);
}

}  // namespace winapi
