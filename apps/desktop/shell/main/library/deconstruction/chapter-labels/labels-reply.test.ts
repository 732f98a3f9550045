/*
 * Holds the prompt's example and the reply parser together, so that a label or field changed on
 * one side alone is noticed.
 */
import { expect, test } from "vitest";
import { DECON_P3A_SYSTEM_PROMPT } from "./labels-prompt";
import { parseDeconLabelsSegmentResponse } from "./labels-reply";

test("the reply that the prompt shows as an example is taken", () => {
  const example = DECON_P3A_SYSTEM_PROMPT.split("\n").at(-1) ?? "";
  // Six is one hook, one transition, two beats, one highlight and one exposition.
  expect(parseDeconLabelsSegmentResponse(example)).toMatchObject({
    output: { plotPhase: "释放", arcBoundary: { isCandidate: true } },
    droppedMalformed: 0,
    itemCount: 6,
  });
});
