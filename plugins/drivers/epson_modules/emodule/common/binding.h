#pragma once
// The entry points of an E-module.

#include "plugins/drivers/epson_modules/common/bundle.h"

#include "kits/epson-emodule/epson_emodule.h"

namespace emodule {

// Once the module is loaded, each call answers the module's status, 0 for success, or -1 when the module lacks that
// entry point.
class CSallyDLL final : public epson_modules::CPluginIf {
public:
    int InitJob(void*& job, _tagPRTSTRUCT3& record, tagOPTION& option) const;
    int InitPage(void* job, tagHTSTRUCT3& record) const;
    int BandOut(void* job, const _RECT& band, tagBANDBMP bitmap, const _RECT& page) const;
    int TerminatePageEx(void* job) const;
    int DestroyJob(void* job) const;
    int GetCalibData(tag_CalibDataReq_1& request, const std::string& xio_plugin) const;

private:
    int LoadInterface() override;

    EMODULEFUNCTIONS slots_{};
};

}  // namespace emodule
