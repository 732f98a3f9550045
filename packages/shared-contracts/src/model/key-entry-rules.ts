import type { z } from "zod";
import { isRecord } from "../text/record";

export const CLI_BANNED_DEFAULT_KEYS = [
  "temperature",
  "topP",
  "frequencyPenalty",
  "presencePenalty",
  "maxOutputTokens",
] as const;

/** Headers that describe the body on the wire; compared without regard to case. */
export const BLOCKED_CUSTOM_HEADER_NAMES = ["content-type", "content-length", "accept", "host"] as const;

/** Takes one finding: where in the entry it lies and what is wrong there. */
type Report = (path: PropertyKey[], message: string) => void;
type KeyEntry = Record<string, unknown>;

/**
 * The rules across the fields of one key entry: a key is either an HTTP endpoint or the command-line agent, and
 * each has fields that the other may not carry. The save form is what the settings page sends, where an empty key
 * text keeps the stored credential.
 */
export function apiKeyFormRefine(saveForm: boolean): (entry: KeyEntry, context: z.core.$RefinementCtx) => void {
  return (entry, context) => {
    const report: Report = (path, message) => context.addIssue({ code: "custom", path, message, input: entry });
    rejectBlockedCustomHeaders(entry, report);
    if (entry.protocol === "antigravity-cli") checkCliKey(entry, saveForm, report);
    else checkHttpKey(entry, saveForm, report);
  };
}

export function rejectBlockedCustomHeaders(entry: KeyEntry, report: Report): void {
  if (!isRecord(entry.customHeaders)) return;
  for (const name of Object.keys(entry.customHeaders)) {
    if ((BLOCKED_CUSTOM_HEADER_NAMES as readonly string[]).includes(name.toLowerCase())) {
      report(
        ["customHeaders", name],
        `custom header '${name}' is a wire-serialization header and cannot be overridden`,
      );
    }
  }
}

/** Refuses what shapes an HTTP request: the command-line agent sends none of ours. */
export function rejectCliParamFace(entry: KeyEntry, report: Report): void {
  const refused = {
    customHeaders: "no HTTP request face",
    timeoutSeconds: "print-timeout is the only duration gate",
    streamingDisabled: "no SSE face",
  };
  for (const [field, reason] of Object.entries(refused)) {
    if (entry[field] !== undefined) report([field], `${field} is not allowed on 'antigravity-cli' keys (${reason})`);
  }
  const models = Array.isArray(entry.models) ? entry.models : [];
  for (const [index, model] of models.entries()) {
    if (!isRecord(model)) continue;
    const defaults = isRecord(model.defaults) ? model.defaults : {};
    for (const field of CLI_BANNED_DEFAULT_KEYS) {
      if (defaults[field] === undefined) continue;
      report(
        ["models", index, "defaults", field],
        `'${field}' has no CLI parameter face — agy exposes no sampling/output-cap controls (defaults.contextWindow IS allowed: it feeds the agent-side compaction red line)`,
      );
    }
    if (model.extraBody !== undefined) {
      report(
        ["models", index, "extraBody"],
        "extraBody is not allowed on 'antigravity-cli' models (no HTTP request body)",
      );
    }
  }
}

function checkCliKey(entry: KeyEntry, saveForm: boolean, report: Report): void {
  if (!entry.cliExecutable) report(["cliExecutable"], "cliExecutable is required for 'antigravity-cli' keys");
  if (entry.baseUrl !== undefined) report(["baseUrl"], "baseUrl is not allowed on 'antigravity-cli' keys");
  if (!saveForm && entry.apiKey !== undefined) report(["apiKey"], "apiKey is not allowed on 'antigravity-cli' keys");
  rejectCliParamFace(entry, report);
}

function checkHttpKey(entry: KeyEntry, saveForm: boolean, report: Report): void {
  const protocol = String(entry.protocol);
  if (entry.cliExecutable !== undefined) {
    report(["cliExecutable"], `cliExecutable is not allowed on '${protocol}' keys`);
  }
  if (entry.baseUrl === undefined) report(["baseUrl"], `baseUrl is required for '${protocol}' keys`);
  if (saveForm ? entry.apiKey === undefined : !entry.apiKey) {
    report(["apiKey"], `apiKey is required for '${protocol}' keys${saveForm ? " ('' keeps the existing key)" : ""}`);
  }
}
