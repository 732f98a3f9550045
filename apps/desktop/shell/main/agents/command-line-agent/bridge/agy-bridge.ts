import { type CommandLineLane, createCommandLineLane } from "@tessary/desktop-agent";
import { dispatchGenerationCallRecord } from "@tessary/model-protocols";
import type { Logger } from "../../../ground/logging/process-logger";
import { createAgyBridgeConsentStore, defaultAgyBridgeConsentFilePath } from "../consent/bridge-consent";
import { createAgyBridgeCore } from "./bridge-core";
import { type BridgedTurnsNeeds, createBridgedTurns } from "./production-turn";
import { createAgyBridgeRegistry } from "./registry";
import { type BridgeToolCallNeeds, createBridgeToolCalls } from "./run-tool-call";

export interface AgyBridgeNeeds
  extends Pick<BridgedTurnsNeeds, "resolveModel" | "agentRuntime" | "channels">,
    Pick<BridgeToolCallNeeds, "toolDispatcher"> {
  home: string;
  log: Logger;
}

export type AgyBridge = ReturnType<typeof createAgyBridge>;

/** Everything with which the leader works inside the command-line agent. */
export function createAgyBridge(needs: AgyBridgeNeeds) {
  const { home: realHome, log } = needs;
  const registry = createAgyBridgeRegistry({ executeCall: createBridgeToolCalls(needs), log });
  const core = createAgyBridgeCore({ registry, log, realHome });
  const consentStore = createAgyBridgeConsentStore({ filePath: defaultAgyBridgeConsentFilePath(realHome) });
  const turns = createBridgedTurns({ ...needs, core, registry, consentStore, realHome });
  const { resolveMode, runTurn } = turns;
  const commandLineLane: CommandLineLane = createCommandLineLane({
    resolveMode,
    runTurn,
    usageSink: dispatchGenerationCallRecord,
  });
  return { registry, core, consentStore, turns, commandLineLane };
}
