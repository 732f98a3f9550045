/*
 * Lends running agent processes to turns, one turn at a time for each, within a cap on how many
 * are kept. `acquire` is a loop: a pass lends the entry, makes room, starts a process or waits,
 * and after a wait everything is looked at anew, since others may have been quicker. `runOn` then
 * runs the turn and either puts the entry back or stops its process. Waiters are woken through
 * `changes` when a turn ends, a start finishes or an entry is lost. An entry may leave the table
 * long before its process ends, so it is compared with what the table holds before it is put back
 * or removed.
 */
import { randomUUID } from "node:crypto";
import { errorMessage, isAbortError } from "@tessary/shared-contracts";
import { throwIfAborted } from "../turn/failures";
import type { Timer, TurnSession } from "../turn/turn-session";
import type { AgyPoolDeps } from "./agent-process";
import { createChanges, unlessAborted } from "./changes";
import { createPrivateHomes } from "./private-homes";
import { createProcessStarter, type ProcessRecord, type SpawnSpec, stopGracefully } from "./process-record";

export const DEFAULT_AGY_PROCESS_CAP = 3;
export const DEFAULT_AGY_IDLE_TTL_MS = 600_000;
/**
 * A process is noticed only at a sweep, so it may stay idle for about one interval longer than the
 * limit.
 */
export const IDLE_SWEEP_INTERVAL_MS = 60_000;
export const AGY_POOL_DISPOSED_MESSAGE = "antigravity-cli session pool disposed (app shutting down) — request rejected";

export interface AgyPoolOptions {
  /** The most conversations that may have a process. One that is being stopped counts no more. */
  cap?: number;
  idleTtlMs?: number;
  sweepIntervalMs?: number;
}

export interface AgySessionKey {
  sessionKey: string;
  keyId: string;
  modelId: string;
}

/**
 * The same conversation under another key or model gets another process.
 */
export const agySessionKeyId = ({ sessionKey, keyId, modelId }: AgySessionKey): string =>
  `${sessionKey}::${keyId}::${modelId}`;

/** Runs one turn on a process that nobody else uses meanwhile. */
export type TurnFunction<Result> = (session: TurnSession) => Promise<Result>;

/**
 * A restart changes `process` while the entry stays the same object, so code that remembers a
 * process must compare it with this one before acting for the entry.
 */
interface Entry {
  id: string;
  process: ProcessRecord;
  /**
   * What the turns have committed as known to the process. Emptied by a restart, as the new
   * process has been told nothing.
   */
  seenHashes: readonly string[];
  lastUsedAt: number;
  busy: boolean;
}

/** Keeps processes of the agent for the conversations that they know, so that only what is new has to be told. */
export class AgySessionPool {
  private readonly entries = new Map<string, Entry>();
  /**
   * Starts under way, by entry id. They count towards the cap like entries, so several starts at
   * once cannot exceed it.
   */
  private readonly pendingSpawns = new Map<string, Promise<Entry>>();
  private readonly changes = createChanges();
  private readonly startProcess: (spec: SpawnSpec) => Promise<ProcessRecord>;
  private readonly cap: number;
  private readonly idleTtlMs: number;
  private readonly sweepIntervalMs: number;
  private sweepTimer?: Timer;
  private isDisposed = false;

  constructor(
    private readonly deps: AgyPoolDeps,
    options: AgyPoolOptions = {},
  ) {
    this.cap = options.cap ?? DEFAULT_AGY_PROCESS_CAP;
    this.idleTtlMs = options.idleTtlMs ?? DEFAULT_AGY_IDLE_TTL_MS;
    this.sweepIntervalMs = options.sweepIntervalMs ?? IDLE_SWEEP_INTERVAL_MS;
    // One set of homes for the whole pool, so that processes of different keys see each other's
    // holds on a folder.
    this.startProcess = createProcessStarter(deps, createPrivateHomes(deps.removeDir));
  }

  /** Turns of one key run one after another, on the same process as long as it lives. */
  async runTurn<Result>(
    key: AgySessionKey,
    spec: SpawnSpec,
    signal: AbortSignal | undefined,
    turn: TurnFunction<Result>,
  ): Promise<Result> {
    const entry = await this.acquire(agySessionKeyId(key), spec, signal);
    return this.runOn(entry, spec, signal, turn, true);
  }

  /** On a process of its own, which is stopped afterwards. */
  async runOneshot<Result>(
    spec: SpawnSpec,
    signal: AbortSignal | undefined,
    turn: TurnFunction<Result>,
  ): Promise<Result> {
    // A random id meets no other entry, so nobody shares the process, yet it takes a place under
    // the cap like the rest.
    const id = `oneshot:${randomUUID()}`;
    try {
      const entry = await this.acquire(id, spec, signal);
      return await this.runOn(entry, spec, signal, turn, false);
    } finally {
      // A stop may come while the process starts; nobody else would ever use it.
      const left = this.pendingSpawns.get(id) ?? this.entries.get(id);
      // Not awaited, so the caller does not wait for the process to end, and `nothing` swallows
      // the error of a failed start. After a normal turn `runOn` has already removed the entry,
      // and nothing is left to do.
      Promise.resolve(left).then((entry) => entry && this.retire(entry), nothing);
    }
  }

  /** Asks all processes to finish. Turns that still run see their process go. */
  dispose(): void {
    this.isDisposed = true;
    this.sweepTimer?.clear();
    this.sweepTimer = undefined;
    for (const entry of [...this.entries.values()]) this.retire(entry);
    // Wakes the waiters, who look again, find the pool disposed and reject.
    this.changes.announce();
  }

  private async acquire(id: string, spec: SpawnSpec, signal: AbortSignal | undefined): Promise<Entry> {
    for (;;) {
      throwIfAborted(signal);
      if (this.isDisposed) throw new Error(AGY_POOL_DISPOSED_MESSAGE);
      const entry = this.entries.get(id);
      const pending = this.pendingSpawns.get(id);
      if (entry?.busy) {
        await this.changes.next(signal);
      } else if (entry && entry.process.homeToken !== spec.homeToken) {
        // It was begun for an earlier opening of the bridge session, whose tools and pipe are gone.
        await unlessAborted(this.retire(entry), signal);
      } else if (entry) {
        // Nothing is awaited between the look at `busy` and setting it, so two waiters woken
        // together cannot both get the entry.
        return this.lend(entry);
      } else if (pending) {
        // Only waits and does not take the entry, because another waiter may be lent it first. If
        // the start fails, this turn fails with the same error.
        await unlessAborted(pending, signal);
      } else if (this.entries.size + this.pendingSpawns.size >= this.cap) {
        // With a cap of 3, two entries and one start are full. Retiring takes the idle entry out
        // of the table at once, so the next pass counts 2 and can start while the old process is
        // still finishing.
        const idle = this.longestIdle();
        if (idle) void this.retire(idle);
        else await this.changes.next(signal);
      } else {
        // An abort ends only the waiting; the process still enters the table and can serve a later
        // turn. Without one, the next pass of the loop lends the entry in the usual way.
        const fresh = await unlessAborted(this.spawnEntry(id, spec), signal);
        // A process that has gone already tells this turn why. Starting over would go on forever.
        if (fresh.process.exited) return fresh;
      }
    }
  }

  private lend(entry: Entry): Entry {
    entry.busy = true;
    entry.lastUsedAt = this.deps.now();
    this.armSweep();
    return entry;
  }

  private longestIdle(): Entry | undefined {
    let longest: Entry | undefined;
    for (const entry of this.entries.values()) {
      // With equal times the entry that came into the table first is chosen, as only a strictly
      // older one replaces it.
      if (!entry.busy && (!longest || entry.lastUsedAt < longest.lastUsedAt)) longest = entry;
    }
    return longest;
  }

  /** Whoever wants the same key meanwhile waits for this one process. */
  private spawnEntry(id: string, spec: SpawnSpec): Promise<Entry> {
    const spawning = (async () => {
      try {
        const process = await this.startForPool(spec);
        const entry: Entry = { id, process, seenHashes: [], lastUsedAt: this.deps.now(), busy: false };
        // A process that has already gone would never call its exit observers again, so its entry
        // would stay in the table for good.
        if (!process.exited) {
          this.entries.set(id, entry);
          this.removeOnExit(entry);
          this.armSweep();
        }
        return entry;
      } finally {
        // Happens in the same step as `entries.set`, so no other turn ever sees the id in both
        // maps or, after a good start, in neither.
        this.pendingSpawns.delete(id);
        this.changes.announce();
      }
    })();
    // Comes before the `finally` above can run, since `startForPool` does not settle in the same
    // step. Otherwise a finished start would block its id.
    this.pendingSpawns.set(id, spawning);
    return spawning;
  }

  private async startForPool(spec: SpawnSpec): Promise<ProcessRecord> {
    const process = await this.startProcess(spec);
    // `dispose` stops only what is in the table. A process that was still starting then is stopped
    // here.
    if (!this.isDisposed) return process;
    void stopGracefully(process, this.deps.setTimer);
    throw new Error(AGY_POOL_DISPOSED_MESSAGE);
  }

  private removeOnExit(entry: Entry): void {
    const { process } = entry;
    process.exitObservers.push(() => {
      // After a restart the exit of the former process must not remove the entry that lives on
      // with the new one. An entry that was retired earlier is no longer in the table, so nothing
      // happens for it either.
      if (entry.process !== process || !this.remove(entry)) return;
      this.changes.announce();
    });
  }

  private async runOn<Result>(
    entry: Entry,
    spec: SpawnSpec,
    signal: AbortSignal | undefined,
    turn: TurnFunction<Result>,
    isKept: boolean,
  ): Promise<Result> {
    try {
      // The `await` is needed: without it a failing turn would skip the `catch`, and `finally`
      // would give the process away while the turn still runs.
      return await turn(this.sessionOf(entry, spec));
    } catch (error) {
      // An aborted turn may leave the process in the middle of an answer, so it is not lent again.
      // After other errors a process that still runs is kept for the next turn.
      if (isAbortError(error) || signal?.aborted) this.invalidate(entry, "abort");
      else if (entry.process.exited) this.invalidate(entry, "process-exited");
      throw error;
    } finally {
      // The turn may have invalidated the entry, or the pool may have been disposed, so only an
      // entry that is still in the table goes back.
      if (isKept && this.entries.get(entry.id) === entry) {
        entry.busy = false;
        entry.lastUsedAt = this.deps.now();
      } else {
        // Also a process that a restart put under an entry which had left the table meanwhile.
        void this.retire(entry);
      }
      this.changes.announce();
    }
  }

  /**
   * What a turn sees of its entry. `entry.process` is read at each call, so after a restart the
   * same session speaks to the new process.
   */
  private sessionOf(entry: Entry, spec: SpawnSpec): TurnSession {
    const { deps } = this;
    return {
      get seenHashes() {
        return [...entry.seenHashes];
      },
      get exited() {
        return entry.process.exited;
      },
      restart: () => this.restart(entry, spec),
      async writeLine(line) {
        // Remembered for the comparison below: if a restart came during the write, the line went
        // to the former process and the new one knows nothing of it.
        const { process } = entry;
        await process.handle.writeLine(line);
        if (entry.process !== process) {
          throw new Error("antigravity-cli session handle swapped during writeLine (restart raced the write)");
        }
      },
      setLineTap(tap) {
        entry.process.lineTap = tap;
      },
      setStderrTap: (tap) => entry.process.setStderrTap(tap),
      setExitObserver(observer) {
        const { exited, exitCode } = entry.process;
        // The record calls its observer only at the moment of exit, so one that comes later has to
        // be called here.
        if (exited) observer?.(exitCode);
        else entry.process.turnExitObserver = observer;
      },
      commitSeenHashes(hashes) {
        try {
          deps.onCommitSeenHashes?.(hashes);
        } catch (error) {
          deps.warn?.(
            `[antigravity-cli] onCommitSeenHashes observer threw (ignored; mirror bookkeeping continues): ${errorMessage(error)}`,
          );
        }
        entry.seenHashes = [...hashes];
      },
      invalidate: (reason) => this.invalidate(entry, reason),
    };
  }

  /**
   * Changes the process under the same entry, so the loan and the place in the table remain. If
   * the start fails, the entry keeps its former process and the turn gets the error.
   */
  private async restart(entry: Entry, spec: SpawnSpec): Promise<void> {
    const former = entry.process;
    // The new one takes its hold on a private home before the old one lets go, so that the folder stays.
    entry.process = await this.startForPool(spec);
    entry.seenHashes = [];
    this.removeOnExit(entry);
    // Taken off before the stop, so that last words and the exit of the former process do not
    // reach the turn as if they came from the new one.
    former.lineTap = undefined;
    former.setStderrTap(undefined);
    former.turnExitObserver = undefined;
    await stopGracefully(former, this.deps.setTimer);
  }

  /**
   * Ends the process by force, where `retire` lets it finish. It leaves the table first, so that
   * nobody is lent a process that is about to die.
   */
  private invalidate(entry: Entry, reason: string): void {
    this.remove(entry);
    if (!entry.process.exited) entry.process.handle.kill();
    this.deps.warn?.(`[antigravity-cli] session invalidated (${reason}) key=${entry.id}`);
    this.changes.announce();
  }

  private remove(entry: Entry): boolean {
    // Another entry may have taken the id meanwhile, so only this very object is removed. Tells
    // whether it was still there.
    return this.entries.get(entry.id) === entry && this.entries.delete(entry.id);
  }

  /**
   * The place is free at once; the promise resolves only when the process has gone.
   */
  private retire(entry: Entry): Promise<void> {
    this.remove(entry);
    return stopGracefully(entry.process, this.deps.setTimer);
  }

  private armSweep(): void {
    if (this.sweepTimer || this.isDisposed) return;
    this.sweepTimer = this.deps.setTimer(() => {
      this.sweepTimer = undefined;
      this.sweep();
      // The timer fires once and is armed anew only while entries remain. With an empty table it
      // rests until the next start or loan.
      if (this.entries.size > 0) this.armSweep();
    }, this.sweepIntervalMs);
  }

  private sweep(): void {
    const now = this.deps.now();
    for (const entry of [...this.entries.values()]) {
      // An entry idle for exactly the limit is kept, and a busy one is spared however long its
      // turn takes.
      if (entry.busy || now - entry.lastUsedAt <= this.idleTtlMs) continue;
      void this.retire(entry);
      this.deps.info?.(`[antigravity-cli] idle session swept after ${this.idleTtlMs}ms key=${entry.id}`);
    }
  }
}

const nothing = (): void => undefined;
