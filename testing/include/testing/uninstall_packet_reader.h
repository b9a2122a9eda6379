// Reads an uninstall packet as the reputation network would. Throws if it isn't valid.
#pragma once

#include "bl/statistics/uninstall_event.h"
#include "tuva/base64.h"
#include "tuva/host/serialization.h"
#include "tuva/host/zeph_request.h"
#include "tuva/service_locator.h"

namespace vesp {

// Decodes the base64 text into a request once, in the constructor, and requires exactly one entry.
// Event and Item then read the nested records of that entry on demand, and compare the stored type
// with the record's kSerId before they interpret its bytes. All layers go through Read, which
// throws if deserialization fails.
class UninstallPacketReader {
public:
    UninstallPacketReader(tuva::IServiceLocator& locator, std::string_view packet)
        : serializer_(tuva::Get<tuva::IBinarySerializer>(locator)),
          request_(Read<tuva::InfrastructureRequest>(tuva::text::DecodeBase64(packet))) {
        tuva::Check(request_.entries.size() == 1);
    }

    const tuva::InfrastructureRequest& request() const { return request_; }

    bl::statistics::UninstallEvent Event() const {
        auto data = Read<tuva::ClientRequestData>(request_.entries[0].request);
        tuva::Check(data.type == bl::statistics::UninstallEvent::kSerId);
        // Changes the bytes in place before they can be read as an event. `data` is a local
        // object, so the request stays as it was received and Event can be called again.
        tuva::ScrambleStatisticsBytes(data.scrambled);
        return Read<bl::statistics::UninstallEvent>(data.scrambled);
    }

    template <class Record>
    Record Item(std::size_t index) const {
        // The constructor has made sure that entry 0 exists.
        const tuva::ZephInfoItem& item = request_.entries[0].items.at(index);
        tuva::Check(item.type == Record::kSerId);
        return Read<Record>(item.bytes);
    }

private:
    template <class Record>
    Record Read(const tuva::vector_t<std::uint8_t>& bytes) const {
        Record record;
        tuva::Check(serializer_->Deserialize(&record, tuva::DescriptorOf<Record>(), bytes.data(),
                                             static_cast<std::uint32_t>(bytes.size())));
        return record;
    }

    // Declared before `request_`, because Read already uses it to initialize that member.
    const tuva::InterfacePtr<tuva::IBinarySerializer> serializer_;
    const tuva::InfrastructureRequest request_;
};

}  // namespace vesp
