/*
 * Checks which fields a change event is refused for: an amendment needs a story time and no empty
 * subject list, while a reset needs neither.
 */
import { expect, test } from "vitest";
import { worldChangedEventSchema } from "./world-overview";

test.each([
  [{ kind: "slice-written", sliceT: -3, subjectIds: ["s"] }, []],
  [{ kind: "amendment", subjectIds: [] }, ["sliceT", "subjectIds"]],
  [{ kind: "reset" }, []],
  [{ kind: "backfill", subjectIds: [] }, []],
])("%j is wrong at %j", (event, wrongAt) => {
  const result = worldChangedEventSchema.safeParse({ projectId: "p", ...event });
  expect(result.error?.issues.map((issue) => issue.path[0]) ?? []).toEqual(wrongAt);
});
