#include "plugins/drivers/common/testing/driver_fixture.h"

using OtherDrivers = DriverTest;
using namespace std::string_literals;

TEST_F(OtherDrivers, aMimakiJobStartsWithItsSettings)
{
    const DRIVER driver("drv-mimaki-jv400.so");
    const std::string stream = printPage(driver, pagesetupWith(driver, {}), {}, 1000, 500);
    const std::string start = "QK\x08\xFF\xFF\xFF\0\0\0\0\xFF"
                              "Q@\0"
                              "QP\x0D\0\x84\x03\x84\x03\xFF\xFF\0\x01\xFF\0\0\xFF"
                              "QC\x0B\x01\0\0\0\0\xFF\xFF\xFF\0\xFF\0"
                              "QS\x08\x57\x03\0\0\x4B\x05\0\0"
                              "QA\x03\xFF\0\0"s;
    EXPECT_EQ(stream.substr(0, start.size()), start);
    EXPECT_TRUE(stream.ends_with("QR\x01\0QR\x01\x01QE\0"s));
}

TEST_F(OtherDrivers, aJobNameCannotEndAPjlJob)
{
    const DRIVER driver("drv-oki-pro-9000.so");
    KXJOB job;
    job.name = "a\"\n@PJL EOJ\x1B%-12345Xb";
    const std::string stream = printPage(driver, pagesetupWith(driver, {}), job, 100, 20);
    EXPECT_TRUE(stream.starts_with("\x1B%-12345X@PJL \n@PJL JOB NAME = \"a@PJL EOJ%-12345Xb\"\n")) << stream;
}
