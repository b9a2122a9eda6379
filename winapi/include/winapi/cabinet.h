// Reads cabinets. "cabinet.dll" exports these by ordinal: FDICopy 20, FDICreate 22, FDIDestroy 23.
#pragma once

#include "winapi/types.h"

namespace winapi {

using INT_PTR = std::intptr_t;
enum class HFDI : std::uintptr_t {};

enum FDIERROR {
    FDIERROR_NONE = 0,
    FDIERROR_CABINET_NOT_FOUND = 1,
    FDIERROR_NOT_A_CABINET = 2,
    FDIERROR_UNKNOWN_CABINET_VERSION = 3,
    FDIERROR_CORRUPT_CABINET = 4,
    FDIERROR_ALLOC_FAIL = 5,
    FDIERROR_BAD_COMPR_TYPE = 6,
    FDIERROR_MDI_FAIL = 7,
    FDIERROR_TARGET_FILE = 8,
    FDIERROR_USER_ABORT = 11,
};
struct ERF {
    int erfOper;  // an FDIERROR
    int erfType;
    BOOL fError;
};

// The caller's memory and file functions. A handle or result of -1 means failure.
using PFNALLOC = void* (*)(ULONG bytes);
using PFNFREE = void (*)(void* memory);
using PFNOPEN = INT_PTR (*)(const char* name, int flags, int mode);
using PFNREAD = UINT (*)(INT_PTR file, void* buffer, UINT bytes);
using PFNWRITE = UINT (*)(INT_PTR file, const void* buffer, UINT bytes);
using PFNCLOSE = int (*)(INT_PTR file);
using PFNSEEK = LONG (*)(INT_PTR file, LONG distance, int origin);

enum FDINOTIFICATIONTYPE {
    fdintCABINET_INFO = 0,     // 0 continues, -1 aborts
    fdintPARTIAL_FILE = 1,     // the file needs an earlier cabinet and is skipped
    fdintCOPY_FILE = 2,        // 0 skips the file, -1 aborts, any other result is the open target
    fdintCLOSE_FILE_INFO = 3,  // the target is complete; close it and return TRUE to continue
    fdintNEXT_CABINET = 4,     // the file may continue in the next cabinet; FDICopy fails in any case
    fdintENUMERATE = 5,
};
struct FDINOTIFICATION {
    LONG cb;           // size of the file
    const char* psz1;  // stored name of the file, or name of the next cabinet
    void* pv;          // `user` argument of FDICopy
    INT_PTR hf;        // handle of the target
};
using PFNFDINOTIFY = INT_PTR (*)(FDINOTIFICATIONTYPE type, FDINOTIFICATION* about);

HFDI FDICreate(PFNALLOC alloc, PFNFREE free, PFNOPEN open, PFNREAD read, PFNWRITE write, PFNCLOSE close,
               PFNSEEK seek, int processor, ERF* error);
// If extraction fails, closes the target with `close`.
BOOL FDICopy(HFDI reader, const char* cabinet, const char* folder, int flags, PFNFDINOTIFY notify,
             void* decrypt, void* user);
BOOL FDIDestroy(HFDI reader);

}  // namespace winapi
