// The packers of print jobs and of measurement jobs.

#include "kits/common/measurements.h"
#include "kits/common/pam.h"
#include "kits/hplfpsdk/standin.h"

#include <cstring>

using namespace HPLFPSDK;

namespace standin {
namespace {

// A container of settings, each of which becomes a comment.
class SETTINGS {
public:
    COMMENTS comments;

protected:
    unsigned set(const std::string& name, const char* value) { return note("set" + name, name, value); }
    unsigned set(const std::string& name, int value) { return set(name, std::to_string(value).c_str()); }
    unsigned set(const std::string& name, Types::MetricDistance value)
    {
        const QByteArray text =
            QByteArray::number(value.distance, 'g', 12) + '/' + QByteArray::number(value.unitsPerInch);
        return set(name, text.constData());
    }
    unsigned note(const std::string& method, const std::string& name, const char* value)
    {
        return kit.call(std::string(className()) + "::" + method, {{"name", name.c_str()}, {"value", value}}, [&] {
            comments.emplace_back(name, value);
            return SUCCESS;
        });
    }

private:
    virtual const char* className() const = 0;
};

#define SETTER(NAME, TYPE) \
    unsigned set##NAME(TYPE value) override { return set(#NAME, value); }

class JOBSETTINGS final : public IPacker::IJobSettings, public SETTINGS {
    const char* className() const override { return "IJobSettings"; }
    SETTER(PartnerId, const char*)
    SETTER(ApplicationName, const char*)
    SETTER(ApplicationVersion, const char*)
    SETTER(ApplicationUuid, const char*)
    SETTER(JobName, const char*)
    SETTER(JobUuid, const char*)
    SETTER(UserName, const char*)
    SETTER(TimeStamp, const char*)
    SETTER(AccountId, const char*)
    SETTER(ProjectId, const char*)
    SETTER(FMToken, const char*)
    SETTER(AttendedMode, int)
    SETTER(FMBillable, int)
    SETTER(JobCollate, int)
    SETTER(JobCopies, int)
    SETTER(PrintingOrder, int)
    SETTER(Cutter, int)
};

class PAGESETTINGS final : public IPacker::IPageSettings, public SETTINGS {
    const char* className() const override { return "IPageSettings"; }
    unsigned setSelector(const char* key, const char* value) override
    {
        return note("setSelector", std::string("selector ") + key, value);
    }
    SETTER(RenderingResolution, int)
    SETTER(MarginLayout, int)
    SETTER(MarginType, int)
    SETTER(LeftMargin, Types::MetricDistance)
    SETTER(RightMargin, Types::MetricDistance)
    SETTER(TopMargin, Types::MetricDistance)
    SETTER(BottomMargin, Types::MetricDistance)
    SETTER(Width, Types::MetricDistance)
    SETTER(Length, Types::MetricDistance)
    SETTER(BorderlessMethod, int)
    SETTER(PrintArea, int)
    SETTER(OutputRenderIntent, int)
    SETTER(ColorSpace, int)
    SETTER(Copies, int)
    SETTER(DryTimeMode, int)
    SETTER(DualSide, int)
    SETTER(MediaDestination, int)
    SETTER(MediaId, const char*)
    SETTER(MediaSource, int)
    SETTER(AutomaticRollSwitchPolicy, int)
    SETTER(YCutter, int)
};

// What both kinds of packer do. A call out of order, a row too many and a row too few are refused.
template <class Interface, class Handler> class PACKER : public Interface {
public:
    PACKER(const char* name, RASTERCONFIG config) : name_(name), config_(std::move(config)) {}

    IPacker::IJobSettings* getJobSettingsContainer() override
    {
        return call("getJobSettingsContainer", {}, [&] { return &job_settings_; });
    }
    IPacker::IPageSettings* getPageSettingsContainer() override
    {
        page_settings_.comments.clear();
        return call("getPageSettingsContainer", {}, [&] { return &page_settings_; });
    }

    unsigned newJob(IPacker::IJobSettings* settings, Handler* handler, SOLCALLBACK, void*) override
    {
        return step("newJob", {}, IDLE, IN_JOB, [&] {
            handler_ = handler;
            return handler && settings == &job_settings_ ? SUCCESS : INVALID_PARAMETER;
        });
    }
    unsigned addPage(IPacker::IPageSettings* settings, unsigned* page_id) override
    {
        return step("addPage", {}, IN_JOB, IN_PAGE, [&] {
            *page_id = ++pages_;
            return settings == &page_settings_ ? SUCCESS : INVALID_PARAMETER;
        });
    }
    unsigned startRasterKey(unsigned page_id, const char* key, unsigned width, unsigned height, unsigned*) override
    {
        const QJsonObject arguments{{"key", key}, {"width", double(width)}, {"height", double(height)}};
        return step("startRasterKey", arguments, IN_PAGE, IN_RASTER, [&] {
            if (page_id != pages_ || key != config_.key) return INVALID_PARAMETER;
            COMMENTS comments = job_settings_.comments;
            comments.insert(comments.end(), page_settings_.comments.begin(), page_settings_.comments.end());
            comments.emplace_back("RasterConfig", key);
            bytes_per_row_ = (std::size_t{width} * config_.bits + 7) / 8 * config_.channels.size();
            bands_ = 0;
            picture_.emplace(PAMPAGE{width, height, config_.bits, config_.channels, comments, kit.discardsPictures()},
                             [this](const std::uint8_t* data, std::size_t length) { return send(data, length); });
            return SUCCESS;
        });
    }
    unsigned addRasterData(unsigned page_id, unsigned bytes_per_row, unsigned rows, unsigned first_row,
                           const unsigned char* data) override
    {
        if (const auto played = kit.play(name_ + "::addRasterData")) return unsigned(*played);
        if (state_ != IN_RASTER || first_row != picture_->rows()) return INVALID_SEQUENCE;
        if (page_id != pages_ || bytes_per_row != bytes_per_row_) return INVALID_PARAMETER;
        ++bands_;
        for (unsigned row = 0; row < rows; ++row, data += bytes_per_row) {
            if (picture_->full()) return INVALID_SEQUENCE;
            if (!picture_->row(data)) return NO_MEMORY;
        }
        return SUCCESS;
    }
    unsigned endRaster(unsigned page_id) override
    {
        const QJsonObject counts{{"rows", picture_ ? double(picture_->rows()) : 0}, {"bands", bands_}};
        return step("endRaster", counts, IN_RASTER, RASTER_ENDED,
                    [&] { return page_id == pages_ && picture_->full() ? SUCCESS : INVALID_SEQUENCE; });
    }
    unsigned endPage(unsigned page_id) override
    {
        return step("endPage", {}, RASTER_ENDED, IN_JOB,
                    [&] { return page_id == pages_ ? SUCCESS : INVALID_PARAMETER; });
    }
    unsigned endJob() override
    {
        return step("endJob", {}, IN_JOB, IDLE, [] { return SUCCESS; });
    }
    unsigned jobCancel() override
    {
        return step("jobCancel", {}, state_, IDLE, [] { return SUCCESS; });
    }

protected:
    enum STATE { IDLE, IN_JOB, IN_PAGE, IN_RASTER, RASTER_ENDED, MEASURING };

    bool hasJob() const { return state_ != IDLE; }

    template <class Work> auto call(const char* method, const QJsonObject& arguments, Work work)
    {
        return kit.call(name_ + "::" + method, arguments, work);
    }

    // A call that is allowed in one state and, when it succeeds, leads to another.
    template <class Work>
    unsigned step(const char* method, const QJsonObject& arguments, STATE from, STATE to, Work work)
    {
        return call(method, arguments, [&]() -> unsigned {
            if (state_ != from) return INVALID_SEQUENCE;
            const unsigned result = work();
            if (result == SUCCESS) state_ = to;
            return result;
        });
    }

    bool send(const std::uint8_t* data, std::size_t length)
    {
        unsigned char* const buffer = kit.play("acquireBuffer") ? nullptr : handler_->acquireBuffer(unsigned(length));
        if (!buffer) return false;
        std::memcpy(buffer, data, length);
        handler_->releaseBuffer(buffer, unsigned(length));
        return true;
    }

private:
    const std::string name_;
    const RASTERCONFIG config_;
    JOBSETTINGS job_settings_;
    PAGESETTINGS page_settings_;
    Handler* handler_ = nullptr;
    STATE state_ = IDLE;
    unsigned pages_ = 0;
    std::optional<PAMWRITER> picture_;
    std::size_t bytes_per_row_ = 0;
    int bands_ = 0;
};

class SOLPACKER final : public PACKER<ISolPacker, ISolPacker::ISolMemoryHandler> {
public:
    using PACKER::PACKER;

    // The printer has the job already, so it has to be told.
    unsigned jobCancel() override
    {
        constexpr std::uint8_t word[] = {'c', 'a', 'n', 'c', 'e', 'l', '\n'};
        if (hasJob()) send(word, sizeof word);
        return PACKER::jobCancel();
    }

    unsigned getStatus(Types::SolScanStatus* status, Types::SolPrinterState* state, Types::SolProgressType* type,
                       unsigned* progress) override
    {
        return call("getStatus", {}, [&](QJsonObject& answered) {
            const QJsonArray series = kit["status"].toArray();
            const int said =
                series.isEmpty() ? int{Types::Succeeded} : series[std::min(polls_++, series.size() - 1)].toInt();
            answered["status"] = said;
            *status = Types::SolScanStatus(said);
            *state = said == Types::Succeeded ? Types::Ready : Types::Working;
            *type = Types::None;
            *progress = 0;
            return SUCCESS;
        });
    }

    unsigned startMeasurement(unsigned flags, bool absolute, const char* layout, unsigned columns, unsigned patches,
                              int type, int stabilization, unsigned scans) override
    {
        const QJsonObject arguments{{"flags", int(flags)},
                                    {"absolute", absolute},
                                    {"scanLayout", layout},
                                    {"columns", int(columns)},
                                    {"patches", int(patches)},
                                    {"type", type},
                                    {"stabilization", stabilization},
                                    {"scansPerPatch", int(scans)}};
        return step("startMeasurement", arguments, IN_JOB, MEASURING, [&] {
            patches_ = unsigned(number(kit["measured"], patches));
            return SUCCESS;
        });
    }

    unsigned endMeasurement(unsigned char** text, unsigned long* length) override
    {
        return step("endMeasurement", {}, MEASURING, IN_JOB,
                    [&] { return kit["no_buffer"].toBool() ? SUCCESS : answer(cgats(kit, patches_), text, length); });
    }

private:
    int polls_ = 0;
    unsigned patches_ = 0;
};

}  // namespace

IJobPacker* newJobPacker(const RASTERCONFIG& config)
{
    return new PACKER<IJobPacker, IPacker::IMemoryHandler>("IJobPacker", config);
}

ISolPacker* newSolPacker(const RASTERCONFIG& config) { return new SOLPACKER("ISolPacker", config); }

}  // namespace standin
