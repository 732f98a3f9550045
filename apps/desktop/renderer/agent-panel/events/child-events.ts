import type { AssistantEventData, ChildAgentEvent } from "@tessary/shared-contracts";
import type { AgentMessage } from "../records";
import { upsertBgTaskEntry } from "./background-tasks";
import { childTagPrefix } from "./child-tag";
import { type EventPlace, isInView } from "./event-place";
import { noteModelFallback } from "./notices";
import { getSessionProject, noteChildEvent, rememberChildSession } from "./session-memory";
import { bufferStreamDelta, ensureChildStartedPlaceholder, settleStreamPlaceholder } from "./stream-buffers";
import { handleToolEvent } from "./tool-results";

/** A child agent at work inside a turn speaks in its parent's conversation, under its tag. */
export function applyChildEvent(place: EventPlace, child: ChildAgentEvent): void {
  const { source, role, depth, sessionId: childSessionId, event } = child;
  const tag = childTagPrefix(child);
  const speaker = { source, role, depth, childSessionId };
  rememberChildSession(tag, childSessionId);
  if (isInView(place)) noteChildEvent(tag);
  else noteActivity(place, child);

  switch (event.type) {
    case "started":
      ensureChildStartedPlaceholder(place, speaker);
      break;
    case "delta":
      bufferStreamDelta(place, event.data, speaker);
      break;
    case "assistant":
      settleStreamPlaceholder(place, childAnswer(event.data, `${tag} ${event.data.content ?? ""}`.trimEnd()), speaker);
      break;
    case "tool": {
      const { id, results } = event.data;
      handleToolEvent(place, { id, results }, speaker);
      break;
    }
    case "model-fallback":
      noteModelFallback(place.store, place.sessionId, event.data, role);
      break;
  }
}

/** A background child has a conversation of its own, which the author may look at. */
export function handleBgChildLaneEvent(place: EventPlace, child: ChildAgentEvent): void {
  const { store, sessionId } = place;
  const { role, event } = child;
  noteActivity(place, child, "child");
  const projectPath = place.projectPath ?? getSessionProject(sessionId);
  if (projectPath) upsertBgTaskEntry(store, { childSessionId: sessionId, role, status: "running", projectPath });

  switch (event.type) {
    case "delta":
      bufferStreamDelta(place, event.data);
      break;
    case "assistant":
      settleStreamPlaceholder(place, childAnswer(event.data, event.data.content ?? ""));
      break;
    case "tool":
      handleToolEvent(place, { id: event.data.id, results: event.data.results });
      break;
    case "model-fallback":
      noteModelFallback(store, sessionId, event.data, role);
      break;
  }
}

function noteActivity({ store, sessionId, projectPath }: EventPlace, child: ChildAgentEvent, sessionRole?: "child") {
  store.getState().setAgentRunState(sessionId, {
    phase: "running",
    activity: `${child.source}:${child.role}`,
    ...(sessionRole && { sessionRole }),
    ...(projectPath && { projectPath }),
  });
}

const childAnswer = ({ id, toolCalls, reasoning }: AssistantEventData, content: string): AgentMessage => ({
  id,
  role: "assistant",
  content,
  toolCalls,
  createdAt: Date.now(),
  ...(reasoning && { reasoning }),
});
