#include "setup_messages.h"

#include <stdexcept>

namespace bl::product_update {

std::uint32_t MessageIdOf(std::span<const std::uint8_t> payload) {
    std::uint32_t id;
    if (payload.size() < sizeof(id)) throw std::runtime_error("message too small");
    std::memcpy(&id, payload.data(), sizeof(id));
    return id;
}

MessageReader::MessageReader(std::span<const std::uint8_t> payload, std::uint32_t id) : rest_(payload) {
    std::uint32_t found = 0;
    Read(found);
    if (found != id) throw std::runtime_error("invalid IID");
}

const std::uint8_t* MessageReader::Take(std::uint64_t size) {
    if (size > rest_.size()) throw std::runtime_error("no more data");
    const std::uint8_t* const bytes = rest_.data();
    rest_ = rest_.subspan(size);
    return bytes;
}

void MessageReader::Read(std::uint32_t& number) {
    if (!rest_.empty()) std::memcpy(&number, Take(sizeof(number)), sizeof(number));
}

void MessageReader::Read(bool& value) {
    if (!rest_.empty()) value = *Take(1) != 0;
}

template <class Text>
void MessageReader::ReadText(Text& text) {
    if (rest_.empty()) return;
    std::uint32_t count = 0;
    Read(count);
    const std::uint64_t size = std::uint64_t{count} * sizeof(text[0]);
    const std::uint8_t* const bytes = Take(size);  // checks the size before memory is allocated
    text.resize(count);
    if (size > 0) std::memcpy(text.data(), bytes, size);
}

template void MessageReader::ReadText(tuva::string8_t&);
template void MessageReader::ReadText(tuva::string16_t&);

}  // namespace bl::product_update
