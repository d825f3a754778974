/*
 * Binds the functions that an E-module exports and wraps them, so that callers pass references and
 * the small records a call needs are made here. LoadInterface runs within Load and decides whether
 * the module is usable; the other methods need its success, since they call required slots without
 * a test.
 */
#include "plugins/drivers/epson_modules/emodule/common/binding.h"

namespace emodule {

int CSallyDLL::LoadInterface()
{
    // These three may be missing, so their answers are ignored. They stand before the chain
    // because its last term reads two of these slots, and a failed bind ends the chain early.
    bind(slots_.BandOut, "BandOut");
    bind(slots_.BandOut2, "BandOut2");
    bind(slots_.GetCalibData, "GetCalibData");
    const bool complete = bind(slots_.InitJob, "InitJob") && bind(slots_.InitPage, "InitPage") &&
                          bind(slots_.TerminatePage, "TerminatePage") && bind(slots_.DestroyJob, "DestroyJob") &&
                          bind(slots_.ResetJob, "ResetJob") && bind(slots_.TerminatePageEx, "TerminatePageEx") &&
                          (slots_.BandOut || slots_.BandOut2);
    return complete ? 0 : -1;
}

int CSallyDLL::InitJob(void*& job, _tagPRTSTRUCT3& record, tagOPTION& option) const
{
    return slots_.InitJob(&job, &record, &option);
}

int CSallyDLL::InitPage(void* job, tagHTSTRUCT3& record) const { return slots_.InitPage(job, &record); }

int CSallyDLL::BandOut(void* job, const _RECT& band, tagBANDBMP bitmap, const _RECT& page) const
{
    tagOSDEP3 system{};
    return slots_.BandOut ? slots_.BandOut(job, &band, &bitmap, nullptr, &page, &system) : -1;
}

int CSallyDLL::TerminatePageEx(void* job) const
{
    tagTPINFOSTRUCT info{.one = 1};
    return slots_.TerminatePageEx(job, &info);
}

int CSallyDLL::DestroyJob(void* job) const { return slots_.DestroyJob(job); }

int CSallyDLL::GetCalibData(tag_CalibDataReq_1& request, const std::string& xio_plugin) const
{
    return slots_.GetCalibData ? slots_.GetCalibData(&request, xio_plugin.c_str()) : -1;
}

}  // namespace emodule
