import { diceSimilarity, recordOf, type SelectionAnchor } from "@tessary/shared-contracts";
import type { AgentMessage, MessageReference } from "../records";
import { lengthRatio } from "./locate-passage";
import { comparableText } from "./text-normalisation";

type SelectionReference = Extract<MessageReference, { type: "selection" }>;

/** The place that the author had selected when asking for this passage: the newest matching selection they sent. */
export function recoverSelectionAnchorFromMessages(
  messages: readonly Pick<AgentMessage, "references">[],
  originalText: string,
  chapterId?: string,
  filePath?: string,
): SelectionAnchor | undefined {
  const fromSameSource = (reference: SelectionReference) =>
    chapterId ? reference.chapterId === chapterId : !filePath || reference.filePath === filePath;

  for (const { references } of messages.toReversed()) {
    if (!Array.isArray(references)) continue;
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
  return type === "selection" && typeof anchor === "object" && anchor !== null;
}

/** An agent seldom quotes a selection letter by letter: white space, and a little of a long text, may differ. */
export function isLikelySamePassage(selected: string | undefined, originalText: string): boolean {
  if (!selected) return false;
  if (selected === originalText || selected.trim() === originalText.trim()) return true;
  const a = comparableText(selected);
  const b = comparableText(originalText);
  if (a === "" || b === "") return false;
  if (a === b) return true;
  const [shorter, longer] = a.length <= b.length ? [a, b] : [b, a];
  if (shorter.length >= 40 && longer.includes(shorter) && lengthRatio(a, b) >= 0.75) return true;
  return shorter.length >= 80 && diceSimilarity(a, b) >= 0.9;
}
