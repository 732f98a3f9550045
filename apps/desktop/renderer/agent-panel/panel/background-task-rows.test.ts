/*
 * Checks how elapsed time reads at the edges of its units, and which tasks a project lists in what
 * order.
 */
import { expect, it } from "vitest";
import { translate } from "../../locales/translate";
import type { BgTaskEntry } from "../records";
import { bgTaskEntriesForProject, formatElapsed } from "./background-task-rows";

// One millisecond below a unit still reads in the smaller one, and a negative time counts as zero.
it.each([
  [-5, "0s"],
  [59_999, "59s"],
  [60_000, "1 min"],
  [3_599_999, "59 min"],
  [5_400_000, "1h 30m"],
])("%i ms read %s", (ms, text) => expect(formatElapsed(ms, (key, vars) => translate("en-US", key, vars))).toBe(text));

it("lists the project's tasks, those at work first and the latest change before older ones", () => {
  const task = (childSessionId: string, status: string, updatedAt: number, projectPath?: string) =>
    ({ childSessionId, status, updatedAt, projectPath }) as BgTaskEntry;
  // The running task has the oldest change and still comes first. A trailing slash does not set a
  // project apart, and a task without a project path is listed too.
  const entries = [
    task("done", "completed", 9, "/novel/"),
    task("running", "running", 1, "/novel"),
    task("elsewhere", "running", 8, "/other"),
    task("anywhere", "failed", 3),
  ];
  const listed = bgTaskEntriesForProject(Object.fromEntries(entries.map((one) => [one.childSessionId, one])), "/novel");
  expect(listed.map(({ childSessionId }) => childSessionId)).toEqual(["running", "done", "anywhere"]);
});
