/*
 * Applies replacement rules to text and records where each surviving replacement ends up. The text
 * is cut at the masked ranges; each open stretch goes through all rules in turn, while masked text
 * is copied unchanged. Every pass moves the earlier changes along with its edits, and the
 * stretch's offset in the output is added last.
 */
import type { RegexRule } from "../rules/rule-record";
import { compilePattern, matchesOf } from "../scan/patterns";
import type { TextRange } from "../scan/ranges";
import { expandReplacementTemplate } from "./expand-template";
import { type AutoFixChange, type AutoFixEdit, transformAutoFixChanges } from "./follow-changes";

export interface FixedText {
  fixed: string;
  /** In the order in which they were made. */
  changes: AutoFixChange[];
}

/** Applies the rules to each stretch between the masked places alone: no pattern sees or matches across one. */
export function applyAutoFixWithChanges(
  text: string,
  autoRules: readonly RegexRule[],
  maskedRanges: readonly TextRange[],
): FixedText {
  const pieces: string[] = [];
  const changes: AutoFixChange[] = [];
  let length = 0;
  const append = (piece: string) => {
    pieces.push(piece);
    length += piece.length;
  };
  let from = 0;
  // The empty range at the end makes the loop handle the text behind the last mask too. Ranges
  // have to be ascending and must not overlap, since `from` only follows their ends.
  for (const { start, end } of [...maskedRanges, { start: text.length, end: text.length }]) {
    // `length` is still the output length before this stretch, so it has to be read before the
    // appends below.
    const stretch = applyRulesToTextWithChanges(text.slice(from, start), autoRules, length);
    for (const change of stretch.changes) changes.push(change);
    append(stretch.fixed);
    append(text.slice(start, end));
    from = end;
  }
  return { fixed: pieces.join(""), changes };
}

export function applyRulesToTextWithChanges(
  stretch: string,
  rules: readonly RegexRule[],
  baseOffset: number,
): FixedText {
  let fixed = stretch;
  let changes: AutoFixChange[] = [];
  for (const rule of rules) {
    const { action, detector } = rule;
    if (action.type !== "replace") continue;
    // Only the first replacement is applied; an empty list acts as a deletion.
    const [template = ""] = action.replacements;
    for (const target of detector.targets) {
      // Each target searches the text left by the one before, so the order of rules and targets
      // decides the result.
      const pass = replaceMatches(fixed, compilePattern(detector, target), template, rule);
      if (pass.edits.length === 0) continue;
      changes = transformAutoFixChanges(changes, pass.edits);
      fixed = pass.text;
    }
  }
  return {
    fixed,
    changes: changes.map((change) => ({ ...change, from: change.from + baseOffset, to: change.to + baseOffset })),
  };
}

function replaceMatches(text: string, pattern: RegExp, template: string, rule: RegexRule) {
  const pieces: string[] = [];
  const edits: AutoFixEdit[] = [];
  let copied = 0;
  /** How much longer the text has become so far. */
  let growth = 0;
  for (const match of matchesOf(pattern, text)) {
    const { 0: matched, index } = match;
    const inserted = expandReplacementTemplate(template, match, text);
    // Skipping keeps `copied` where it is, so the unchanged match is carried over with the text
    // around it.
    if (inserted === matched) continue;
    const to = index + matched.length;
    pieces.push(text.slice(copied, index), inserted);
    copied = to;
    // `index` belongs to the text before the pass. Replacing a with cd in "a b a", the second
    // match is at 4 and growth is 1, so it lands at 5 to 7.
    const finalFrom = index + growth;
    edits.push({ from: index, to, finalFrom, finalTo: finalFrom + inserted.length, rule });
    growth += inserted.length - matched.length;
  }
  pieces.push(text.slice(copied));
  return { text: pieces.join(""), edits };
}
