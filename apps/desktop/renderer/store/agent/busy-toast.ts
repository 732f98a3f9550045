/*
 * Picks the toast for a run that blocks a new message. A session that holds the project gets a
 * toast with a jump to it.
 */
import { type RunBusyInfo, showChainRunBusyToast, showRunBusyToast } from "../../agent-panel/run-busy";
import type { GetState } from "../create-slice";

/** Tells who is at work in the project, with the way there. */
export function showProjectBusyToast(get: GetState, heldBySessionId: string): void {
  const onJump = (sessionId: string) => void get().switchAgentSession(sessionId);
  showRunBusyToast({ heldBySessionId, locale: get().resolvedLocale, onJump });
}

/**
 * A chapter chain is no conversation, so its toast gets no jump.
 */
export function showBusyToast(get: GetState, busy: RunBusyInfo): void {
  if (busy.kind === "chain_run_active") showChainRunBusyToast(get().resolvedLocale);
  else showProjectBusyToast(get, busy.heldBySessionId);
}
