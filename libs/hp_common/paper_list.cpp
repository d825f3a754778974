#include "libs/hp_common/paper_list.h"

#include "kxlib/files/content.h"
#include "kxlib/output/page_data.h"

#include <filesystem>
#include <mutex>

namespace hp {

std::string PAPERLIST::present() const
{
    std::error_code error;
    return std::filesystem::exists(KXPageDataPath(of_printer), error) ? of_printer : of_model;
}

int PAPERLIST::store(const std::string& papers) const
{
    static std::mutex storing;  // printers of one model often answer at the same moment
    const std::lock_guard lock(storing);
    return KXReplaceFile(of_model, papers) == 0 ? KXReplaceFile(of_printer, papers) : -1;
}

}  // namespace hp
