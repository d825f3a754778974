/*
 * Moves the outcome of a job's step from the record it was worked on into another record of that
 * job. One list of job fields, one of page set-up fields and two flag masks settle what counts as
 * a result. Both directions use the same lists, so what resultsOf packs is what enterResults
 * writes; a field left out of them keeps the receiver's value.
 */
#include "shared/daemon/job_results.h"

#include <tuple>

namespace {

constexpr std::tuple job_fields{
    &KXJOB::name,       &KXJOB::document_name,    &KXJOB::document_page, &KXJOB::publication_name,
    &KXJOB::copies,     &KXJOB::publication_hash, &KXJOB::output_pages,  &KXJOB::imaged_preview,
    &KXJOB::size,       &KXJOB::rendered_preview, &KXJOB::percent,       &KXJOB::process_time,
    &KXJOB::image_time, &KXJOB::render_time,      &KXJOB::waits_for};
constexpr unsigned job_flags = JOB_SECOND_PHASE | JOB_SEPARATED | JOB_NEST | JOB_MANUAL_NEST;
constexpr unsigned job_flags2 = JOB2_DUPLEX | JOB2_DRAXEL_SCREENPRINT;

// No names and keys: on the node these are those of its copies.
constexpr std::tuple pagesetup_fields{
    &PAGESETUP::x_resolution, &PAGESETUP::y_resolution, &PAGESETUP::x_factor,         &PAGESETUP::y_factor,
    &PAGESETUP::x_scale,      &PAGESETUP::y_scale,      &PAGESETUP::rotation_angle,   &PAGESETUP::crop_left,
    &PAGESETUP::crop_top,     &PAGESETUP::crop_right,   &PAGESETUP::crop_bottom,      &PAGESETUP::image_x,
    &PAGESETUP::image_y,      &PAGESETUP::image_width,  &PAGESETUP::image_height,     &PAGESETUP::options1,
    &PAGESETUP::options2,     &PAGESETUP::options3,     &PAGESETUP::screening_method, &PAGESETUP::device_spots};

template <class Record, class... Field>
void copyFields(const std::tuple<Field Record::*...>& fields, const Record& from, Record& to)
{
    std::apply([&](auto... field) { ((to.*field = from.*field), ...); }, fields);
}

void copyJobFields(const KXJOB& from, KXJOB& to)
{
    copyFields(job_fields, from, to);
    // Bits outside the mask stay the receiver's own. With a mask of 0110, a receiver of 1001 and a
    // sender of 0111, the result is 1001 | 0110 = 1111.
    to.flags = (to.flags & ~job_flags) | (from.flags & job_flags);
    to.flags2 = (to.flags2 & ~job_flags2) | (from.flags2 & job_flags2);
}

}  // namespace

KXJOB resultsOf(const KXJOB& made)
{
    // These three travel with the results, but enterResults doesn't copy them into the job.
    KXJOB results{.id = made.id, .log = made.log, .driver_file_name = made.driver_file_name};
    copyJobFields(made, results);
    if (made.pagesetup) {
        PAGESETUP pagesetup;
        copyFields(pagesetup_fields, *made.pagesetup, pagesetup);
        results.pagesetup = std::move(pagesetup);
    }
    return results;
}

void enterResults(const KXJOB& results, KXJOB& job, PAGESETUP& pagesetup)
{
    copyJobFields(results, job);
    // Without a page set-up in the results the caller's stays untouched.
    if (results.pagesetup) copyFields(pagesetup_fields, *results.pagesetup, pagesetup);
}
