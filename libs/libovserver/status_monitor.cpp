#define KX_LOG_SOURCE "status"
#include "libs/libovserver/status_monitor.h"

#include "kxlib/plugins/entry.h"
#include "libs/libovserver/network.h"

#include <cstdlib>

using namespace std::chrono_literals;

std::unique_ptr<STATUSMONITOR> STATUSMONITOR::start(int printer_id, std::unique_ptr<PRINTERPOLLER> poller)
{
    if (!isNetworkDestinationFromPrinterid(printer_id)) return nullptr;
    std::unique_ptr<STATUSMONITOR> monitor(new STATUSMONITOR(std::move(poller)));
    monitor->task_ = threadpoolExecute([self = monitor.get()](ABORTFLAG& stop) { self->run(stop); });
    if (!monitor->task_) return nullptr;
    return monitor;
}

STATUSMONITOR::~STATUSMONITOR()
{
    if (!task_) return;
    task_->abort();
    task_->join();
}

void STATUSMONITOR::jobStart(unsigned job_id)
{
    if (poller_->followsJobs()) job_id_ = static_cast<int>(job_id);
}

void STATUSMONITOR::jobEnd(unsigned)
{
    if (poller_->followsJobs()) job_id_ = 0;
}

void STATUSMONITOR::run(const ABORTFLAG& stop)
{
    while (!stop) {
        const POLLRESULT result = guarded(POLLRESULT::ASKED, [&] { return poller_->poll(stop); });
        std::chrono::seconds period = 60s;
        if (result == POLLRESULT::UNREACHABLE) period = 120s;
        if (result == POLLRESULT::ASKED && job_id_ > 0) period = 30s;
        KX_sleepCancelAllowed(printerPause(period), &stop);
    }
}

std::chrono::milliseconds printerPause(std::chrono::seconds usual)
{
    const char* const given = std::getenv("KX_PRINTER_SECOND");
    const int second = given ? std::atoi(given) : 0;
    return second > 0 ? std::chrono::milliseconds(usual.count() * second) : usual;
}
