/*
 * Gives each prompt's own example to the parser that reads the replies, so that neither can change
 * its form without the other.
 */
import { expect, test } from "vitest";
import { DECON_P2_PORTRAIT_SYSTEM_PROMPT, parseDeconPortraitResponse } from "./portrait-prompt";
import { DECON_P2_RECALL_SYSTEM_PROMPT, parseDeconRecallResponse } from "./recall-prompt";
import {
  DECON_P2_TIMELINE_REVIEW_SYSTEM_PROMPT,
  DECON_P2_TIMELINE_SYSTEM_PROMPT,
  parseDeconTimelineAnnotationResponse,
  parseDeconTimelineReviewResponse,
} from "./timeline-prompts";

test.each([
  ["settings", DECON_P2_RECALL_SYSTEM_PROMPT, (reply: string) => parseDeconRecallResponse(reply)?.length, 2],
  [
    "portraits",
    DECON_P2_PORTRAIT_SYSTEM_PROMPT,
    (reply: string) => parseDeconPortraitResponse(reply, new Set(["邱老六", "哑巴老秦"]))?.size,
    2,
  ],
  [
    "story time",
    DECON_P2_TIMELINE_SYSTEM_PROMPT,
    (reply: string) => parseDeconTimelineAnnotationResponse(reply, new Set(["e0", "e3", "e4", "e9"]))?.size,
    4,
  ],
  [
    "steps back",
    DECON_P2_TIMELINE_REVIEW_SYSTEM_PROMPT,
    (reply: string) => parseDeconTimelineReviewResponse(reply, new Set(["e4", "e17"]))?.size,
    2,
  ],
])("a reply like the example in the prompt is taken: %s", (_, prompt, countIn, expected) => {
  // The example is one line and the last of its prompt; a line added after it would be parsed in
  // its place. A refused reply counts as undefined and a dropped item lowers the count, so both
  // fail here.
  expect(countIn(prompt.split("\n").at(-1) ?? "")).toBe(expected);
});
