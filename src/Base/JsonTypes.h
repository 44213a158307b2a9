#pragma once

#include <string>
#include <type_traits>

template <typename... Types>
struct TypeList;

/// What the JSON reader and writer take as a value of its own; every other type is a record, which describes
/// itself through its static `deserialize` and `serialize`.
using PrimitiveTypes = TypeList<bool, int, unsigned int, unsigned short, float, double, long long, long,
                                unsigned long long, std::string>;

template <typename T, typename List>
inline constexpr bool exists = false;
template <typename T, typename... Types>
inline constexpr bool exists<T, TypeList<Types...>> = (std::is_same_v<T, Types> || ...);
