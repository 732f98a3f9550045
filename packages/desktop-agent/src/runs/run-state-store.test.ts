/*
 * Takes stores through sequences of begin, abort and end calls and compares the records that
 * `getSnapshot` hands back. Two things are told apart throughout: the status in the record, which
 * `abortRun` changes at once, and the claim on the session, which lasts until the run is ended.
 * Each test makes its own store, so all of them can use the session "s". Nothing is awaited,
 * because abort signals fire synchronously.
 */
import { expect, it } from "vitest";
import type { RunSnapshot } from "../contracts/chapter-chain";
import { RunStateStore, SessionRunAlreadyActiveError } from "./run-state-store";

/**
 * Two fields are enough behind the cast: the store hands this object back without reading its
 * fields.
 */
const chapterRun = { runId: "r", status: "paused" } as RunSnapshot;

it("lets a session run once at a time, until the run's owner has ended it", () => {
  const runs = new RunStateStore();
  const signal = runs.beginRun("s");
  const running = runs.getSnapshot("s");

  const refused = new SessionRunAlreadyActiveError("s");
  expect(refused.message).toBe('run already active for session "s"');
  expect(() => runs.beginRun("s")).toThrow(refused);
  // Every change puts a new record in the map, so the same object here proves that the refused
  // call wrote nothing.
  expect(runs.getSnapshot("s")).toBe(running);
  expect(runs.beginRun("another").aborted).toBe(false);

  expect(runs.abortRun("s")).toBe(true);
  expect(signal.reason).toMatchObject({ name: "AbortError", message: "Aborted" });
  // The status is already "aborted" by now, so it is the entry among the active runs that refuses.
  expect(() => runs.beginRun("s")).toThrow(refused);

  runs.markAborted("s", "stopped by the author");
  expect(runs.getSnapshot("s")).toMatchObject({ status: "aborted", checkpoint: { reason: "stopped by the author" } });
  runs.beginRun("s");
  expect(runs.getSnapshot("s")).toMatchObject({ status: "running", checkpoint: undefined });
});

it("follows the caller's signal with its reason, for as long as the run lasts", () => {
  const runs = new RunStateStore();
  const caller = new AbortController();
  const first = runs.beginRun("s", caller.signal);
  runs.completeRun("s");
  const second = runs.beginRun("s", caller.signal);

  const reason = new Error("window closed");
  caller.abort(reason);
  // Ending the first run took its listener off the caller's signal, so the late abort reaches the
  // second run only.
  expect(first.aborted).toBe(false);
  expect(second.reason).toBe(reason);

  runs.failRun("s", "no answer");
  // A signal that has already fired sends no further event, so the new run's signal must come back
  // aborted from the start.
  expect(runs.beginRun("s", caller.signal).reason).toBe(reason);
});

it("tells how the last run went", () => {
  const runs = new RunStateStore();
  expect(runs.abortRun("s")).toBe(false);
  expect(runs.resumeRun("s")).toBeUndefined();
  expect(runs.getSnapshot("s")).toBeUndefined();

  runs.beginRun("s");
  const { startedAt } = runs.getSnapshot("s")!;
  runs.abortRun("s");
  runs.completeRun("s");
  // `completeRun` names no checkpoint, so the one that `abortRun` wrote survives the merge.
  expect(runs.getSnapshot("s")).toMatchObject({ status: "completed", startedAt, checkpoint: { reason: "aborted" } });

  const checkpoint = runs.resumeRun("s");
  expect(checkpoint).toMatchObject({ sessionId: "s", stage: "loop" });
  expect(runs.getSnapshot("s")?.status).toBe("idle");
  // Resuming sets the status to idle but leaves the checkpoint in place, so a second call finds
  // the same object.
  expect(runs.resumeRun("s")).toBe(checkpoint);

  runs.beginRun("s");
  runs.failRun("s", "no answer");
  expect(runs.getSnapshot("s")).toMatchObject({ status: "error", error: "no answer" });
});

it("keeps a paused chapter run through later runs until it is given up", () => {
  const runs = new RunStateStore();
  runs.setChainSnapshot("s", chapterRun);
  expect(runs.getSnapshot("s")).toMatchObject({ status: "idle" });
  expect(runs.getSnapshot("s")).not.toHaveProperty("startedAt");

  runs.beginRun("s");
  runs.abortRun("s");
  runs.markAborted("s");
  expect(runs.getChainSnapshot("s")).toBe(chapterRun);

  expect(runs.clearChainSnapshot("s")).toBe(true);
  expect(runs.clearChainSnapshot("s")).toBe(false);
  expect(runs.getSnapshot("s")?.status).toBe("aborted");
});
