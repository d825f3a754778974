#pragma once
// What a page reads besides its items and its own files: the system settings, files of the installation, the printer's
// address and the makers' values of etc/kx.conf. On a render node they are the server's, and come with each job.
//
// The functions answer for the job that the calling thread works for, which KXLOGJOB tells. Any thread may call.

#include "kxlib/items/server.h"

#include <memory>
#include <string>
#include <vector>

struct PAGEDATA {  // what a server has sent with a job
    SYSTEMSETTINGS settings;
    std::string printer_address;
    MAKERVALUES makers;
    std::string directory;          // the files below it have the same places as in the installation
    std::vector<std::string> sent;  // the files and directories that are read there
    bool fonts_differ = false;      // the system's fonts aren't the server's, so the page must do without them
};

std::shared_ptr<const PAGEDATA> KXPageData();  // null: the page reads what is here
// Where a file or directory of the installation lies for the page. The path counts from the installation's root.
std::string KXPageDataPath(const std::string& path);
MAKERVALUES KXMakerValues();

// For the render node. A job that another one has made reads the same.
void KXSetPageData(unsigned job_id, std::shared_ptr<const PAGEDATA> data);  // null: the job has ended
void KXSharePageData(unsigned job_id, unsigned made_job_id);
