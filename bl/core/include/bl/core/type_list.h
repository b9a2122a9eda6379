// Lists of types for the declarations of logics.
#pragma once

#include <type_traits>

namespace product_platform {

template <class... T>
struct TypeList {
    static constexpr std::size_t size = sizeof...(T);
    template <class Wanted>
    static constexpr bool contains = (std::is_same_v<Wanted, T> || ...);
};

namespace detail {

template <class List, class... More>
struct AppendNew {
    using Type = List;
};
template <class... Have, class First, class... More>
struct AppendNew<TypeList<Have...>, First, More...> {
    using Type = typename AppendNew<std::conditional_t<TypeList<Have...>::template contains<First>,
                                                       TypeList<Have...>, TypeList<Have..., First>>,
                                    More...>::Type;
};

template <template <class...> class Kind, class Entry>
struct ContentOf {
    using Type = TypeList<>;
};
template <template <class...> class Kind, class... T>
struct ContentOf<Kind, Kind<T...>> {
    using Type = TypeList<T...>;
};

template <class Found, class... Lists>
struct Join {
    using Type = Found;
};
template <class Found, class... T, class... Lists>
struct Join<Found, TypeList<T...>, Lists...> {
    using Type = typename Join<typename AppendNew<Found, T...>::Type, Lists...>::Type;
};

}  // namespace detail

// Joins lists, without duplicates.
template <class... Lists>
using Joined = typename detail::Join<TypeList<>, Lists...>::Type;

// Collects the types in all entries of one kind: Pick<Requires, Requires<A>, Serves<B>> is TypeList<A>.
template <template <class...> class Kind, class... Entries>
using Pick = Joined<typename detail::ContentOf<Kind, Entries>::Type...>;

}  // namespace product_platform
