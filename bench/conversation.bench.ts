/*
 * Times what the agent panel derives from a conversation of 10,000 finished messages, and the
 * reading of a chapter draft out of a JSON answer. The growing reply is one streaming message
 * below the finished ones, whose objects stay the same from round to round while the array around
 * them is new.
 */
import { extractChainDraftView } from "../apps/desktop/renderer/agent-panel/list/chain-draft";
import { conversationFacts } from "../apps/desktop/renderer/agent-panel/list/conversation-facts";
import { deriveChildActivity, regroupMessages } from "../apps/desktop/renderer/agent-panel/list/group-messages";
import type { AgentMessage } from "../apps/desktop/renderer/agent-panel/records";
import { settledMessages } from "../apps/desktop/renderer/agent-panel/settled-messages";
import { measure } from "./measure";

const settled: AgentMessage[] = Array.from({ length: 10_000 }, (_, place) => ({
  id: `m${place}`,
  role: place % 2 ? "tool" : "assistant",
  content: place % 10 < 4 ? "[subagent:researcher-agent]灯还亮着。" : "灯还亮着。",
  createdAt: place,
  ...(place % 2 && { toolResults: [{ toolCallId: `c${place}`, toolName: "read_file", output: "雨" }] }),
}));
const withReply = (content: string): AgentMessage[] => [
  ...settled,
  { id: "reply", role: "assistant", content, createdAt: 0, streaming: true },
];

/**
 * regroupMessages takes its former result along with the new messages, so a first grouping is made
 * here and then carried on by the rounds.
 */
let seen = regroupMessages(withReply(""), { messages: [], groups: [] });
let length = 0;
await measure(
  "what the panel works out each time a reply grows below 10,000 messages",
  () => {
    // One character more a round, so no round sees a reply that an earlier one had.
    length += 1;
    const messages = withReply("雨".repeat(length));
    seen = regroupMessages(messages, seen);
    settledMessages(messages);
    deriveChildActivity(messages, true);
  },
  { limitMs: 8, rounds: 21, baseline: () => withReply("") },
);
// The copy is a new array of the same message objects, so the array itself is never one seen
// before.
await measure("what it works out once a message below them is finished", () => conversationFacts([...settled]), {
  limitMs: 8,
});

/**
 * 122 characters a paragraph, 160 times, make 19,520.
 */
const prose = `${"雾港没有钟。".repeat(20)}\n\n`.repeat(160);
const answer = JSON.stringify({ title: "守夜", text: prose });
await measure("20,000 characters of a chapter out of a half-written answer", () => extractChainDraftView(answer), {
  limitMs: 5,
  baseline: () => JSON.parse(answer),
});
