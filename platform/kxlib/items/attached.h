#pragma once

#include <memory>
#include <utility>
#include <vector>

// A copy that travels with a job: it compares, stores and sends like a std::optional<T>, but copies of the job share
// it. It never changes: copy what is in it, change that and assign it.
template <class T> class KXATTACHED {
public:
    KXATTACHED() = default;
    KXATTACHED(T value) : value_(std::make_shared<const T>(std::move(value))) {}
    // for the job queue, which keeps equal ones once
    explicit KXATTACHED(std::shared_ptr<const T> shared) : value_(std::move(shared)) {}
    const std::shared_ptr<const T>& shared() const { return value_; }
    explicit operator bool() const { return value_ != nullptr; }
    const T& operator*() const { return *value_; }
    const T* operator->() const { return value_.get(); }
    void reset() { value_.reset(); }
    bool operator==(const KXATTACHED& other) const
    {
        return value_ == other.value_ || (value_ && other.value_ && *value_ == *other.value_);
    }

private:
    std::shared_ptr<const T> value_;
};
using KXSHAREDBYTES = KXATTACHED<std::vector<unsigned char>>;  // an embedded ICC profile

// Names a class that callers can hold in a std::unique_ptr without knowing it. The class's own file defines the
// deleter.
#define KX_OPAQUE(CLASS)                            \
    class CLASS;                                    \
    template <> struct std::default_delete<CLASS> { \
        void operator()(CLASS*) const;              \
    }
