// Pages know these records, too, so they stand in the contracts that both sides share.
export type {
  GeneratedBy,
  MessageImage,
  MessageRetention,
  SessionMessage,
  StoredToolResult,
  SystemMessageKind,
} from "@tessary/shared-contracts";
