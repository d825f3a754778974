#pragma once

struct SYSTEMSETTINGS;

// Called at start and after every change of the system settings. Objects take the values when they are made.
void setImagingSettings(const SYSTEMSETTINGS&);

struct IMAGINGSETTINGS {
    bool old_merging = false;             // older merging of spot-colour plates
    bool map_white = false;               // source white to paper white
    bool dither = false;                  // when reducing to 8 bits
    bool mipmaps = true;                  // smaller levels in imaged-page files
    int compression = 0;                  // of previews; 0 = quick
    bool quick_preview = false;           // one source line for each line of a preview
    double max_preview_resolution = 196;  // of print previews; below 2: as the page
    bool fixed_jobtickets = true;         // a job keeps its ticket as it was when the job came
    bool dump_colours = false, dump_screening = false;
};
// For the job that the calling thread works for: on a render node the settings of its server.
IMAGINGSETTINGS imagingSettings();
