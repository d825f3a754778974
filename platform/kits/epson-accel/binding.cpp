/*
 * Gives access to the ACCEL functions through one static binding, which the first call of accel()
 * creates and later calls share.
 */
#include "kits/binding.h"

#include "kits/epson-accel/epson_accel.h"

namespace {

// This kit has one export, which fills the table itself.
void fill(ACCELFUNCTIONS& kit, kits::EXPORTS& exports)
{
    int (*loadFunction)(void* library, ACCELFUNCTIONS* table, std::size_t size) = nullptr;
    exports.bind(loadFunction, "LoadFunction");
    // The library gets the table's size along with it; an answer other than 0 is reported as
    // missing functions.
    if (loadFunction && loadFunction(exports.handle, &kit, sizeof kit) != 0)
        exports.missing = "the functions of libACCEL.so";
}

}  // namespace

const ACCELFUNCTIONS* accel()
{
    static kits::BINDING<ACCELFUNCTIONS> binding("lib/epson/plugins/ACCEL_SDK/Library/libACCEL.so", "ACCEL_", fill);
    return binding.table();
}
