/*
 * Checks when a patch leaves the run records untouched and which records count as work in the open
 * project.
 */
import { expect, test } from "vitest";
import { isProjectRunActive, patchRunRecord } from "./run-records";

test("an event that names the state as it is changes nothing; a field named without a value is cleared", () => {
  const running = patchRunRecord({}, "s1", { phase: "running", activity: "draft", projectPath: "/a" });
  // toBe compares identity: an equal copy would fail, and setAgentRunState needs the same object
  // to skip its update.
  expect(patchRunRecord(running, "s1", { phase: "running" })).toBe(running);
  expect(patchRunRecord(running, "s1", { activity: undefined }).s1).toMatchObject({
    phase: "running",
    activity: undefined,
    projectPath: "/a",
  });
});

// A trailing slash does not matter. A running record without a path counts everywhere, even with
// no project open.
test.each([
  ["/a", { phase: "running", projectPath: "/a/" }, true],
  ["/a", { phase: "running" }, true],
  ["/a", { phase: "idle", projectPath: "/a" }, false],
  ["/a", { phase: "running", projectPath: "/b" }, false],
  ["/a", { phase: "running", projectPath: "/a", sessionRole: "child" }, false],
  [undefined, { phase: "running", projectPath: "/a" }, false],
  [undefined, { phase: "running" }, true],
] as const)("with %s open, %j is at work there: %s", (path, record, isActive) => {
  const currentProject = path === undefined ? null : { path };
  expect(isProjectRunActive({ currentProject, agentRunStates: { s1: record } })).toBe(isActive);
});
