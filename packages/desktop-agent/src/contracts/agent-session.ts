// Pages know these records, too, so they stand in the contracts that both sides share.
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
