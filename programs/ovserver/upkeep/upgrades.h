#pragma once
// Brings stored items of older versions up to date. "lib/postinstall/upgradestodo" names the upgrades, one a line, and
// "upgradesdone" beside it those that have run. One that couldn't save all its work stays to be done, with those after
// it: the next start tries again and goes on where it failed.

int KXPerformAnyPostInstallStuff();  // at start-up, once the drivers are known. Always 0: no upgrade ends the start
