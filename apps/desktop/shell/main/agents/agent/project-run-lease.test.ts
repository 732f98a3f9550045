/*
 * Checks the lease book by itself, with fresh leases in each test: first the exclusive hold on a
 * project, then the count of background children beside it.
 */
import { expect, it } from "vitest";
import { createProjectRunLeases } from "./project-run-lease";

it("lets one holder work in a project, as often as it asks, until its last hold is released", () => {
  const { acquireProjectRun } = createProjectRunLeases();
  const release = (answer: ReturnType<typeof acquireProjectRun>) => {
    if (answer.ok) answer.release();
  };
  const first = acquireProjectRun("/work/长夜", "leader");
  // Another spelling of the same folder. Both calls meet under one normalized key, so the leader
  // now has two holds.
  const second = acquireProjectRun("/work/x/../长夜", "leader");
  const refusal = { ok: false, held: { sessionId: "leader", projectPath: "/work/长夜" } };

  release(first);
  // Changes nothing, because a release counts once: the holds stay at 1 and the other session is
  // still refused.
  release(first);
  expect(acquireProjectRun("/work/长夜", "other")).toEqual(refusal);
  expect(acquireProjectRun("/work/白昼", "other").ok).toBe(true);
  release(second);
  expect(acquireProjectRun("/work/长夜", "other").ok).toBe(true);
});

it("counts background children beside the holder, up to their limit", () => {
  const { acquireBgRun, acquireProjectRun, releaseBgRun } = createProjectRunLeases();
  const project = "/work/长夜";
  for (const child of ["a", "b", "b", "c"]) expect(acquireBgRun(project, child).ok).toBe(true);
  expect(acquireProjectRun(project, "leader").ok).toBe(true);

  const full = { ok: false, code: "bg_capacity", runningCount: 3, cap: 3, projectPath: project };
  expect(acquireBgRun(project, "d")).toEqual(full);
  // Child b was counted twice, so this only takes it from 2 to 1 and its place stays taken.
  releaseBgRun(project, "b");
  expect(acquireBgRun(project, "d")).toEqual(full);
  releaseBgRun(project, "b");
  expect(acquireBgRun(project, "d").ok).toBe(true);
});
