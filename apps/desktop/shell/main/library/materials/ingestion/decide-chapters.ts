import type { ChapterDivision } from "@tessary/shared-contracts";
import { lengthOfShared, type SharedText } from "../../../ground/text-thread/shared-text";
import { type ChapterDecisionNeeds, type ChosenHeadings, runLlmChapterFallback } from "./choose-headings";
import { splitChaptersJob } from "./material-text-jobs";

export interface ChapterVerdict extends ChapterDivision, ChosenHeadings {
  /** The labels of the heading formats that were met. */
  matchedFormats: string[];
}

/** From this length on a text with weak headings is worth a model call. */
const MATERIAL_LLM_FALLBACK_MIN_CHARS = 20_000;

const KEPT_WEAK_HEADINGS =
  "正则章界命中未达高置信门槛（<3 命中或大段游离），已保留正则章界并按低置信标注（如章界有误请校对派生 .md）。";

/** No bounds at all mean that the author has to set them. */
export async function decideChapters(text: SharedText, needs: ChapterDecisionNeeds): Promise<ChapterVerdict> {
  const { chapters, confidence, matchedFormats } = await needs.textThreads.run(splitChaptersJob, text);
  const byHeadings: ChapterVerdict = { method: "regex", confidence, matchedFormats, bounds: chapters, notes: [] };
  if (confidence !== "low") return byHeadings;
  const length = lengthOfShared(text);
  const hasHeadings = matchedFormats.length > 0;
  if (length >= MATERIAL_LLM_FALLBACK_MIN_CHARS) {
    const chosen = await runLlmChapterFallback(text, needs);
    if (chosen.bounds.length > 0 || !hasHeadings) {
      return { method: "llm-fallback", confidence, matchedFormats, ...chosen };
    }
  }
  if (hasHeadings) return { ...byHeadings, notes: [KEPT_WEAK_HEADINGS] };
  const whole = { title: null, charStart: 0, charEnd: length };
  return { method: "none", confidence, matchedFormats, bounds: [whole], notes: [] };
}
