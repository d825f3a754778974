#include "libs/hp_common/paper_list.h"

#include "kxlib/files/content.h"
#include "kxlib/output/page_data.h"

#include <filesystem>

namespace hp {

std::string PAPERLIST::present() const
{
    std::error_code error;
    return std::filesystem::exists(KXPageDataPath(of_printer), error) ? of_printer : of_model;
}

int PAPERLIST::store(const std::string& papers) const
{
    return KXReplaceFile(of_model, papers) == 0 ? KXReplaceFile(of_printer, papers) : -1;
}

}  // namespace hp
