import { type ChapterBrief, isRecord } from "@tessary/shared-contracts";

const FIELDS = [
  "goal",
  "ending",
  "pov",
  "tone",
  "opening",
  "pacing",
  "nextHook",
  "readerKnows",
  "protagonistKnows",
  "mustHide",
  "hintOnly",
  "doNotWrite",
  "gap_whitelist",
  "promiseTasks",
  "characterProgressions",
  "emotionTarget",
  "openDecisions",
  "recompileHints",
] as const satisfies readonly (keyof ChapterBrief)[];

/** What a brief says to people, in the order in which one would tell it. */
export const briefFields = (brief: ChapterBrief): { name: string; value: string }[] =>
  FIELDS.map((name) => ({ name, value: wordsOf(brief[name]) })).filter(({ value }) => value !== "");

/** Ids and marks that only the program reads. */
const MARK = /^(id|risk|category|vad|vadEnd)$|(Id|Ref|Kind)$/;

function wordsOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(wordsOf).filter(Boolean).join("；");
  if (!isRecord(value)) return typeof value === "string" ? value.trim() : "";
  return Object.entries(value)
    .map(([name, part]) => (MARK.test(name) ? "" : wordsOf(part)))
    .filter(Boolean)
    .join("，");
}
