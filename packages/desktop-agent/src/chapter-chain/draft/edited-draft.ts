/*
 * Puts an edited text in the place of the draft, both in the draft artifact and in the candidate
 * inside chapter_accept, with one word count for the two. What was said of the former text, or
 * marks the research as suspended, is dropped.
 */
import { isRecord, recordOf } from "@tessary/shared-contracts";
import type { ChapterChain } from "../../contracts/chapter-chain";
import { DRAFT_KEY } from "../artifact-keys";

export const applyEditedDraft: ChapterChain["applyEditedDraft"] = (artifacts, editedText) => {
  // What the writer said of its own text no longer holds.
  const { cast_declaration: _outdated, ...others } = artifacts;
  // The rest pattern above made a shallow copy, so replacing keys here leaves the caller's
  // artifacts as they were.
  const edited: Record<string, unknown> = others;
  const { [DRAFT_KEY]: draft, research_brief: research, chapter_accept: accepted } = edited;
  const wordCount = recountDraftWordCount(editedText);
  if (isRecord(draft)) {
    const { passageText: _passage, ...rest } = draft;
    edited[DRAFT_KEY] = { ...rest, text: editedText, wordCount, isCorrected: true };
  }
  // Made ready when the run could not decide by itself.
  if (isRecord(accepted)) {
    edited.chapter_accept = {
      ...accepted,
      candidate: { ...recordOf(accepted.candidate), content: editedText, wordCount },
    };
  }
  if (isRecord(research)) {
    const { suspended: _suspended, ...rest } = research;
    edited.research_brief = rest;
  }
  return edited;
};

export function recountDraftWordCount(text: string): number {
  // Counts UTF-16 units without whitespace: "夜 雨" gives 2.
  return text.replace(/\s/g, "").length;
}
