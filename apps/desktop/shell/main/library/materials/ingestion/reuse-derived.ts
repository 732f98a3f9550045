import { lengthOfShared, type SharedText } from "../../../ground/text-thread/shared-text";
import type { ComparedSource, FormerDerivedText } from "./material-text-jobs";
import { NO_POLISH_MODEL, subtitleDegradeNote } from "./polish-subtitles";

/** What becomes of a source whose text was compared with the derived text that it has already. */
export type NextStep =
  /** The derived text stays as the author left it, and its marker lines give the chapters. */
  | {
      step: "keep";
      former: FormerDerivedText;
      charCount: number;
      outcome: "reused" | "reingest-skipped-manual";
      notes: string[];
    }
  /** The text is divided into chapters anew. */
  | { step: "divide"; text: SharedText; notes: string[] }
  /** So is what a model makes of the subtitles. */
  | { step: "polish"; notes: string[] }
  | { step: "refuse-emptied" };

const SMALL_CHANGE_SIMILARITY = 0.8;
/** No prose is that much shorter than the speech it was made from. */
const POLISHED_MIN_SHARE = 0.1;

const UNCHANGED = "原件未变更：沿用派生 .md 已存档的章界（人工标记优先保留）。";
const EDITED_BY_HAND =
  "派生 .md 含人工编辑（原件未变更）：已保留人工内容未覆写——如需按原件重摄取，请先确认并移除/改名派生 .md 后重试。";
const READ_ANEW = "正文已重新读取并分章。";
const MANUAL_MARKERS_LOST =
  "原件内容变更后人工章标记不再保留（已知限制：内容变更回自动分章，.brimel/history 有旧版快照）。";

const CORRECTIONS_LOST = "原件内容变更后，正文里的校对不再保留（.brimel/history 有旧版快照）。";

/** `registeredHash` is that of the source's text when it was last taken in, perhaps by a reader that read less of the file. */
export function nextStepForText(
  { text, contentHash, former }: ComparedSource,
  registeredHash?: string,
  isSameFile = false,
): NextStep {
  if (!former) return { step: "divide", text, notes: [] };
  if (former.equalsSource) {
    if (!former.hasMarkers) return { step: "divide", text, notes: [] };
    return { step: "keep", former, charCount: lengthOfShared(text), outcome: "reused", notes: [UNCHANGED] };
  }
  // The source is still the one that was registered, so it is the copy that somebody changed.
  const isCorrected = registeredHash !== undefined && registeredHash !== former.contentHash;
  if (registeredHash === contentHash || (isSameFile && (isCorrected || former.hasManualMarkers))) {
    return {
      step: "keep",
      former,
      charCount: lengthOfShared(former.text),
      outcome: "reingest-skipped-manual",
      notes: [EDITED_BY_HAND],
    };
  }
  if (isSameFile) return { step: "divide", text, notes: [READ_ANEW] };
  const note =
    former.similarity >= SMALL_CHANGE_SIMILARITY
      ? `原件内容小幅变更（相似度 ${former.similarity.toFixed(2)}），已重新自动分章。`
      : "原件内容已大幅变更，已重新自动分章。";
  const losses = [...(isCorrected ? [CORRECTIONS_LOST] : []), ...noteManualMarkerLoss(former)];
  return { step: "divide", text, notes: [note, ...losses] };
}

/** A polished text differs from its source, so only the hashes can tell whether the subtitles have changed. */
export function nextStepForSubtitles(
  { text, contentHash, former }: ComparedSource,
  canPolish: boolean,
  registeredHash?: string,
  isSameFile = false,
): NextStep {
  if (!former) return { step: "polish", notes: [] };
  const isSameText = registeredHash === undefined ? former.equalsSource : registeredHash === contentHash;
  const isUnchanged = isSameFile || isSameText;
  if (!isUnchanged) {
    const note =
      registeredHash === undefined
        ? "登记校验不可用，字幕已按本次解析重新整理。"
        : "原件内容已变更，字幕已重新解析并整理。";
    return { step: "polish", notes: [note, ...noteManualMarkerLoss(former)] };
  }
  if (former.isBlank) return { step: "refuse-emptied" };
  if (lengthOfShared(former.text) < lengthOfShared(text) * POLISHED_MIN_SHARE) {
    return { step: "polish", notes: ["上次整理的文本残缺不全，已按原字幕重新整理。", ...noteManualMarkerLoss(former)] };
  }

  const isPlain = former.equalsSource || former.contentHash === registeredHash;
  // Chapters that the author has set would be lost with the plain text, again at each try.
  if (isPlain && canPolish && !former.hasManualMarkers) {
    return { step: "polish", notes: ["原件未变：上次为纯拼合降级态，已自动重新书面化整理。"] };
  }
  if (!former.hasMarkers) {
    return { step: "divide", text: former.text, notes: ["原件未变更：沿用已整理文本重试分章（上次分章挂起）。"] };
  }
  const plainNote = subtitleDegradeNote(canPolish ? "章界已人工标记，不再重新整理" : NO_POLISH_MODEL);
  const note = isPlain ? plainNote : "字幕沿用已书面化整理稿（原件未变，不重烧整理）。";
  return { step: "keep", former, charCount: lengthOfShared(former.text), outcome: "reused", notes: [UNCHANGED, note] };
}

const noteManualMarkerLoss = ({ hasManualMarkers }: FormerDerivedText): string[] =>
  hasManualMarkers ? [MANUAL_MARKERS_LOST] : [];
