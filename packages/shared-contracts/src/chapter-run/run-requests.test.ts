/*
 * Checks which fields of a decision on a paused run are refused together, and which autonomy each
 * request gets when it names none.
 */
import { expect, test } from "vitest";
import { reExtractChapterInputSchema, resumeChapterChainInputSchema, runChapterChainInputSchema } from "./run-requests";

const guardOverride = "force-accept";

// The "abort" row breaks three rules at once: the override needs "redo", the edited draft needs
// "accept", and its single space is blank once trimmed. The last two report the same path, hence
// `editedDraft` twice.
test.each<[object, string[]]>([
  [{ action: "redo", guardOverride }, []],
  [{ action: "continue", guardOverride }, ["guardOverride"]],
  [{ action: "accept" }, []],
  [{ action: "accept", editedDraft: "终稿" }, []],
  [{ action: "accept", editedDraft: "  \n" }, ["editedDraft"]],
  [{ action: "redo", editedDraft: "终稿" }, ["editedDraft"]],
  [{ action: "abort", editedDraft: " ", guardOverride }, ["guardOverride", "editedDraft", "editedDraft"]],
  [{ action: "skip" }, ["action"]],
])("the decision %o has these faulty fields: %o", (decision, faults) => {
  const read = resumeChapterChainInputSchema.safeParse({ projectPath: "/p", sessionId: "s", ...decision });
  expect(read.error?.issues.map((issue) => issue.path.join(".")) ?? []).toEqual(faults);
});

test("a new chapter is written without pauses, an extraction asks first", () => {
  expect(runChapterChainInputSchema.parse({ projectPath: "/p", episodeId: "e1" }).autonomy).toBe("auto");
  expect(reExtractChapterInputSchema.parse({ projectPath: "/p", chapterId: "c1" }).autonomy).toBe("suggest");
});
