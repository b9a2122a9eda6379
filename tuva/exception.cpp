#include "tuva/exception.h"

#include <dlfcn.h>

#include <cstring>
#include <stdexcept>

#include "tuva/service_locator.h"
#include "tuva/text.h"
#include "tuva/utf8.h"
#include "tuva/windows/system.h"

namespace tuva {
namespace {

constexpr int kMostFrames = 62;
constexpr std::size_t kLongestName = 31;

constexpr char kResultProperty[] = "tuva.result";
constexpr char kSystemProperty[] = "os.result";

struct Property {
    std::string name;
    any_value_t value;
};

void AppendValue(std::string& out, const any_value_t& value) {
    const auto hex = [&](auto number) {
        const FormatSpec spec{.width = 2 * sizeof(number), .base = 16, .fill = '0'};
        out += "0x";
        out += ToString(static_cast<std::make_unsigned_t<decltype(number)>>(number), spec);
    };
    std::visit(
        [&]<class T>(const T& held) {
            if constexpr (std::is_same_v<T, string8_t>) {
                out += held;
            } else if constexpr (std::is_same_v<T, string16_t>) {
                out += text::Utf16ToUtf8(held);
            } else if constexpr (std::is_same_v<T, std::monostate>) {
                out += "<typeid=0>";
            } else {
                hex(held);
            }
        },
        value);
}

void AppendFrame(std::string& out, int number, void* address) {
    out += (number < 10 ? " " : "") + std::to_string(number) + "# ";
    const FormatSpec hex{.base = 16};
    Dl_info module;
    if (dladdr(address, &module) && module.dli_fname) {
        const char* const folder = std::strrchr(module.dli_fname, '/');
        out += folder ? folder + 1 : module.dli_fname;
        out += "!!";  // without a debug ID between the exclamation marks
        out += ToString(static_cast<char*>(address) - static_cast<char*>(module.dli_fbase), hex);
    } else {
        out += ToString(reinterpret_cast<std::uintptr_t>(address), hex);
    }
    out += "\n";
}

}  // namespace

struct exception::Details {
    std::string message;
    std::vector<void*> frames;
    std::vector<Property> properties;
    std::string text;  // the result of what(), created by its first call
};

exception::exception(std::string_view message, Location where) : where_(where) {
    Details& own = details();
    own.message = message;
    if (const auto capture = system::OptionalEntries().RtlCaptureStackBackTrace) {
        void* frames[kMostFrames];
        own.frames.assign(frames, frames + capture(2, kMostFrames, frames, nullptr));
    }
}

exception::Details& exception::details() {
    if (!details_) details_ = std::make_shared<Details>();
    return *details_;
}

const any_value_t* exception::FindProperty(std::string_view name) const {
    if (!details_) return nullptr;
    for (const Property& property : details_->properties)
        if (property.name == name) return &property.value;
    return nullptr;
}

void exception::SetProperty(std::string_view name, any_value_t value) {
    if (name.size() > kLongestName) throw std::bad_alloc();
    for (Property& property : details().properties) {
        if (property.name != name) continue;
        property.value = std::move(value);
        return;
    }
    details_->properties.push_back({std::string(name), std::move(value)});
}

const char* exception::what() const noexcept {
    if (!details_) return "Unknown exception";
    try {
        std::string& text = details_->text;
        if (!text.empty()) return text.c_str();
        std::string built =
            std::string(file()) + "(" + std::to_string(line()) + "): " + details_->message + ".";
        if (!details_->properties.empty()) built += " Properties:";
        for (const Property& property : details_->properties) {
            built += "\n" + property.name + "=";
            AppendValue(built, property.value);
        }
        built += details_->properties.empty() ? " " : "\n";
        built += "Call stack:\n";
        for (std::size_t i = 0; i < details_->frames.size(); ++i)
            AppendFrame(built, static_cast<int>(i), details_->frames[i]);
        text = std::move(built);
        return text.c_str();
    } catch (const std::bad_alloc&) {
        return details_->message.c_str();
    }
}

result_t exception::GetResultCode() const noexcept {
    if (const any_value_t* value = FindProperty(kResultProperty))
        if (const auto* code = std::get_if<std::int32_t>(value)) return static_cast<result_t>(*code);
    if (const any_value_t* value = FindProperty(kSystemProperty))
        if (const auto* error = std::get_if<std::uint32_t>(value))
            return windows::ResultCodeFromSystemError(*error);
    return eExceptionHasNoResultCode;
}

// Invalid UTF-8 must not cause another exception that replaces this one.
void AppendDescription(Exception& exception, std::string_view text) {
    const auto units = text::DecodeUtf8Leniently(text);
    exception.description().append(units.begin(), units.end());
}
void AppendDescription(Exception& exception, std::u16string_view text) {
    exception.description() += text;
}
void AppendDescription(Exception& exception, std::uint64_t number) {
    exception.description() += ToString16(number);
}

ResultCodeException::ResultCodeException(result_t result, string16_t description, Location where)
    : Exception(std::move(description), where) {
    SetProperty(kResultProperty, static_cast<std::int32_t>(result));
}

ResultCodeException::ResultCodeException(std::string_view message, result_t result, Location where)
    : Exception(message, where) {
    SetProperty(kResultProperty, static_cast<std::int32_t>(result));
}

string16_t ResultCodeException::GetDescription() const {
    const result_t result = GetResultCode();
    string16_t text = description_;
    if (!text.empty()) text += u": ";
    text += u"0x" + ToString16(Code(result), {.width = 8, .base = 16, .fill = '0'});
    return text + u" (" + text::Cast<string16_t>(GetResultCodeText(result)) + u")";
}

GetInterfaceException::GetInterfaceException(InterfaceId iid, std::uint32_t serviceKey, result_t result,
                                             Location where)
    : exception("Can't get interface", where) {
    SetProperty("tuva.iid", static_cast<std::uint32_t>(iid));
    SetProperty("tuva.serviceKey", serviceKey);
    SetProperty(kResultProperty, static_cast<std::int32_t>(result));
}

BadQueryInterfaceException::BadQueryInterfaceException(InterfaceId iid, Location where)
    : exception("Can't query interface", where) {
    SetProperty("tuva.iid", static_cast<std::uint32_t>(iid));
}

result_t TraceFailure(ITracer* tracer, result_t result, const char* expression, std::source_location where) {
    if (Failed(result)) [[unlikely]] {
        TUVA_TRACE(tracer, 300) << where.file_name() << ":" << where.line() << "(" << expression
                                << "),(TUVA_SUCCEEDED(_result)) failed: result = " << result;
    }
    return result;
}

namespace {

using trace::TraceStream;

// Writes an exception to the record, if there is one, and returns its result code.
result_t Classify(const std::exception_ptr& current, TraceStream* out, std::exception_ptr& nested) noexcept {
    const auto write = [&](const std::exception& e) {
        if (out) *out << e.what();
        if (const auto* holder = dynamic_cast<const std::nested_exception*>(&e))
            nested = holder->nested_ptr();
    };
    const auto describe = [&](const Exception& e) {
        if (const auto* holder = dynamic_cast<const std::nested_exception*>(&e))
            nested = holder->nested_ptr();
        if (!out) return;
        try {
            const string16_t text = e.GetDescription();
            *out << std::u16string_view(text) << ". At " << e.file() << "(" << e.line() << ") ";
        } catch (...) {
            // The result code is valid even if there is no memory for the description.
        }
    };
    const auto failure = [](result_t code) {
        return Failed(code) ? code : eExceptionWithSuccessfulResultCode;
    };
    try {
        std::rethrow_exception(current);
    } catch (const ResultCodeException& e) {
        describe(e);
        return failure(e.GetResultCode());
    } catch (const Exception& e) {
        describe(e);
        return eExceptionHasNoResultCode;
    } catch (const exception& e) {
        write(e);
        return failure(e.GetResultCode());
    } catch (const std::bad_alloc& e) {
        return write(e), eOutOfMemory;
    } catch (const std::bad_cast& e) {
        return write(e), eBadCast;
    } catch (const std::length_error& e) {
        return write(e), eInvalidSize;
    } catch (const std::out_of_range& e) {
        return write(e), eOutOfRange;
    } catch (const std::invalid_argument& e) {
        return write(e), eInvalidArgument;
    } catch (const std::exception& e) {
        return write(e), eExceptionHasNoResultCode;
    } catch (...) {
        if (out) *out << "unknown exception";
        return eUnknownException;
    }
}

result_t ClassifyAll(TraceStream* out) noexcept {
    result_t result = sOk;
    for (std::exception_ptr current = std::current_exception(); current;) {
        std::exception_ptr nested;
        const result_t code = Classify(current, out, nested);
        if (result == sOk) result = code;
        if (!out) break;
        current = std::move(nested);
    }
    return result == sOk ? eNoCurrentException : result;
}

}  // namespace

result_t handle_current_exception(ITracer* tracer, const char* prefix) noexcept {
    trace::TraceRecord record;
    if (!record.Begin(tracer, 300)) return ClassifyAll(nullptr);
    TraceStream out(record);
    if (prefix) out << prefix << " ";
    return ClassifyAll(&out);
}

result_t handle_current_exception(IServiceLocator* locator, const char* prefix) noexcept {
    const auto tracer = locator ? TryGet<ITracer>(*locator) : nullptr;
    return handle_current_exception(tracer.get(), prefix);
}

}  // namespace tuva
