/*
 * Times two ways in which messages reach the agent panel: streamed deltas written below a long
 * conversation, and a stored conversation taken over in place of the shown one. The first goes
 * through one store and its stream buffers, so the session id in the store and in the events must
 * agree. The second works on two plain arrays and needs no store.
 */
import type { AgentStreamEvent, BrimelDesktop } from "@tessary/shared-contracts";
import { adoptStoredMessages } from "../apps/desktop/renderer/agent-panel/events/adopt-stored-messages";
import { handleAgentStreamEvent } from "../apps/desktop/renderer/agent-panel/events/apply-event";
import { flushStreamBuffers, forgetSessionStreams } from "../apps/desktop/renderer/agent-panel/events/stream-buffers";
import type { AgentMessage } from "../apps/desktop/renderer/agent-panel/records";
import { createAppStore } from "../apps/desktop/renderer/store/app-store";
import { installLocalStorage } from "../tests/support/local-storage";
import { measure } from "./measure";

installLocalStorage();
const store = createAppStore({} as BrimelDesktop);

const conversation = (): AgentMessage[] =>
  Array.from({ length: 10_000 }, (_, place) => ({
    id: `m${place}`,
    role: place % 2 ? "tool" : "assistant",
    content: "灯还亮着。".repeat(100),
    createdAt: place,
    ...(place % 2 && {
      toolResults: [{ toolCallId: `c${place}`, toolName: "read_file", output: "雨", metadata: { totalLines: 1 } }],
    }),
  }));

store.setState({ agentSessionId: "leader", agentMessages: conversation() });
const tell = (event: object) => handleAgentStreamEvent(store, { sessionId: "leader", ...event } as AgentStreamEvent);

await measure(
  "write 50 streamed pieces into a conversation of 10,000 messages",
  () => {
    // The pieces share one message id that none of m0 to m9999 has, so they grow a single new
    // message.
    for (let piece = 0; piece < 50; piece++) {
      tell({ type: "delta", data: { messageId: "next", channel: "text", delta: "雨停了。" } });
    }
    // Without the flush, pieces could still lie in the buffers when the clock stops.
    flushStreamBuffers(store);
  },
  { limitMs: 8, rounds: 21, baseline: () => [...store.getState().agentMessages] },
);

const shown = conversation();
/**
 * Built by a second call, so equal in content but sharing no object with the shown ones; otherwise
 * the identity check below would prove nothing.
 */
const stored = conversation();
await measure(
  "take over the stored conversation of 10,000 messages, each unchanged one as the object that is shown",
  () => {
    const adopted = adoptStoredMessages(shown, stored);
    if (adopted.some((message, place) => message !== shown[place]))
      throw new Error("An unchanged message was replaced");
  },
  { limitMs: 50, baseline: () => JSON.stringify(stored) },
);

forgetSessionStreams("leader");
