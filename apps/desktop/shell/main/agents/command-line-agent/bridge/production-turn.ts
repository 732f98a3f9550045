/*
 * Chooses whether a dialogue turn runs on the command line agent's bridge, and carries it through
 * there. The choice rests on the model's protocol and on a consent state read from disk, and
 * `runTurn` checks both again before it does anything. It then opens or reuses the registry's
 * session, puts the turn's skill limits, call listener and event senders on that shared record,
 * and hands over to `runAgyBridgeTurn`. Tool calls arrive through the registry and read the same
 * record, so it must be filled before the agent starts. Afterwards the listener is taken off, and
 * some failures also revoke the session.
 */
import { randomUUID } from "node:crypto";
import {
  AgyBridgeConsentRequiredError,
  type BridgeModeDecision,
  type BridgeTurnRequest,
  type SkillExecutor,
} from "@tessary/desktop-agent";
import {
  type AgyBridgeStatusView,
  errorMessage,
  isAbortError,
  type ModelRef,
  type ResolvedModel,
  type RuntimeEventPayload,
} from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../../ground/channels/desktop-channels";
import type { Logger } from "../../../ground/logging/process-logger";
import { BRIDGE_MCP_SERVER_NAME, readAgySettingsFromDisk } from "../consent/author-settings";
import { type AgyBridgeConsentStore, readAgyBridgeStatusView } from "../consent/bridge-consent";
import { type ObservationReason, observeAgyCliAgentState } from "./agent-log";
import type { AgyBridgeCore } from "./bridge-core";
import type { BridgeSession } from "./bridge-session";
import type { AgyBridgeRegistry } from "./registry";
import { type BridgeTurnOutcome, runAgyBridgeTurn } from "./turn";

export interface BridgedTurnsNeeds {
  core: AgyBridgeCore;
  registry: AgyBridgeRegistry;
  consentStore: AgyBridgeConsentStore;
  resolveModel: (ref: ModelRef) => ResolvedModel;
  /**
   * Handed on as a function and not called here, so a turn can begin before the runtime is ready.
   */
  agentRuntime: () => SkillExecutor;
  channels: Pick<DesktopChannels, "push">;
  /** The author's own. */
  realHome: string;
  log: Pick<Logger, "info" | "warn">;
}

/** Decides which of the leader's turns run on the bridge, and runs them there. */
export function createBridgedTurns(needs: BridgedTurnsNeeds) {
  const { core, registry, consentStore, resolveModel, realHome, log } = needs;
  const { homeRoot } = core;
  // Keyed by the record, not by the session id: a session rebuilt under the same id has its first
  // completed turn observed again. Weak, so closed sessions are not held in memory.
  const completedOnce = new WeakSet<BridgeSession>();
  let wasUsed = false;

  /** Read anew each time: the author may change both files while the application runs. */
  function buildStatusView(): AgyBridgeStatusView {
    // Settings that cannot be read are passed on as undefined and do not make the status fail.
    const settings = readAgySettingsFromDisk(realHome);
    return readAgyBridgeStatusView({
      consent: consentStore.read(),
      settings: settings.ok ? settings.value : undefined,
      serverName: BRIDGE_MCP_SERVER_NAME,
      homeRoot,
      consentFilePath: consentStore.filePath(),
    });
  }

  // Answers without throwing for an unknown model. For a model of the agent, `ok` gives `bridge`,
  // `declined` gives `off`, and any other state gives `rejected`. Only `conflict` passes its rules
  // along; the others carry an empty list.
  function resolveMode({ modelRef }: { modelRef: ModelRef }): BridgeModeDecision {
    try {
      if (resolveModel(modelRef).protocol !== "antigravity-cli") return { mode: "off", reason: "not-cli" };
    } catch (error) {
      // A model that cannot be resolved cannot be shown to belong to the agent, so it is treated
      // like one of another protocol.
      log.info({ err: errorMessage(error) }, "agy-bridge lane mode: model resolve failed — treating as off");
      return { mode: "off", reason: "not-cli" };
    }
    const { state, conflicts } = buildStatusView();
    if (state === "ok") return { mode: "bridge" };
    if (state === "declined") return { mode: "off", reason: state };
    return { mode: "rejected", state, conflicts: state === "conflict" ? conflicts : [] };
  }

  async function runTurn({ onToolCall, activeSkill, ...request }: BridgeTurnRequest): Promise<BridgeTurnOutcome> {
    const { modelRef, sessionId, projectDir, permissionMode, face, signal } = request;
    const { state, conflicts } = buildStatusView();
    // The author may have changed their mind since the turn began.
    if (state !== "ok") throw new AgyBridgeConsentRequiredError(state, conflicts);
    // Unlike `resolveMode`, a wrong model is an error here: the caller has already chosen the
    // bridge. The path of the executable is needed as well.
    const { protocol, cliExecutable } = resolveModel(modelRef);
    if (protocol !== "antigravity-cli" || !cliExecutable) {
      throw new Error(`agy bridge turn requested for non-CLI model ${modelRef.keyId}/${modelRef.modelId}`);
    }
    // Set before the session opens, so it stays true even if opening or the turn then fails.
    // Nothing sets it back.
    wasUsed = true;

    const observe = (reason: ObservationReason) => observeAgyCliAgentState({ homeRoot, sessionId, reason }, log);
    // Must be read before `openSession`, after which a session exists in either case. A session
    // rebuilt for changed settings counts as already open.
    const wasOpen = registry.getSession(sessionId) !== undefined;
    await registry.openSession({ sessionId, projectDir, permissionMode, face });
    if (!wasOpen) observe("session-open");

    const session = registry.getSession(sessionId);
    const turnId = randomUUID();
    if (session) {
      attachEventSenders(session, needs);
      // Written at every turn, also with undefined, so the limits of an earlier turn's skill do
      // not linger on a reused session.
      session.activeSkillAllowedTools = activeSkill?.allowedTools;
      session.activeSkillPermission = activeSkill?.permission;
      // Marks the listener as this turn's own, so that the cleanup below can tell whether a newer
      // turn has replaced it.
      session.callOwner = turnId;
      session.callListener = onToolCall;
    } else {
      const facts = { component: "agy-bridge", sessionId };
      log.warn(
        facts,
        "agy-bridge: session record missing right after open — live tool-call persistence disabled for this turn",
      );
    }

    try {
      const outcome = await runAgyBridgeTurn(core, { ...request, cliExecutable });
      if (session && !completedOnce.has(session)) {
        completedOnce.add(session);
        observe("first-turn-completed");
      }
      return outcome;
    } catch (error) {
      // Without the agent nobody waits for a tool that is still at work, and nobody would see what it changes.
      const isToolAtWork = session !== undefined && session.callsUnderWay > 0;
      // Revoking goes by id. If the id meanwhile belongs to a newer record, revoking it would stop
      // a session that this turn does not own.
      const isStillOpen = session === undefined || registry.getSession(sessionId) === session;
      // A stop or an unfinished tool ends the session, which aborts the signal its tools watch.
      // After other failures the session stays open, and the next turn can use its pipe again.
      if (isStillOpen && (isAbortError(error) || signal.aborted || isToolAtWork)) registry.revokeSession(sessionId);
      // Recognised by the wording of the error, so the messages thrown for these two cases must
      // keep these phrases.
      if (/built-in agy tool|produced no response text/.test(errorMessage(error))) observe("empty-turn-failure");
      throw error;
    } finally {
      // A newer turn may have taken over.
      if (session?.callOwner === turnId) {
        session.callListener = undefined;
        session.callOwner = undefined;
      }
    }
  }

  return { buildStatusView, resolveMode, runTurn, wasAgyBridgeUsed: () => wasUsed };
}

/** What the session's tools report while they work goes to the window. */
function attachEventSenders(
  session: BridgeSession,
  { channels, agentRuntime }: Pick<BridgedTurnsNeeds, "channels" | "agentRuntime">,
): void {
  const { sessionId, projectDir: projectPath } = session;
  // Each event also counts as activity, which keeps a session with a long but talkative tool from
  // being closed as idle. The ids come after the spread and so win over fields of the same name in
  // the event.
  const send = (event: RuntimeEventPayload) => {
    session.lastActivityAt = Date.now();
    channels.push("agent:stream-event", { ...event, sessionId, projectPath });
  };
  session.emitChainEvent = send;
  session.emitChildEvent = (data) => send({ type: "child", data });
  session.agentRuntime = agentRuntime;
}
