// Reads text from Windows functions that take (buffer, size) and return the text's length or the required
// size.
#pragma once

#include "tuva/string.h"
#include "winapi/base.h"

namespace tuva::windows {

// The required size may grow between two calls. After `attempts` calls, returns `tooLong` and leaves the text
// unchanged.
template <class Read>
result_t ReadText(string16_t& text, Read read, int attempts = 5, result_t tooLong = eBufferTooSmall) {
    string16_t buffer;
    for (std::size_t size = 260; attempts > 0; --attempts) {
        buffer.resize(size);
        const winapi::DWORD length = read(buffer.data(), static_cast<winapi::DWORD>(size));
        if (length == 0) return ResultCodeFromLastError();
        if (length <= size) {
            buffer.resize(length);
            text.swap(buffer);
            return sOk;
        }
        size = length;
    }
    return tooLong;
}

}  // namespace tuva::windows
