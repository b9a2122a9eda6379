#include "msi_library.h"
#include "tuva/text.h"

namespace bl::patches {
namespace {

using tuva::CheckResultFailedException;
using tuva::InterfacePtr;
using tuva::result_t;
using tuva::ResultCodeException;
using tuva::string16_t;
using winapi::DWORD;
using winapi::MSIHANDLE;
using winapi::UINT;

// Objects are created before their handles, so that every handle has an owner.
template <class I>
class MsiObject : public tuva::Implements<I> {
public:
    explicit MsiObject(const MsiContext& context) : context_(context) {}
    ~MsiObject() override {
        if (handle != MSIHANDLE{}) msi().MsiCloseHandle(handle);
    }

    MSIHANDLE handle{};

protected:
    const MsiLibrary& msi() const { return context_.library; }
    result_t Map(UINT error) const { return context_.api->MapInstallerError(error); }

    // `read` receives a buffer and its size, and replaces the size with the length of the text.
    template <class Read>
    result_t ReadText(string16_t& text, Read read) const {
        for (;;) {
            auto size = static_cast<DWORD>(text.size() + 1);
            const UINT error = read(text.data(), &size);
            if (error != winapi::ERROR_MORE_DATA) return Map(error);
            text.resize(size);
        }
    }

    const MsiContext context_;
};

class MsiRecord final : public MsiObject<IMsiRecord> {
public:
    using MsiObject::MsiObject;

    MSIHANDLE GetHandle() override { return handle; }

    std::int32_t GetInteger(std::uint32_t field) override {
        const int value = msi().MsiRecordGetInteger(handle, field);
        if (value == winapi::MSI_NULL_INTEGER)
            throw tuva::Exception() << "Failed to get integer property #" << field;
        return value;
    }

    string16_t GetString(std::uint32_t field) override {
        string16_t text;
        const result_t result = ReadText(text, [&](char16_t* buffer, DWORD* size) {
            return msi().MsiRecordGetStringW(handle, field, buffer, size);
        });
        if (Failed(result)) throw ResultCodeException(result) << "Failed to get string property #" << field;
        return text;
    }

    void SetInteger(std::uint32_t field, std::int32_t value) override {
        if (const result_t result = Map(msi().MsiRecordSetInteger(handle, field, value)); Failed(result))
            throw CheckResultFailedException(result)
                << "Failed to set property " << field << " to " << tuva::ToString(value);
    }

    void SetString(std::uint32_t field, const string16_t& text) override {
        if (const result_t result = Map(msi().MsiRecordSetStringW(handle, field, text.c_str()));
            Failed(result))
            throw CheckResultFailedException(result)
                << "Failed to set property " << field << " to \"" << text << "\"";
    }
};

class MsiView final : public MsiObject<IMsiView> {
public:
    using MsiObject::MsiObject;

    void Execute(IMsiRecord* parameters) override {
        const result_t result =
            Map(msi().MsiViewExecute(handle, parameters ? parameters->GetHandle() : MSIHANDLE{}));
        if (Failed(result)) throw ResultCodeException(result);
    }

    bool Fetch(InterfacePtr<IMsiRecord>& row) override {
        row.reset();
        const auto record = tuva::Make<MsiRecord>(context_);
        const UINT error = msi().MsiViewFetch(handle, &record->handle);
        const result_t result = Map(error);
        if (error == winapi::ERROR_NO_MORE_ITEMS) return false;
        if (Failed(result)) throw ResultCodeException(result);
        row = record;
        return true;
    }
};

class MsiSummaryInfo final : public MsiObject<IMsiSummaryInfo> {
public:
    using MsiObject::MsiObject;

    string16_t GetStringProperty(std::uint32_t id) override {
        string16_t text;
        const result_t result = ReadText(text, [&](char16_t* buffer, DWORD* size) {
            return msi().MsiSummaryInfoGetPropertyW(handle, id, nullptr, nullptr, nullptr, buffer, size);
        });
        if (Failed(result))
            throw ResultCodeException(result)
                << "Failed to read string property " << id << " from SummaryInformation stream";
        return text;
    }
};

class MsiDatabase final : public MsiObject<IMsiDatabase> {
public:
    using MsiObject::MsiObject;

    InterfacePtr<IMsiSummaryInfo> GetSummaryInformation() override {
        const auto summary = tuva::Make<MsiSummaryInfo>(context_);
        const result_t result = Map(msi().MsiGetSummaryInformationW(handle, nullptr, 0, &summary->handle));
        if (Failed(result)) throw ResultCodeException(result) << "Failed to open summary information stream";
        return summary;
    }

    InterfacePtr<IMsiView> OpenView(const string16_t& query) override {
        const auto view = tuva::Make<MsiView>(context_);
        const result_t result = Map(msi().MsiDatabaseOpenViewW(handle, query.c_str(), &view->handle));
        if (Failed(result)) throw CheckResultFailedException(result) << "Failed to query \"" << query << "\"";
        return view;
    }
};

string16_t GetLastErrorText(const MsiContext& context) {
    const auto record = tuva::Make<MsiRecord>(context);
    record->handle = context.library.MsiGetLastErrorRecord();
    string16_t text;
    DWORD size = 0;
    const auto format = [&] {
        return context.library.MsiFormatRecordW({}, record->handle, text.data(), &size);
    };
    if (format() == winapi::ERROR_MORE_DATA) {
        text.resize(size++);
        if (format() == winapi::ERROR_SUCCESS) return text;
    }
    return u"**MsiFromatRecord errror**";
}

}  // namespace

InterfacePtr<IMsiDatabase> OpenMsiDatabase(const MsiContext& context, const string16_t& path,
                                           std::uintptr_t persistMode) {
    const auto database = tuva::Make<MsiDatabase>(context);
    const result_t result = context.api->MapInstallerError(context.library.MsiOpenDatabaseW(
        path.c_str(), reinterpret_cast<const char16_t*>(persistMode), &database->handle));
    if (Failed(result))
        throw CheckResultFailedException(result)
            << "Failed to open msi image \"" << path << "\". LastErrorRecorrd: " << GetLastErrorText(context);
    return database;
}

InterfacePtr<IMsiRecord> CreateMsiRecord(const MsiContext& context, std::uint32_t fields) {
    const auto record = tuva::Make<MsiRecord>(context);
    record->handle = context.library.MsiCreateRecord(fields);
    tuva::Check(record->handle != MSIHANDLE{});
    return record;
}

}  // namespace bl::patches
