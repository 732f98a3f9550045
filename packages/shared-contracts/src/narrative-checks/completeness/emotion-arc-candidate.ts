/*
 * Sums up the planned emotion curve and the outcome of its check in a few numbers and flags.
 * Either source alone is enough for a candidate, and the absent one shows as zero or empty.
 */
import { listOf, recordsIn, textsIn } from "../../text/record";
import type { EmotionVerifyResult } from "../emotion/emotion-verification";

/** A scene mood with one of these words pays the reader back. */
export const PAYOFF_MOOD_KEYWORDS = ["释放", "爆发", "高潮", "达成", "兑现", "还债", "还愿", "净化", "宣泄"] as const;

export interface EmotionArcCandidate {
  emotionVerifyFlags: string[];
  targetPointCount: number;
  targetPayoffPointCount: number;
  emotionVerifyDegraded: boolean;
}

export function collectEmotionArcCandidates(
  emotionCurve: { points?: unknown } | null | undefined,
  emotionVerifyResult: Partial<Pick<EmotionVerifyResult, "flags" | "degraded">> | null | undefined,
): EmotionArcCandidate | null {
  if (!emotionCurve && !emotionVerifyResult) return null;
  // Damaged points count towards the total but never as payoffs: three points, one of them null
  // and one with 压抑后的释放, give 3 and 1.
  return {
    emotionVerifyFlags: textsIn(emotionVerifyResult?.flags),
    targetPointCount: listOf(emotionCurve?.points).length,
    targetPayoffPointCount: recordsIn(emotionCurve?.points).filter((point) => isPayoffMood(point.sceneMood)).length,
    emotionVerifyDegraded: emotionVerifyResult?.degraded ?? false,
  };
}

function isPayoffMood(mood: unknown): boolean {
  return typeof mood === "string" && PAYOFF_MOOD_KEYWORDS.some((keyword) => mood.includes(keyword));
}
