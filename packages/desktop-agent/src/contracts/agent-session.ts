export {
  type AgentSession,
  BEHAVIOR_MODE_DEFAULT,
  type BehaviorMode,
  behaviorModeSchema,
  type ParticipationOptions,
  participationOptionsSchema,
  type SessionListEntry,
  type SessionRole,
  type SessionStatus,
  sessionStatusSchema,
  type TruncationResult,
} from "@tessary/shared-contracts";
