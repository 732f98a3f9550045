import type { ListedModel } from "./model-lists";

/** What the settings ask to learn the models of an installed command-line agent. Without a path the usual places are tried. */
export interface CliModelsRequest {
  cliExecutable?: string;
}

export type CliModelsReply =
  | {
      ok: true;
      /** The program that answered. */
      resolvedExecutable: string;
      models: ListedModel[];
    }
  | { ok: false; error: "not-logged-in" | "executable-not-found" | "discovery-failed"; detail?: string };

/** Whether the agent's own login still worked when it was last tried. */
export interface CliProbeSnapshot {
  keyId: string;
  status: "ok" | "auth-dead" | "error";
  /** ISO 8601. */
  probedAt: string;
  /** Why it is an "error". */
  detail?: string;
}
