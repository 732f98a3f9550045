export type {
  GeneratedBy,
  MessageImage,
  MessageRetention,
  SessionMessage,
  StoredToolResult,
  SystemMessageKind,
} from "@tessary/shared-contracts";
