// What tools and nodes may ask of the server on the cluster port.
#include "kxlib/log/log.h"
#include "kxlib/threads/pool.h"
#include "programs/ovserver/cluster.h"
#include "programs/ovserver/scheduler/scheduler.h"
#include "shared/daemon/rpc_service.h"

int KXStartCluster()
{
    cluster_calls = {.probe_offline = [] { probeOfflineClusterNodes(false); }, .submit = SubmitJobToSlave};
    KXFetchAndUpdateSlaveList(true);
    if (threadpoolExecute([](ABORTFLAG& abort) { ServerRPCThread({}, abort); })) return 0;
    KXLOG(LOG_LEVEL_ERROR, "Could not launch ServerRPCThread");
    return -1;
}
