/*
 * Keeps the user's answers and the statistics history in two nodes of one storage. A read that
 * fails yields an empty record. A save replaces the whole node and then flushes the storage.
 * Answers whose flush failed also stay in memory, where reads prefer them to the stored node until
 * a later save gets through.
 */
#include "persistent_data.h"

#include "diagnostics.h"

namespace licensing::agreements {
namespace {

using tuva::result_t;

constexpr char kAgreementsNode[] = "AgreementsInfo";
constexpr char kHistoryNode[] = "StatisticsHistory";

}  // namespace

PersistentData::PersistentData(tuva::IServiceLocator& locator)
    : tracer_(Require<tuva::ITracer>(locator, "No tracer")),
      storage_(
          Require<tuva::IPersistentStorage>(locator, "Failed to obtain an instance of IPersistentStorage")),
      serializer_(Require<tuva::IStorageSerializer2>(locator,
                                                     "Failed to obtain an instance of IStorageSerializer")) {}

PersistentData::~PersistentData() {
    // Passes a copy, because SaveAgreementsInfo assigns to `unflushed_` itself. It can throw, and
    // no exception may leave a destructor, hence the guard.
    if (unflushed_)
        std::ignore = tuva::Guarded(tracer_.get(), [&] { return SaveAgreementsInfo(*unflushed_); });
}

template <class T>
T PersistentData::ReadDataFromNode(std::string_view name) const {
    tuva::InterfacePtr<tuva::IStorage> node;
    if (const result_t result = storage_->GetNode(name, node); Failed(result)) {
        AGREEMENTS_TRACE(tracer_.get(), 300) << "ReadDataFromNode. GetNode failed: " << result;
        return {};
    }
    tuva::any_struct_t structure(tuva::DescriptorOf<T>());
    if (const result_t result = serializer_->Deserialize(structure, node.get()); Failed(result)) {
        AGREEMENTS_TRACE(tracer_.get(), 300) << "ReadDataFromNode. Deserialize failed: " << result;
        // Drops what Deserialize may have filled in before it failed, so half-read answers can't
        // pass for consent.
        return {};
    }
    return std::move(Cast<T>(structure));
}

AgreementsInfo PersistentData::ReadAgreementsInfo() const {
    return unflushed_ ? *unflushed_ : ReadDataFromNode<AgreementsInfo>(kAgreementsNode);
}

StatisticsHistory PersistentData::ReadHistory() const {
    return ReadDataFromNode<StatisticsHistory>(kHistoryNode);
}

result_t PersistentData::SaveAgreementsInfo(AgreementsInfo info) {
    // Comes before the assignment: if it throws, `unflushed_` keeps its earlier value.
    SaveDataToNode(kAgreementsNode, {&info, &tuva::DescriptorOf<AgreementsInfo>()});
    // Set before the flush, so the answers are already kept if it fails.
    unflushed_ = std::move(info);
    const result_t result = Flush("SaveAgreementsInfo");
    if (Succeeded(result)) unflushed_.reset();
    return result;
}

void PersistentData::SaveHistory(const StatisticsHistory& history) {
    SaveDataToNode(kHistoryNode, {&history, &tuva::DescriptorOf<StatisticsHistory>()});
    std::ignore = Flush("SaveHistory");
}

void PersistentData::SaveDataToNode(std::string_view name, tuva::anydescrptr_t structure) {
    // Removes the old record first, so the new one isn't written over its remains. A failure is
    // only traced; the steps below decide whether the save works.
    if (const result_t result = storage_->RemoveNode(name); Failed(result)) {
        AGREEMENTS_TRACE(tracer_.get(), 800) << "SaveDataToNode. RemoveNode returned: " << result;
    }
    tuva::InterfacePtr<tuva::IStorage> node;
    Require(storage_->AppendNode(name, node), std::string("Failed to append node ").append(name));
    Require(serializer_->Serialize(structure, node.get()), "Failed to serialize persistent data");
}

result_t PersistentData::Flush(const char* operation) {
    const result_t result = storage_->Flush();
    if (Failed(result)) {
        AGREEMENTS_TRACE(tracer_.get(), 500) << operation << ". Flush failed: " << result;
    }
    return result;
}

}  // namespace licensing::agreements
