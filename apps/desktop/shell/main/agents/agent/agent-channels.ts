/*
 * Connects the pages' agent requests to the runtime, which is started here. Input is checked at
 * this border by schemas and path checks before it is passed on. Work that needs the project to
 * itself, namely messages, skills and compaction, goes through whileHoldingProject, which either
 * runs it or reports who holds the project. Settings answer with `ok: false` for an unknown value
 * or session, while a folder outside the allowed paths makes the request throw.
 */
import {
  assignmentContextWindowTokens,
  getBgTaskRegistry,
  keepProposals,
  listProposals,
  listSkillPackages,
  resolveTaskModel,
  setPackageEnabled,
  setSkillEnabled,
} from "@tessary/desktop-agent";
import {
  behaviorModeSchema,
  type CompactionAnswer,
  isFilledText,
  newSessionSchema,
  participationGearSchema,
  participationOptionsSchema,
  permissionModeSchema,
  readConversationProposals,
  type SessionListEntry,
  skillRequestSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import type { Logger } from "../../ground/logging/process-logger";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";
import type { AgyBridge } from "../command-line-agent/bridge/agy-bridge";
import type { AgentHost } from "./agent-host";
import { createMessageStream } from "./message-stream";
import { projectRunRefusal, whileHoldingProject } from "./project-run";

export interface AgentChannelsNeeds {
  agentHost: AgentHost;
  agyBridge: Pick<AgyBridge, "registry">;
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
  log: Logger;
}

/** The sessions that chapter runs make for their own work have these agents. */
const STUB_CHAIN_AGENT_NAMES = ["chapter-chain-dogfood", "chapter-reextract"];

/** How pages talk with agents. */
export function registerAgentIpc(
  channels: DesktopChannels,
  { agentHost, agyBridge, allowedPaths, log }: AgentChannelsNeeds,
): void {
  // Has to come before the first message is handled, because the message stream fetches the
  // runtime from the host on each request.
  const runtime = agentHost.start();

  /** Pages also ask while no project is open. */
  const inProject = (projectPath: string) => {
    // An empty path is passed on as "" without a check, since the path check would have no folder
    // to judge.
    if (!projectPath) return "";
    allowedPaths.assertSafePath(projectPath);
    return projectPath;
  };
  // The path is checked before the lookup, so a folder that is not allowed throws and is not
  // mistaken for a missing session.
  const findSession = (sessionId: string, projectPath: string) => runtime.getSession(sessionId, inProject(projectPath));

  channels.answer("agent:create-session", (input) => {
    const session = newSessionSchema.parse(input);
    allowedPaths.assertSafePath(session.projectPath);
    assertProjectFolder(session.projectPath);
    return runtime.createSession(session);
  });
  channels.answer("agent:get-session", (sessionId, projectPath) => findSession(sessionId, projectPath) ?? null);

  channels.answer("agent:set-session-mode", (sessionId, projectPath, mode) => {
    const { success } = permissionModeSchema.safeParse(mode);
    // A value that fails the schema ends the test here, before the session is looked up. The
    // runtime has the last word below and may still say no.
    const isSettable = success && findSession(sessionId, projectPath) !== undefined;
    return { ok: isSettable && runtime.setSessionPermissionMode(sessionId, mode) };
  });
  channels.answer("agent:set-session-behavior-mode", (sessionId, projectPath, mode) => {
    const { success } = behaviorModeSchema.safeParse(mode);
    const isSettable = success && findSession(sessionId, projectPath) !== undefined;
    return { ok: isSettable && runtime.setSessionBehaviorMode(sessionId, mode) };
  });
  channels.answer("agent:set-session-participation-gear", (sessionId, projectPath, gear, options = {}) => {
    const { success, data } = participationOptionsSchema.safeParse(options);
    const isSettable =
      success && participationGearSchema.safeParse(gear).success && findSession(sessionId, projectPath) !== undefined;
    // Passes on the parsed options, not the raw ones; gear and session have been checked by then.
    return { ok: isSettable && runtime.setSessionParticipationGear(sessionId, gear, data) };
  });

  channels.answer("agent:list-sessions", (projectPath, options) => {
    const { sessions } = runtime.listSessions(inProject(projectPath));
    // Only a literal true opens the full list; any other value leaves out child sessions and those
    // of the chapter runs.
    return { sessions: options?.includeAllRoles === true ? sessions : sessions.filter(isListableSession) };
  });
  channels.answer("agent:bg-tasks", (projectPath) => ({
    tasks: isFilledText(projectPath) ? getBgTaskRegistry().listByProject(projectPath) : [],
  }));
  channels.answer("agent:delete-session", (sessionId, projectPath) =>
    runtime.deleteSession(sessionId, inProject(projectPath)),
  );
  // Folder, session id and proposals are all checked before anything is kept; the first that fails
  // throws.
  channels.answer("agent:keep-proposals", (projectPath, sessionId, proposals) => {
    allowedPaths.assertSafePath(projectPath);
    assertProjectFolder(projectPath);
    keepProposals(projectPath, z.string().parse(sessionId), readConversationProposals(proposals));
  });
  channels.answer("agent:list-proposals", (projectPath) => {
    allowedPaths.assertSafePath(projectPath);
    return listProposals(projectPath);
  });
  // The method is handed over without its runtime, so it must not depend on `this`. The same goes
  // for the two continuation channels below.
  channels.answer("agent:truncate-session", runtime.truncateSessionFromMessage);
  // Consent must be exactly true. A missing or merely truthy value, such as "yes", counts as a
  // refusal.
  channels.answer("agent:resolve-confirmation", (sessionId, callId, approved) =>
    runtime.resolveConfirmation(sessionId, callId, approved === true),
  );

  channels.answer("agent:list-skills", (projectPath) => runtime.listSkills(inProject(projectPath)));
  // A skill runs a turn of its own, so it competes for the project just as a message does.
  channels.answer("agent:execute-skill", (sessionId, skillName, request) =>
    whileHoldingProject(agentHost, sessionId, {
      work: () => runtime.executeSkillByName(sessionId, skillName, skillRequestSchema.optional().parse(request)),
      refuse(held) {
        log.info(
          { sessionId, heldBy: held.sessionId },
          "agent execute-skill rejected: another run active in this project",
        );
        return projectRunRefusal(held);
      },
    }),
  );

  channels.answer("agent:list-continuations", runtime.listContinuations);
  channels.answer("agent:restore-continuation", runtime.restoreContinuation);

  channels.answer("agent:abort-run", (sessionId) => {
    log.info({ sessionId }, "agent:abort-run requested (UI stop)");
    // A conversation's work can sit in three places: the host's stop controllers, the bridge of
    // the command line agent and the runtime. All three are told to stop, but only the runtime's
    // answer goes back to the page.
    agentHost.stopAll(sessionId);
    agyBridge.registry.abortBridgeSession(sessionId);
    return runtime.abortRun(sessionId);
  });

  channels.answer("agent:compact-session", (sessionId) =>
    whileHoldingProject(agentHost, sessionId, {
      work() {
        const windowTokens = assignmentContextWindowTokens(resolveTaskModel("dialogue"));
        // Without a known window size, or with 0, the option is left out altogether.
        return runtime.manualCompactSession(sessionId, windowTokens ? { windowTokens } : undefined);
      },
      // Compaction has an answer type of its own, so the refusal is an error key here and not the
      // run refusal that skills and messages give.
      refuse(held): CompactionAnswer {
        log.warn({ sessionId, heldBy: held.sessionId }, "agent compact-session rejected: another run active");
        return { ok: false, error: "agent.compactBusy" };
      },
    }),
  );

  channels.answer("agent:list-skill-packages", (projectPath) => listSkillPackages(inProject(projectPath)));
  // Parsing throws on a wrong type, so `ok: true` is reached only after the change was made.
  channels.answer("agent:set-package-enabled", (packageName, enabled) => {
    setPackageEnabled(z.string().parse(packageName), z.boolean().parse(enabled));
    return { ok: true };
  });
  channels.answer("agent:set-skill-enabled", (packageName, skillName, enabled) => {
    setSkillEnabled(z.string().parse(packageName), z.string().parse(skillName), z.boolean().parse(enabled));
    return { ok: true };
  });

  // Built once; each message then gets its own state inside the function that this returns.
  channels.answer("agent:stream-message", createMessageStream({ agentHost, channels, log }));
}

/** The author's own conversations and their forks. */
function isListableSession({ sessionRole, agentName }: SessionListEntry): boolean {
  // A fork by "writer" is listed; a child is not, whatever its agent, nor is any session of
  // "chapter-reextract", whatever its role.
  return sessionRole !== "child" && !STUB_CHAIN_AGENT_NAMES.includes(agentName);
}
