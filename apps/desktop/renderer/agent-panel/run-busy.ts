import { translate } from "../locales/translate";
import { useToastStore } from "../store/toasts";

/** Why the main process refused a run: the project is taken by another conversation or by a chapter run. */
export type RunBusyInfo =
  | { kind: "project_run_active"; heldBySessionId: string; projectPath: string }
  | { kind: "chain_run_active"; heldBySessionId: string };

/** The session id under which a chapter run holds its project; ":" and more may follow. */
export const CHAIN_LEASE_ID_PREFIX = "chain-run:tessary";

const TOAST_MS = 6000;

export function isChainLeaseId(sessionId: string | null | undefined): boolean {
  return sessionId === CHAIN_LEASE_ID_PREFIX || !!sessionId?.startsWith(`${CHAIN_LEASE_ID_PREFIX}:`);
}

/** Reads the first of the errors that tells of a run in progress. */
export function parseChainBusyError(errors: readonly unknown[] | undefined): RunBusyInfo | undefined {
  for (const error of errors ?? []) {
    if (typeof error !== "string") continue;
    const project = /^project_run_active\|heldBy=([^|]*)\|project=(.*)$/s.exec(error);
    if (project) {
      const [, heldBySessionId = "", projectPath = ""] = project;
      return { kind: "project_run_active", heldBySessionId, projectPath };
    }
    const chain = /^chain_run_active\|heldBy=(.*)$/s.exec(error);
    if (chain) return { kind: "chain_run_active", heldBySessionId: chain[1] ?? "" };
  }
  return undefined;
}

export interface RunBusyToast {
  heldBySessionId?: string | null;
  locale: string;
  /** Shows the conversation that is at work. */
  onJump?: (sessionId: string) => void;
}

export function showRunBusyToast({ heldBySessionId, locale, onJump }: RunBusyToast): void {
  if (isChainLeaseId(heldBySessionId)) {
    showChainRunBusyToast(locale);
    return;
  }
  const jump =
    heldBySessionId && onJump
      ? { label: translate(locale, "agent.projectRunJump"), onClick: () => onJump(heldBySessionId) }
      : undefined;
  useToastStore.getState().showToast(translate(locale, "agent.projectRunBusy"), "warning", TOAST_MS, jump);
}

export function showChainRunBusyToast(locale: string): void {
  useToastStore.getState().showToast(translate(locale, "agent.chainRunBusy"), "warning", TOAST_MS);
}
