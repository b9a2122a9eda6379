// The vector for records and interfaces: a standard vector with the framework's growth rule and its limit of
// 32-bit sizes.
#pragma once

#include <algorithm>
#include <stdexcept>
#include <vector>

#include "tuva/string.h"

namespace tuva {

// Grows the storage itself before handing elements to the standard vector, and throws
// std::length_error beyond the limit. The methods declared here that add elements go through Grow;
// inherited ones such as insert and assign keep the standard library's growth.
template <class T>
class vector_t : public std::vector<T, StdAllocator<T>> {
    using Base = std::vector<T, StdAllocator<T>>;

public:
    using Base::Base;
    vector_t() = default;
    explicit vector_t(const abi_v1_allocator& allocator) : Base(StdAllocator<T>(allocator)) {}

    // For 16-byte elements this is 0x0FFFFFFF, so the size in bytes also fits 32 bits.
    static constexpr std::size_t kMaximum = 0xFFFFFFFF / sizeof(T);

    void reserve(std::size_t capacity) {
        if (capacity > kMaximum) throw std::length_error("vector::reserve");
        Base::reserve(capacity);
    }
    void resize(std::size_t size) {
        if (size > this->size()) Grow(size - this->size(), "vector::append");
        Base::resize(size);
    }
    void push_back(const T& value) {
        // The value may be an element of this vector.
        if (this->size() == this->capacity()) return push_back(T(value));
        Base::push_back(value);
    }
    void push_back(T&& value) {
        if (this->size() == this->capacity()) {
            // Taken out first, because the value may be an element that Grow moves to new storage.
            T kept(std::move(value));
            Grow(1, "vector::append");
            Base::push_back(std::move(kept));
        } else {
            Base::push_back(std::move(value));
        }
    }
    template <class... Arguments>
    T& emplace_back(Arguments&&... arguments) {
        push_back(T(std::forward<Arguments>(arguments)...));
        return this->back();
    }
    template <class Iterator>
    void append(Iterator first, Iterator last) {
        // The range is walked here and again by insert, so the iterators must allow two passes and
        // must not point into this vector.
        Grow(static_cast<std::size_t>(std::distance(first, last)), "vector::append");
        Base::insert(this->end(), first, last);
    }

private:
    void Grow(std::size_t more, const char* operation) {
        const std::size_t size = this->size();
        if (more > kMaximum - size) throw std::length_error(operation);
        if (size + more <= this->capacity()) return;
        // Doubles the size, not the capacity, unless more is needed: a full vector of 10 gets room
        // for 20 when 3 are added, one of 3 gets 8 when 5 are added.
        Base::reserve(std::max<std::size_t>(more > size ? size + more : std::min(2 * size, kMaximum), 4));
    }
};

}  // namespace tuva
