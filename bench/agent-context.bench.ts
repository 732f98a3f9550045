import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { SessionMessage } from "@tessary/shared-contracts";
import { createDefaultContextState } from "../packages/desktop-agent/src/context/context-state";
import { compactConversationHardCut } from "../packages/desktop-agent/src/context/hard-cut";
import { prepareContext } from "../packages/desktop-agent/src/context/prepare-context";
import { serializeForSummarization } from "../packages/desktop-agent/src/context/summary-compaction";
import { createSessionStore } from "../packages/desktop-agent/src/sessions/session-store";
import { measure } from "./measure";

// A year of conversation: every answer reads a chapter.
const TURNS = 2_500;
const history = Array.from({ length: TURNS }, (_, turn): SessionMessage[] => {
  const call = { id: `call-${turn}`, name: "chapter_read", arguments: `{"chapter":${turn}}` };
  const chapter = "夜色落在长街上。".repeat(150);
  const result = { toolCallId: call.id, toolName: call.name, output: chapter };
  return [
    { id: `ask-${turn}`, role: "user", content: "这一章的节奏是不是太快了？", createdAt: turn },
    { id: `read-${turn}`, role: "assistant", content: "", toolCalls: [call], createdAt: turn },
    { id: `text-${turn}`, role: "tool", content: chapter, toolResults: [result], createdAt: turn },
    { id: `answer-${turn}`, role: "assistant", content: "前半段可以再慢一拍。".repeat(20), createdAt: turn },
  ];
}).flat();

const touchAll = () => history.reduce((length, { content }) => length + content.length, 0);
const { signal: abort } = new AbortController();
const contextState = createDefaultContextState();
const generate = async () => ({ content: "" });

await measure(
  "context check before a model call, 10,000 messages",
  () =>
    prepareContext({
      systemPrompt: "",
      messages: history,
      contextState,
      generate,
      abort,
      contextWindowTokens: 10_000_000,
    }),
  { limitMs: 50, baseline: touchAll },
);
await measure("transcript for the summary of 10,000 messages", () => serializeForSummarization(history), {
  limitMs: 100,
  baseline: touchAll,
});
await measure(
  "hard cut of 10,000 messages",
  () => compactConversationHardCut({ messages: history, contextWindowTokens: 1_000_000 }),
  { limitMs: 100, baseline: touchAll },
);

const projectPath = mkdtempSync(join(tmpdir(), "agent-context-"));
const store = createSessionStore();
const { id } = store.createSession({ agentName: "writer", projectPath, messages: history });
const message = (): SessionMessage => ({ id: "new", role: "user", content: "再慢一点", createdAt: 0 });
await measure("adding a message to 10,000", () => store.addMessage(id, message()), { limitMs: 5, rounds: 50 });
await measure("opening a conversation of 10,000 messages", () => createSessionStore().loadSession(id, projectPath), {
  limitMs: 500,
});
store.releaseProjectSessions(projectPath);
rmSync(projectPath, { recursive: true });
