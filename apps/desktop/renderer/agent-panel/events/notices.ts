import type { StreamEventData } from "@tessary/shared-contracts";
import type { AppStore } from "../../store/app-store";
import { changeEntry } from "./session-entry";

const MAX_NOTICES = 5;

const stamp = () => ({ id: crypto.randomUUID(), at: Date.now() });

/** `worker`: the id of the node or child agent that changed its model; the leader has none. */
export function noteModelFallback(
  store: AppStore,
  sessionId: string,
  { from, to, reason, attempt }: StreamEventData["model-fallback"],
  worker?: string,
): void {
  const notice = { ...stamp(), from, to, reason, attempt, ...(worker && { worker }) };
  changeEntry(store, "modelFallbackNotices", sessionId, (notices = []) => [...notices, notice].slice(-MAX_NOTICES));
}

export function noteBridgeNotice(
  store: AppStore,
  sessionId: string,
  { notice: kind, toolName }: StreamEventData["bridge-notice"],
): void {
  const notice = { ...stamp(), notice: kind, ...(toolName && { toolName }) };
  changeEntry(store, "bridgeNoticesBySession", sessionId, (notices = []) => [...notices, notice].slice(-MAX_NOTICES));
}
