// Something for each of some symbols. Found by hash, and always walked in the order of the symbols' texts, so
// that a table which was saved and loaded is walked like the one it came from.
#pragma once

#include <map>
#include <unordered_map>

#include "base/fields.h"
#include "snapshot/symbol.h"

namespace torvex {

template <class T>
class SymbolTable {
public:
    SymbolTable() = default;
    SymbolTable(const SymbolTable& other) : entries_(other.entries_) {
        if (entries_.size() > 1) place_all();
    }
    SymbolTable(SymbolTable&& other) noexcept { swap(other); }
    SymbolTable& operator=(SymbolTable other) noexcept {
        swap(other);
        return *this;
    }

    bool empty() const { return entries_.empty(); }
    std::size_t size() const { return entries_.size(); }
    auto begin() const { return entries_.begin(); }
    auto end() const { return entries_.end(); }
    auto begin() { return entries_.begin(); }
    auto end() { return entries_.end(); }

    // Null where the table has nothing for the symbol. Stays valid until the symbol is erased.
    const T* find(const Symbol& symbol) const {
        if (entries_.empty()) return nullptr;
        // Most accounts trade one symbol, which is quicker compared than searched for.
        if (entries_.size() == 1) {
            const auto& [only, value] = *entries_.begin();
            return only == symbol ? &value : nullptr;
        }
        const auto place = places_.find(symbol);
        return place == places_.end() ? nullptr : place->second;
    }
    T* find(const Symbol& symbol) { return const_cast<T*>(std::as_const(*this).find(symbol)); }

    T& operator[](const Symbol& symbol) {
        if (T* found = find(symbol)) return *found;
        if (spare_) spare_.key() = symbol;
        const auto entry =
            spare_ ? entries_.insert(std::move(spare_)).position : entries_.try_emplace(symbol).first;
        T& value = entry->second;
        if (entries_.size() == 2) place_all();
        if (entries_.size() > 2) places_.emplace(symbol, &value);
        return value;
    }

    void erase(const Symbol& symbol) {
        places_.erase(symbol);
        if (auto erased = entries_.extract(symbol)) {
            // In place: to copy a value that has just been written part by part takes longer than all the rest.
            std::destroy_at(&erased.mapped());
            std::construct_at(&erased.mapped());
            spare_ = std::move(erased);
        }
    }
    std::optional<T> take(const Symbol& symbol) {
        std::optional<T> taken;
        if (T* found = find(symbol)) {
            taken.emplace(std::move(*found));
            erase(symbol);
        }
        return taken;
    }
    void erase_if(const Symbol& symbol, auto is_to_go) {
        T* found = find(symbol);
        if (found && is_to_go(*found)) erase(symbol);
    }
    // Asks about every value, which the question may change.
    template <class Question>
    void erase_if(Question is_to_go) {
        for (auto entry = entries_.begin(); entry != entries_.end();) {
            const auto next = std::next(entry);
            if (is_to_go(entry->second)) erase(entry->first);
            entry = next;
        }
    }
    void clear() {
        entries_.clear();
        places_.clear();
    }

    Json save() const {
        Json::Object object;
        for (const auto& [symbol, value] : entries_) object.emplace(symbol.str(), torvex::save(value));
        return object;
    }
    Status load(const Json& saved) {
        if (!saved.object()) return refuse(invalid_type(saved, "a map"));
        SymbolTable read;
        for (const auto& [text, value] : *saved.object()) {
            if (Status status = torvex::load(value, read[Symbol(text)]); !status) return status;
        }
        swap(read);
        return {};
    }

private:
    void swap(SymbolTable& other) {
        entries_.swap(other.entries_);
        places_.swap(other.places_);
    }

    void place_all() {
        for (auto& [symbol, value] : entries_) places_.emplace(symbol, &value);
    }

    std::map<Symbol, T> entries_;
    std::unordered_map<Symbol, T*, SymbolPlace> places_;  // where there are several
    // The last that was erased. What comes and goes every few bars, such as an order, takes no memory anew.
    std::map<Symbol, T>::node_type spare_;
};

}  // namespace torvex
