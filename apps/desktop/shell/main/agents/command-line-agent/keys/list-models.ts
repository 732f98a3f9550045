/*
 * Asks a command-line agent which models it offers by running it with the argument `models` and
 * turning its tab-separated output into a reply. A configured executable is the sole candidate;
 * otherwise the usual places for the platform are tried in order until one holds a program that
 * can be run. That run decides the reply: model rows on success, or a failure sorted into a
 * missing login or a failed discovery.
 */
import { posix, win32 } from "node:path";
import { type CliModelsReply, type ListedModel, resolveModelInfo } from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import { type FinishedRun, runOnce } from "../run-once";
import { isAuthError } from "../turn/failures";

const DISCOVERY_TIMEOUT_MS = 30_000;
const DETAIL_EXCERPT_LIMIT = 500;
/** Anything else in the first column is a heading or a remark. */
const AGY_MODEL_ID_RE = /^[\w.:+/-]+$/;
/** There is no program to run, so that the next place is worth a try. */
const MISSING_CODES: readonly unknown[] = ["ENOENT", "EACCES", "EISDIR"];

export interface DiscoveryNeeds {
  home: string;
  log: Pick<Logger, "warn">;
}

/** Asks the given program for its models, or the first that is found where the agent is usually installed. */
export async function discoverCliModels(
  cliExecutable: string | undefined,
  { home, log }: DiscoveryNeeds,
): Promise<CliModelsReply> {
  // A setting of nothing but spaces counts as none, so the usual places are searched.
  const given = cliExecutable?.trim();
  const candidates = given ? [given] : defaultAgyExecutableCandidates(process.platform, process.env, home);
  const missing: string[] = [];
  for (const executable of candidates) {
    const run = await runOnce(executable, ["models"], DISCOVERY_TIMEOUT_MS);
    if (!run.failure) return readAnswer(executable, run.stdout, log);
    // Only a missing program leads on to the next candidate. One that ran and failed ends the
    // search, so that its own error is reported and not covered by a later "not found".
    if (!MISSING_CODES.includes(run.failure.code)) return explainFailure(executable, run, run.failure, log);
    missing.push(`${executable} (${run.failure.code})`);
  }
  return { ok: false, error: "executable-not-found", detail: `tried: ${missing.join(", ")}` };
}

function readAnswer(executable: string, output: string, log: DiscoveryNeeds["log"]): CliModelsReply {
  const models = parseAgyModelsTsv(output);
  // A run that ends well but yields no usable row becomes `discovery-failed`, so a caller that
  // gets `ok: true` has at least one model.
  if (models.length > 0) return { ok: true, resolvedExecutable: executable, models };
  log.warn({ executable }, "model:list-cli-models: empty TSV output");
  const detail = `'${executable} models' returned no parseable model rows`;
  return { ok: false, error: "discovery-failed", detail };
}

function explainFailure(
  executable: string,
  { stdout, stderr }: FinishedRun,
  { message, code, wasKilled }: NonNullable<FinishedRun["failure"]>,
  log: DiscoveryNeeds["log"],
): CliModelsReply {
  // Standard output is searched too, so that a complaint about the login is recognised on
  // whichever stream it was written.
  if (isAuthError([message, stderr, stdout].join("\n"))) {
    log.warn({ executable }, "model:list-cli-models: not logged in");
    return { ok: false, error: "not-logged-in" };
  }
  log.warn({ executable, code, killed: wasKilled }, "model:list-cli-models: discovery failed");
  const detail = `${message}\n${stderr}`.trim().slice(0, DETAIL_EXCERPT_LIMIT);
  return { ok: false, error: "discovery-failed", detail };
}

/** A bare name is looked up on the search path. */
export function defaultAgyExecutableCandidates(
  platform: NodeJS.Platform,
  env: NodeJS.ProcessEnv,
  home: string,
): string[] {
  const inHome = posix.join(home, ".local", "bin", "agy");
  switch (platform) {
    case "darwin":
      return ["/opt/homebrew/bin/agy", "/usr/local/bin/agy", inHome, "agy"];
    case "linux":
      return [inHome, "/usr/local/bin/agy", "agy"];
    case "win32": {
      // With `||`, an empty LOCALAPPDATA falls back to the folder below home just as an unset one
      // does.
      const programs = env.LOCALAPPDATA || win32.join(home, "AppData", "Local");
      return [win32.join(programs, "agy", "bin", "agy.exe"), "agy.exe"];
    }
    default:
      return ["agy"];
  }
}

/** One model a line: its id and, behind a tab, its display name. */
export function parseAgyModelsTsv(output: string): ListedModel[] {
  const models = new Map<string, ListedModel>();
  for (const line of output.split("\n")) {
    // `m-1\tFast\tone\r` gives the id `m-1` and the name `Fast\tone`: trimming takes the carriage
    // return, and the join below puts back tabs inside the name.
    const [id = "", ...names] = line.trim().split("\t");
    const modelId = id.trim();
    // An empty first column or one with a space in it fails the pattern. Of a repeated id the
    // first row stays, and the map keeps the order of the output.
    if (!AGY_MODEL_ID_RE.test(modelId) || models.has(modelId)) continue;
    const { capability, alias } = resolveModelInfo(modelId);
    models.set(modelId, { id: modelId, capability, alias: names.join("\t").trim() || alias });
  }
  return [...models.values()];
}
