import { homedir } from "node:os";
import { fileURLToPath } from "node:url";
import type { Logger } from "../../../ground/logging/process-logger";
import { AgySessionPool } from "../processes/session-pool";
import { defaultAgyPoolDeps } from "../processes/spawn-agent";
import {
  type BridgeHomePayload,
  type BridgeHomePlaces,
  bridgeHomeDirFor,
  defaultAgyBridgeHomeRoot,
  prepareBridgeHome,
} from "./home";
import { type SweptHomes, sweepStaleBridgeHomes } from "./leftovers";
import type { AgyBridgeRegistry } from "./registry";

/** The build places this script in a folder beside the main process's own. */
export const defaultMcpServerAssetPath = (): string =>
  fileURLToPath(new URL("../agy-bridge/mcpServer.js", import.meta.url));

export interface AgyBridgeCoreOptions extends Partial<BridgeHomePlaces> {
  registry: AgyBridgeRegistry;
  log: Pick<Logger, "warn">;
}

export type AgyBridgeCore = ReturnType<typeof createAgyBridgeCore>;

/** What every turn on the bridge needs: processes of its own, and homes in which they find our tools. */
export function createAgyBridgeCore({
  registry,
  log,
  realHome = homedir(),
  homeRoot = defaultAgyBridgeHomeRoot(realHome),
  mcpServerPath = defaultMcpServerAssetPath(),
  execPath = process.execPath,
}: AgyBridgeCoreOptions) {
  const places: BridgeHomePlaces = { homeRoot, realHome, mcpServerPath, execPath };
  let sweep: Promise<unknown> = Promise.resolve();
  return {
    homeRoot,
    pool: new AgySessionPool(defaultAgyPoolDeps()),
    openBridgeSession: registry.openSession,
    homeDirFor: (sessionId: string) => bridgeHomeDirFor(homeRoot, sessionId),
    async writeHomePayload(payload: BridgeHomePayload): Promise<void> {
      // After a crash the same conversation goes on under the name of the home that is being removed.
      await sweep;
      await prepareBridgeHome(payload, places);
    },
    /** Only for the one instance that runs: another one's homes may be unfinished. */
    sweepStaleHomes(): Promise<SweptHomes> {
      const swept = sweepStaleBridgeHomes({
        homeRoot,
        activeSessionIds: registry.activeSessions().map(({ sessionId }) => sessionId),
        warn: (message) => log.warn(message),
      });
      sweep = swept.catch(() => undefined);
      return swept;
    },
  };
}
