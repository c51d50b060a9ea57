#pragma once

#include <algorithm>
#include <vector>

#include "plugins/library/HostObject.h"

// The changes that the lists of messages and of addresses share. A wrong index changes nothing.
namespace mailer::plugins {

template <class T>
Code InsertItems(std::vector<T>& list, Int index, const std::vector<T>& items) {
    if (index < 0 || std::size_t(index) > list.size()) return kvx::kInvalidArgument;
    list.insert(list.begin() + index, items.begin(), items.end());
    return kvx::kOk;
}

template <class T>
Code DeleteItem(std::vector<T>& list, Int index) {
    if (!IsIndexOf(index, list)) return kvx::kInvalidArgument;
    list.erase(list.begin() + index);
    return kvx::kOk;
}

template <class T>
Code ExchangeItems(std::vector<T>& list, Int first, Int second) {
    if (!IsIndexOf(first, list) || !IsIndexOf(second, list)) return kvx::kInvalidArgument;
    std::iter_swap(list.begin() + first, list.begin() + second);
    return kvx::kOk;
}

template <class T>
Code MoveItem(std::vector<T>& list, Int from, Int to) {
    if (!IsIndexOf(from, list) || !IsIndexOf(to, list)) return kvx::kInvalidArgument;
    const auto at = list.begin();
    if (from < to)
        std::rotate(at + from, at + from + 1, at + to + 1);
    else
        std::rotate(at + to, at + from, at + from + 1);
    return kvx::kOk;
}

// `wrap` returns an item's interface. A merge sort stays within the list even if the comparer contradicts
// itself, which the standard algorithms do not promise.
template <class T, class Wrap>
Code SortItems(std::vector<T>& list, kvx::IKVXComparer* comparer, Wrap wrap) {
    if (!comparer) return kvx::kInvalidArgument;
    return Guard([&] {
        std::vector<std::pair<T, Held<kvx::IUnknown>>> from, to;
        for (const T& item : list) from.emplace_back(item, wrap(item));
        for (std::size_t run = 1; run < from.size(); run *= 2, from.swap(to), to.clear())
            for (std::size_t begin = 0; begin < from.size(); begin += 2 * run) {
                const std::size_t middle = std::min(begin + run, from.size()),
                                  end = std::min(middle + run, from.size());
                for (std::size_t a = begin, b = middle; a < middle || b < end;) {
                    const bool takesA =
                        b == end ||
                        (a < middle && comparer->Compare(from[a].second.get(), from[b].second.get()) <= 0);
                    to.push_back(from[takesA ? a++ : b++]);
                }
            }
        list.clear();
        for (const auto& entry : from) list.push_back(entry.first);
        return kvx::kOk;
    });
}

}
