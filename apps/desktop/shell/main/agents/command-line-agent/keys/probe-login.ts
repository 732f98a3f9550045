/*
 * Finds out whether the logins behind `antigravity-cli` keys still work, by sending the agent a
 * tiny prompt and judging the finished run. The probe of one key and the sweep at startup meet in
 * `probeResolvedCliKey`, which shares a run already under way and files the result through
 * `applySnapshot`. The state filed before decides whether a dead login is worth a notice. A single
 * probe passes its notice straight on, while the sweep gathers them into one.
 */
import { tmpdir } from "node:os";
import {
  type ApiKeyEntry,
  type CliProbeSnapshot,
  errorMessage,
  type ModelConfig,
  type ToolEvent,
  trimmed,
} from "@tessary/shared-contracts";
import type { Logger } from "../../../ground/logging/process-logger";
import { type FinishedRun, runOnce } from "../run-once";
import { isAuthError } from "../turn/failures";

/** One tiny real request: nothing less proves that the login works. */
const PROBE_ARGS = ["-p", "hi"];
/**
 * Milliseconds. The message about a timeout derives its "30s" from this.
 */
const PROBE_TIMEOUT_MS = 30_000;
const DETAIL_EXCERPT_LIMIT = 500;

export interface KeyProbesNeeds {
  readModelConfig(): Pick<ModelConfig, "keys">;
  toolEvents: { notifyUI(event: ToolEvent): void };
  log: Pick<Logger, "info" | "warn">;
  now?: () => Date;
}

type DeadLogins = Extract<ToolEvent, { type: "cli:auth-dead" }>;
/**
 * Where a notice goes: to the interface at once, or into the list that the sweep gathers.
 */
type Notify = (notice: DeadLogins) => void;
type Outcome = Pick<CliProbeSnapshot, "status" | "detail">;

export type KeyProbes = ReturnType<typeof createKeyProbes>;

/** Whether the logins of the command-line agents still work. What is known of them ends with this run. */
export function createKeyProbes({ readModelConfig, toolEvents, log, now = () => new Date() }: KeyProbesNeeds) {
  // Snapshots of keys that have left the configuration stay in here and are filtered out on
  // reading.
  const latest = new Map<string, CliProbeSnapshot>();
  const inFlight = new Map<string, Promise<CliProbeSnapshot>>();

  const snapshotOf = (keyId: string, { status, detail }: Outcome): CliProbeSnapshot => ({
    keyId,
    status,
    probedAt: now().toISOString(),
    ...(detail !== undefined && { detail }),
  });

  /** The author hears of a dead login once, until it is seen in another state. */
  function applySnapshot(snapshot: CliProbeSnapshot, keyName: string | undefined, notify: Notify): CliProbeSnapshot {
    const { keyId, status } = snapshot;
    // Must be read before the new snapshot replaces it. Dead, dead gives one notice; dead, error,
    // dead gives two, because a failed probe also counts as another state.
    const former = latest.get(keyId)?.status;
    latest.set(keyId, snapshot);
    if (status === "auth-dead" && former !== "auth-dead") {
      notify({ type: "cli:auth-dead", keys: [{ keyId, keyName: keyName || keyId }] });
    }
    return snapshot;
  }

  // A refusal without a run is filed like any other result, so it too replaces the former state of
  // the key.
  const fail = (keyId: string, detail: string, keyName: string | undefined, notify: Notify) =>
    applySnapshot(snapshotOf(keyId, { status: "error", detail }), keyName, notify);

  function probeResolvedCliKey(keyId: string, executable: string, keyName: string, notify: Notify) {
    const running = inFlight.get(keyId);
    // Whoever joins a running probe gets its snapshot, but a notice goes to the `notify` of the
    // one who started it.
    if (running) return running;
    const probe = async () => {
      const run = await runOnce(executable, PROBE_ARGS, PROBE_TIMEOUT_MS, tmpdir());
      const snapshot = snapshotOf(keyId, classifyCliProbeOutcome(run));
      log.info({ keyId, executable, status: snapshot.status }, "cli probe: credential probe finished");
      return applySnapshot(snapshot, keyName, notify);
    };
    // The entry is set before `finally` can delete it, since that callback runs in a later
    // microtask at the earliest. It is deleted after a failure as well, so that the next call
    // starts a new run.
    const started = probe().finally(() => inFlight.delete(keyId));
    inFlight.set(keyId, started);
    return started;
  }

  // Turns a throw into an error snapshot, so that one bad key does not keep the sweep from
  // reaching the others.
  async function probeInSweep({ id, name, cliExecutable }: ApiKeyEntry, notify: Notify): Promise<CliProbeSnapshot> {
    if (!cliExecutable) return fail(id, `key '${id}' has no cliExecutable on disk`, name, notify);
    try {
      return await probeResolvedCliKey(id, cliExecutable, name, notify);
    } catch (error) {
      const err = errorMessage(error);
      log.warn({ keyId: id, err }, "cli probe: per-key probe threw unexpectedly");
      return fail(id, `probe threw unexpectedly: ${err}`, name, notify);
    }
  }

  return {
    /** Only of keys that the configuration still has. */
    latestProbeStatus(): Record<string, CliProbeSnapshot> {
      const ids = new Set(readModelConfig().keys.map(({ id }) => id));
      return Object.fromEntries([...latest].filter(([id]) => ids.has(id)));
    },

    async runCliProbeForKey(keyId: unknown): Promise<CliProbeSnapshot> {
      const id = trimmed(keyId);
      // Answered without being filed, as there is no id to file it under.
      if (!id) return snapshotOf("", { status: "error", detail: "keyId must be a non-empty string" });
      const { notifyUI } = toolEvents;
      let key: ApiKeyEntry | undefined;
      try {
        key = readModelConfig().keys.find((candidate) => candidate.id === id);
      } catch (error) {
        // Filed although nobody could tell whether the key exists; `latestProbeStatus` leaves it
        // out if the configuration has no such key.
        return fail(id, `reading model config failed: ${errorMessage(error)}`, undefined, notifyUI);
      }
      // Also true when no key was found, because `undefined` is not the wanted protocol.
      if (key?.protocol !== "antigravity-cli" || !key.cliExecutable) {
        const detail = `no configured antigravity-cli key with a cliExecutable for id '${id}'`;
        return fail(id, detail, key?.name, notifyUI);
      }
      return probeResolvedCliKey(id, key.cliExecutable, key.name, notifyUI);
    },

    /** One key after another, and one notice for all whose login is dead. */
    async probeConfiguredCliKeysOnStartup(): Promise<CliProbeSnapshot[]> {
      const keys = readModelConfig().keys.filter(({ id, protocol }) => protocol === "antigravity-cli" && id);
      if (keys.length === 0) return [];
      const dead: DeadLogins["keys"] = [];
      const snapshots: CliProbeSnapshot[] = [];
      // Awaiting inside the loop keeps the probes from overlapping. A key whose login was already
      // known to be dead adds nothing to `dead`, but its snapshot is still returned.
      for (const key of keys) snapshots.push(await probeInSweep(key, (notice) => void dead.push(...notice.keys)));
      if (dead.length > 0) toolEvents.notifyUI({ type: "cli:auth-dead", keys: dead });
      const results = snapshots.map(({ keyId, status }) => `${keyId}:${status}`);
      log.info({ results }, "cli probe: startup sweep done");
      return snapshots;
    },
  };
}

/** What a model says on standard output proves nothing about the login, not even when it speaks of one. */
export function classifyCliProbeOutcome({ stdout, stderr, failure }: FinishedRun): Outcome {
  // Comes before the look at `failure`, so a run that ended well and printed an answer still
  // counts as dead when its standard error speaks of the login.
  if (isAuthError(`${failure?.message ?? ""}\n${stderr}`)) return { status: "auth-dead" };
  if (!failure) {
    if (stdout.trim()) return { status: "ok" };
    return { status: "error", detail: "agy exited 0 with empty output — nothing proves the credentials work" };
  }
  const reason = failure.hasTimedOut
    ? `probe timed out after ${PROBE_TIMEOUT_MS / 1000}s`
    : failure.message || `probe exited with code ${failure.code}`;
  // Standard error explains a failure best; standard output is used only when that is blank. The
  // cut below keeps the beginning, so the reason survives and a long tail loses its end.
  const tail = stderr.trim() || stdout.trim();
  return { status: "error", detail: `${reason}\n${tail}`.trim().slice(0, DETAIL_EXCERPT_LIMIT) };
}
