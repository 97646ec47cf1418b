// The series of the first case whose pattern equals a key, else the default's; nothing on a bar without a key.
// Every series advances on every bar, whichever is chosen.
#pragma once

#include "runtime/over.h"

namespace torvex {

template <class In, class Key>
class Match final : public Cloned<Match<In, Key>, In, double> {
public:
    struct Case {
        Key pattern;
        Chain<In, double> series;
    };

    Match(Chain<In, Key> key, std::vector<Case> cases, Chain<In, double> otherwise)
        : Cloned<Match, In, double>(shape_over(*key, cases, *otherwise)),
          key_(std::move(key)),
          cases_(std::move(cases)),
          otherwise_(std::move(otherwise)) {}

    MaybeReal update(const In& input) override {
        const Maybe<Key> key = key_->update(input);
        const std::size_t chosen = chosen_by(key);
        last_ = nothing_like<double>(key);
        each_series([&](std::size_t position, auto& series) {
            const MaybeReal value = series->update(input);
            if (position == chosen) last_ = value;
        });
        return last_;
    }

    Slice<double> update_slice(Inputs<In> inputs, MaybeReal* room) override {
        if (inputs.empty() || this->shape().by_row) {
            return DynIndicator<In, double>::update_slice(inputs, room);
        }
        std::array<Maybe<Key>, kSlice> keys;
        std::array<std::size_t, kSlice> chosen;
        const Slice<Key> found = key_->update_slice(inputs, keys.data());
        std::ranges::transform(found, chosen.begin(), [&](const Maybe<Key>& key) { return chosen_by(key); });
        std::ranges::transform(found, room, nothing_like<double, Maybe<Key>>);

        each_series([&](std::size_t position, auto& series) {
            std::array<MaybeReal, kSlice> values;
            const Slice<double> slice = series->update_slice(inputs, values.data());
            for (std::size_t i = 0; i < inputs.size(); ++i) {
                if (position == chosen[i]) room[i] = slice[i];
            }
        });
        last_ = room[inputs.size() - 1];
        return {room, inputs.size()};
    }

    MaybeReal value() const override { return last_; }
    Readiness readiness() const override {
        Readiness whole = Readiness::together({key_->readiness(), otherwise_->readiness()});
        for (const Case& one : cases_) whole = Readiness::together({whole, one.series->readiness()});
        return whole;
    }
    // The series that are not chosen may lack their bar.
    SeriesSet add_waits(Waits& waits) const override {
        for (const Case& one : cases_) one.series->add_waits(waits);
        otherwise_->add_waits(waits);
        return key_->add_waits(waits);
    }
    void reset() override {
        key_->reset();
        each_series([](std::size_t, auto& series) { series->reset(); });
        last_ = {};
    }
    void join_run(RunCells& cells) override {
        key_->join_run(cells);
        each_series([&](std::size_t, auto& series) { series->join_run(cells); });
    }

    Json save_state() const override {
        Json::List cases;
        for (const Case& one : cases_) cases.push_back(one.series->save_state());
        Json::Object state{
            {"on", key_->save_state()}, {"cases", std::move(cases)}, {"default", otherwise_->save_state()}};
        save_reading(last_, state);
        return state;
    }
    // A case that the state lacks is handed null, which a series with a state of its own refuses.
    Status load_state(const Json& saved) override {
        if (Status status = expect_state_object(saved); !status) return within("match: ", std::move(status));
        if (Status status = key_->load_state(saved["on"]); !status) return within("on > ", std::move(status));
        if (Status status = otherwise_->load_state(saved["default"]); !status) {
            return within("default > ", std::move(status));
        }
        const Json::List* cases = saved["cases"].list();
        for (std::size_t i = 0; i < cases_.size(); ++i) {
            Status status = cases_[i].series->load_state(cases && i < cases->size() ? (*cases)[i] : Json());
            if (!status) return within(fill("case[{}] > ", i), std::move(status));
        }
        load_reading(saved, last_);
        return {};
    }

private:
    static constexpr std::size_t none = -1;

    static Shape shape_over(const DynIndicator<In, Key>& key, const std::vector<Case>& cases,
                            const DynIndicator<In, double>& otherwise) {
        std::vector<Shape> shapes{key.shape(), otherwise.shape()};
        for (const Case& one : cases) shapes.push_back(one.series->shape());
        return Shape::over(shapes);
    }

    // The position among the cases, and behind them for the default.
    std::size_t chosen_by(const Maybe<Key>& key) const {
        if (!key) return none;
        return std::ranges::find(cases_, *key, &Case::pattern) - cases_.begin();
    }

    void each_series(auto action) {
        for (std::size_t i = 0; i < cases_.size(); ++i) action(i, cases_[i].series);
        action(cases_.size(), otherwise_);
    }

    Chain<In, Key> key_;
    std::vector<Case> cases_;
    Chain<In, double> otherwise_;
    MaybeReal last_;
};

}  // namespace torvex
