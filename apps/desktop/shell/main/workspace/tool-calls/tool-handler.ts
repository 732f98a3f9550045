import type { ToolResult } from "@tessary/desktop-agent";

export interface ToolCall {
  /** As the model sent them: each handler checks what it uses. */
  params: unknown;
  projectDir: string;
  /** Empty when a chapter run calls. */
  sessionId: string;
  abort: AbortSignal;
}

/** What the model should read and act on is a reply; a handler throws when it could not do its work. */
export type ToolHandler = (call: ToolCall) => ToolReply | Promise<ToolReply>;

export type ToolReply = Omit<ToolResult, "terminal">;
