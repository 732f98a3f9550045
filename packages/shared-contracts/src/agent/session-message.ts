import type { BatchKind } from "../chapter-run/batch-run";
import type { FallbackTraceEntry, ReasoningBlock, ToolCallResult } from "../model/generation-request";
import type { ModelRef } from "../model/model-reference";

/**
 * Kinds that the system itself writes. A message of any other kind, from a file of another version, is carried
 * unchanged.
 */
export type SystemMessageKind =
  /** An answer that was cut off by a stop or a broken stream. */
  | "aborted_partial"
  /** The project's state, told to the leader; no page shows it. */
  | "session_state_note"
  | "bg_completed_event"
  | "chain_completed_event";

/** One stored line of a conversation. */
export interface SessionMessage {
  /** An answer keeps the id that its streamed pieces announced. */
  id: string;
  role: "user" | "assistant" | "tool";
  /** A tool's output begins with "Error: " when the call failed. */
  content: string;
  createdAt: number;
  kind?: SystemMessageKind | (string & {});
  toolCalls?: ToolCallResult[];
  toolResults?: StoredToolResult[];
  images?: MessageImage[];
  reasoning?: string;
  /** The provider's signature of the reasoning; it goes back unchanged. */
  reasoningSignature?: string;
  /** The signed reasoning in full, where it is more than one block at the start of the answer. */
  reasoningBlocks?: ReasoningBlock[];
  generatedBy?: GeneratedBy;
  retention?: MessageRetention;
  /** Stamps of a batch writing run. */
  batchId?: string;
  batchKind?: BatchKind;
}

export interface StoredToolResult {
  toolCallId: string;
  toolName: string;
  output: string;
  /** As the tool returned it: an active skill, a field patch for the author's review, and the like. */
  metadata?: Record<string, unknown>;
}

/** Points at an image file; the model gateway reads it when the message is sent. */
export interface MessageImage {
  /** Relative to the project folder. */
  path: string;
  /** SHA-256 of the image's bytes, in lower-case hexadecimal. */
  b64hash: string;
  name?: string;
  projectPath?: string;
}

/** The model that answered, and those that were tried before it. */
export interface GeneratedBy extends ModelRef {
  fallbackFrom?: FallbackTraceEntry[];
}

/** How dear a message is when room has to be made. */
export type MessageRetention = "critical" | "normal" | "compressible";
