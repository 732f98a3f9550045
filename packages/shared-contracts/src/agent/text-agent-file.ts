import type { Refused } from "../record-rules/refused";

/** The file that tells the command-line agent how to answer in plain text. */
export interface AgyTextAgentStatusView {
  enabled: boolean;
  cliKeyPresent: boolean;
  /** "foreign": somebody else's file lies in its place. */
  fileState: "current" | "stale" | "missing" | "foreign";
  /** Other files that give their agent the same name. */
  shadowedBy: string[];
  agentFilePath: string;
  consentFilePath: string;
}

export type AgyTextAgentEnableReply =
  | { ok: true; view: AgyTextAgentStatusView }
  | Refused<"foreign-conflict" | "operation-failed">;

export type AgyTextAgentDisableReply = { ok: true; view: AgyTextAgentStatusView } | Refused<"operation-failed">;
