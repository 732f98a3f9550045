import {
  type AgentSession,
  BALANCED_ASK_CATEGORIES_DEFAULT,
  type BehaviorMode,
  type BrimelDesktop,
  type ParticipationGear,
  type ParticipationOptions,
  type PermissionMode,
  TRUST_ADJUDICATION_DEFAULT,
} from "@tessary/shared-contracts";
import type { GetState, SetState } from "../create-slice";
import { createConfirmedSetting } from "./confirmed-setting";
import type { SessionModeFields } from "./session-state";
import { gearOptionsIfChanged, readStoredModes, storeModes } from "./stored-modes";

export interface SessionModeActions {
  /** What an agent may change. Like the other two: shown at once, and taken back when the main process refuses. */
  setAgentMode(mode: PermissionMode): void;
  setAgentBehaviorMode(mode: BehaviorMode): void;
  /** An option that is not given stays as it is shown. */
  setAgentParticipationGear(gear: ParticipationGear, options?: ParticipationOptions): void;
}

export interface SessionModes {
  initial: SessionModeFields;
  actions: SessionModeActions;
  /** Takes over the modes of a session that comes into view. Answers the fields that show them. */
  adopt(session: AgentSessionModes): SessionModeFields;
  /** The same for a session just created with these modes. Tells it at once of those that its creation could not. */
  adoptCreated(sessionId: string, projectPath: string, modes: SessionModeFields): SessionModeFields;
  /** The next session begins with what is shown now. */
  keepForNext(): void;
  /** What is under way belongs to another project. */
  supersede(): void;
}

type AgentSessionModes = Pick<
  AgentSession,
  "id" | "permissionMode" | "behaviorMode" | "participationGear" | "balancedAskCategories" | "trustAdjudication"
>;

/** The permission mode, the behaviour mode, and the participation gear with its two companions. */
export function createSessionModes(set: SetState, get: GetState, desktop: BrimelDesktop): SessionModes {
  const initial = readStoredModes();
  const store = { get, set };
  const permission = createConfirmedSetting(store, permissionOf(initial), "agent.modeSwitchFailed");
  const behavior = createConfirmedSetting(store, behaviorOf(initial), "agent.behaviorSwitchFailed");
  const participation = createConfirmedSetting(store, participationOf(initial), "agent.gearSwitchFailed");
  /** The session in view has had other companions than every new one. */
  let explicitSync = false;

  function confirm(modes: SessionModeFields, sessionId: string | null) {
    permission.confirm(permissionOf(modes), sessionId);
    behavior.confirm(behaviorOf(modes), sessionId);
    participation.confirm(participationOf(modes), sessionId);
    explicitSync = false;
  }

  async function sendGear(
    sessionId: string,
    projectPath: string,
    gear: ParticipationGear,
    options: ParticipationOptions | undefined,
  ) {
    const answer = await desktop.setAgentSessionParticipationGear(sessionId, projectPath, gear, options);
    if (answer.ok && options && get().agentSessionId === sessionId) explicitSync = true;
    return answer;
  }

  return {
    initial,

    actions: {
      setAgentMode: (agentMode) =>
        permission.change({ agentMode }, (sessionId, path) => desktop.setAgentSessionMode(sessionId, path, agentMode)),
      setAgentBehaviorMode: (agentBehaviorMode) =>
        behavior.change({ agentBehaviorMode }, (sessionId, path) =>
          desktop.setAgentSessionBehaviorMode(sessionId, path, agentBehaviorMode),
        ),
      setAgentParticipationGear(agentParticipationGear, options = {}) {
        const {
          balancedAskCategories: agentBalancedAskCategories = get().agentBalancedAskCategories,
          trustAdjudication: agentTrustAdjudication = get().agentTrustAdjudication,
        } = options;
        const sent = gearOptionsIfChanged(agentBalancedAskCategories, agentTrustAdjudication, explicitSync);
        participation.change(
          { agentParticipationGear, agentBalancedAskCategories, agentTrustAdjudication },
          (sessionId, path) => sendGear(sessionId, path, agentParticipationGear, sent),
        );
      },
    },

    adopt(session) {
      const modes: SessionModeFields = {
        agentMode: session.permissionMode,
        agentBehaviorMode: session.behaviorMode,
        agentParticipationGear: session.participationGear,
        agentBalancedAskCategories: session.balancedAskCategories ?? BALANCED_ASK_CATEGORIES_DEFAULT,
        agentTrustAdjudication: session.trustAdjudication ?? TRUST_ADJUDICATION_DEFAULT,
      };
      storeModes(modes);
      confirm(modes, session.id);
      explicitSync = gearOptionsIfChanged(modes.agentBalancedAskCategories, modes.agentTrustAdjudication) !== undefined;
      return modes;
    },

    adoptCreated(sessionId, projectPath, state) {
      const modes = { ...permissionOf(state), ...behaviorOf(state), ...participationOf(state) };
      storeModes(modes);
      confirm(modes, sessionId);
      const options = gearOptionsIfChanged(modes.agentBalancedAskCategories, modes.agentTrustAdjudication);
      if (options) {
        sendGear(sessionId, projectPath, modes.agentParticipationGear, options).catch((error) =>
          console.warn("[agent] the new session did not take the gear's options:", error),
        );
      }
      return modes;
    },

    keepForNext: () => confirm(get(), null),

    supersede() {
      for (const setting of [permission, behavior, participation]) setting.supersede();
    },
  };
}

const permissionOf = ({ agentMode }: SessionModeFields) => ({ agentMode });
const behaviorOf = ({ agentBehaviorMode }: SessionModeFields) => ({ agentBehaviorMode });
const participationOf = ({
  agentParticipationGear,
  agentBalancedAskCategories,
  agentTrustAdjudication,
}: SessionModeFields) => ({ agentParticipationGear, agentBalancedAskCategories, agentTrustAdjudication });
