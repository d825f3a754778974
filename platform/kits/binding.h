#pragma once
// How a kit's module becomes its table of functions. Only the bindings in this library use it.

#include <mutex>
#include <string>

namespace kits {

// An open module while its table is filled.
class EXPORTS {
public:
    EXPORTS(void* handle, const char* prefix) : handle(handle), prefix_(prefix) {}

    // Sets the function to the export of that name behind the kit's prefix, or notes that it is missing.
    template <class FUNCTION> void bind(FUNCTION*& function, const char* name)
    {
        function = reinterpret_cast<FUNCTION*>(find(name));
    }

    void* const handle;
    std::string missing;  // the first function that the module lacks

private:
    void* find(const char* name);

    const char* const prefix_;
};

// A module that is loaded by the first call that finds it complete, and then stays.
class MODULE {
public:
    // The path counts from the installation's root.
    MODULE(const char* path, const char* prefix) : path_(path), prefix_(prefix) {}
    virtual ~MODULE() = default;

protected:
    bool load();  // logs only the first of its failures

private:
    virtual void fill(EXPORTS& exports) = 0;

    const char* const path_;
    const char* const prefix_;
    std::mutex mutex_;
    bool loaded_ = false;
    bool logged_ = false;
};

template <class TABLE> class BINDING final : MODULE {
public:
    using FILL = void (*)(TABLE& kit, EXPORTS& exports);
    BINDING(const char* path, const char* prefix, FILL fill) : MODULE(path, prefix), fill_(fill) {}

    const TABLE* table() { return load() ? &table_ : nullptr; }

private:
    void fill(EXPORTS& exports) override { fill_(table_, exports); }

    const FILL fill_;
    TABLE table_{};
};

}  // namespace kits

// For use in a FILL function: the table's member has the export's name.
#define KIT_BIND(name) exports.bind(kit.name, #name)
