import type {
  ChildAgentEvent,
  ChildInnerEvent,
  ModelFallback,
  SessionMessage,
  StreamedPiece,
} from "@tessary/shared-contracts";
import type { EmitChildEvent } from "../contracts/tool";
import { addMessage } from "../sessions/session-store";
import { messageEvent } from "../sessions/stream-events";

/** A child as its events name it, and whoever listens to them. */
export interface ReportingChild extends Omit<ChildAgentEvent, "event"> {
  emitChildEvent?: EmitChildEvent;
}

export function emitChildStarted(child: ReportingChild): void {
  report(child, { type: "started", data: {} });
}

/** Undefined when nobody listens: the child's answers then need no streaming. */
export function makeChildOnDelta(child: ReportingChild): ((piece: StreamedPiece) => void) | undefined {
  return child.emitChildEvent && ((data) => report(child, { type: "delta", data }));
}

/** The author sees when a child goes on with another model. */
export function makeChildOnFallback(child: ReportingChild): ((notice: ModelFallback) => void) | undefined {
  return child.emitChildEvent && ((data) => report(child, { type: "model-fallback", data }));
}

/** What the run loop itself says to the child is neither stored nor told. */
export function makeChildOnMessage(
  child: ReportingChild,
  persistMessages = false,
): ((message: SessionMessage) => void) | undefined {
  if (!child.emitChildEvent && !persistMessages) return undefined;
  return (message) => {
    const event = messageEvent(message);
    if (!event) return;
    if (persistMessages) addMessage(child.sessionId, message);
    report(child, event);
  };
}

function report({ emitChildEvent, ...child }: ReportingChild, event: ChildInnerEvent): void {
  emitChildEvent?.({ ...child, event });
}
