import type { AllowedOrigins } from "../../../research-network/allowed-origins";
import type { ConnectionsLog, ProxySetting } from "../../../research-network/connections";
import type { NetFetch } from "../../../research-network/research-fetch";

/** The network of research. Its HTTP client takes long to load and comes with the first request: the start needs none. */
export function createNetworkOnDemand(allowedOrigins: AllowedOrigins, log: ConnectionsLog) {
  let chosen: ProxySetting = "direct";
  let network: ReturnType<typeof load> | undefined;

  const load = async () => {
    const [{ createConnections }, { createNetFetch }] = await Promise.all([
      import("../../../research-network/connections"),
      import("../../../research-network/research-fetch"),
    ]);
    const connections = createConnections(log);
    await connections.setProxy(chosen);
    return { connections, netFetch: createNetFetch({ connections, allowedOrigins }) };
  };
  const loaded = () => {
    network ??= load();
    return network;
  };

  const netFetch: NetFetch = async (...request) => (await loaded()).netFetch(...request);
  return {
    netFetch,

    /** Throws for a proxy that cannot be used, and keeps the former one then. */
    async setProxy(proxy: ProxySetting): Promise<void> {
      // Only a server that the author named can be one that cannot be used.
      if (network || typeof proxy === "object") return (await loaded()).connections.setProxy(proxy);
      chosen = proxy;
    },
  };
}
