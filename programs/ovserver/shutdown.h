#pragma once

// Ends everything that start-up began, in the order in which one thing uses another; what never began is passed over.
void ovserver_shutdown();
