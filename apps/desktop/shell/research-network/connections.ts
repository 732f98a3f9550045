import { isIP, type LookupFunction } from "node:net";
import { Agent, type Dispatcher, EnvHttpProxyAgent, ProxyAgent, Socks5ProxyAgent } from "undici";
import { isBypassed } from "./proxy-bypass";
import type { PassedAddresses } from "./public-address";

/** A proxy with the hosts that are reached without it, separated by commas. */
export type ProxySetting = "system" | "direct" | { server: string; bypass: string };

export interface ConnectionsLog {
  info(fields: object, message: string): void;
}

/** This computer itself is never reached through a proxy. */
const THIS_COMPUTER = "localhost,127.0.0.1,::1";

/** The ways out for requests without a browser: directly, or through the proxy that the author chose. */
export function createConnections(log: ConnectionsLog) {
  const direct = new Agent();
  let proxy: Dispatcher = direct;
  let setting: ProxySetting = "direct";

  const goesDirectly = (url: URL): boolean =>
    setting === "direct" || isBypassed(url, typeof setting === "object" ? setting.bypass : THIS_COMPUTER);

  return {
    /** Throws for a proxy that cannot be used, and keeps the former one then. */
    async setProxy(chosen: ProxySetting): Promise<void> {
      proxy = chosen === "direct" ? direct : chosen === "system" ? new EnvHttpProxyAgent() : proxyAgent(chosen.server);
      setting = chosen;
      // Nothing tells a program without a window what the desktop's own settings say.
      const used = chosen === "system" ? "that of the environment variables, if any" : chosen;
      log.info({ proxy: typeof used === "string" ? used : new URL(withScheme(used.server)).host }, "research proxy");
    },

    /** A direct connection is made to passed addresses only: the name could lead elsewhere when it is asked again. */
    connectionFor(url: URL, addresses: PassedAddresses): Dispatcher {
      const isDirect = goesDirectly(url);
      if (addresses === "any") return isDirect ? direct : proxy;
      const once: Agent.Options = { pipelining: 0, connect: { lookup: lookupIn(addresses) } };
      if (isDirect) return new Agent(once);
      return setting === "system" ? new EnvHttpProxyAgent(once) : proxy;
    },
  };
}

const withScheme = (server: string): string => (server.includes("://") ? server : `http://${server}`);

function proxyAgent(server: string): Dispatcher {
  const address = withScheme(server);
  return /^socks5?:/i.test(address) ? new Socks5ProxyAgent(address) : new ProxyAgent(address);
}

function lookupIn(addresses: readonly string[]): LookupFunction {
  const found = addresses.map((address) => ({ address, family: isIP(address) }));
  return (_host, { all }, callback) => {
    const [first] = found;
    if (all || !first) callback(null, found);
    else callback(null, first.address, first.family);
  };
}
