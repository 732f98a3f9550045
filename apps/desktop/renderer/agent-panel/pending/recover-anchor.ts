/*
 * Walks back through a conversation for a selection that fits an agent's passage, and returns its
 * anchor. References are narrowed by kind, then by source, then by wording, where either the
 * anchor's quote or the stored text may match. The wording test goes from strict to lenient and
 * accepts small differences in long texts only.
 */
import { diceSimilarity, recordOf, type SelectionAnchor } from "@tessary/shared-contracts";
import type { AppState } from "../../store/app-store";
import { sameProjectPath } from "../../store/project/project-paths";
import type { AgentMessage, MessageReference } from "../records";
import { lengthRatio } from "./locate-passage";
import { resolveFileTabPath } from "./target-file";
import { comparableText } from "./text-normalisation";

type SelectionReference = Extract<MessageReference, { type: "selection" }>;

interface Conversation extends Pick<AppState, "currentProject"> {
  agentMessages: readonly Pick<AgentMessage, "references">[];
}

/** The place that the author had selected when asking for this passage: the newest matching selection they sent. */
export function recoverSelectionAnchorFromMessages(
  { agentMessages, currentProject }: Conversation,
  originalText: string,
  chapterId?: string,
  filePath?: string,
): SelectionAnchor | undefined {
  // A chapter id decides alone, even when a file path is given; with neither, every selection
  // qualifies.
  const fromSameSource = (reference: SelectionReference) =>
    chapterId ? reference.chapterId === chapterId : !filePath || isSameFile(reference.filePath, filePath);
  const isSameFile = (one: string | undefined, other: string) =>
    sameProjectPath(resolveFileTabPath({ currentProject }, one), resolveFileTabPath({ currentProject }, other));

  // `toReversed` copies, so the caller's list keeps its order.
  for (const { references } of agentMessages.toReversed()) {
    if (!Array.isArray(references)) continue;
    // The type guard comes first because the later steps read `anchor.quote`.
    const match = references
      .filter(isSelectionReference)
      .filter(fromSameSource)
      .find(({ anchor, text }) => [anchor.quote, text].some((selected) => isLikelySamePassage(selected, originalText)));
    if (match) return match.anchor;
  }
  return undefined;
}

export function isSelectionReference(reference: unknown): reference is SelectionReference {
  const { type, anchor } = recordOf(reference) ?? {};
  // `typeof null` is "object" too, hence the second check.
  return type === "selection" && typeof anchor === "object" && anchor !== null;
}

/** An agent seldom quotes a selection letter by letter: white space, and a little of a long text, may differ. */
export function isLikelySamePassage(selected: string | undefined, originalText: string): boolean {
  // Without this, two empty texts would count as equal below.
  if (!selected) return false;
  if (selected === originalText || selected.trim() === originalText.trim()) return true;
  const a = comparableText(selected);
  const b = comparableText(originalText);
  if (a === "" || b === "") return false;
  if (a === b) return true;
  const [shorter, longer] = a.length <= b.length ? [a, b] : [b, a];
  // 80 of 90 units pass at 0.89, 60 of 90 fail at 0.67.
  if (shorter.length >= 40 && longer.includes(shorter) && lengthRatio(a, b) >= 0.75) return true;
  // One letter changed in 90 units spoils two of 89 pairs, which leaves about 0.98.
  return shorter.length >= 80 && diceSimilarity(a, b) >= 0.9;
}
