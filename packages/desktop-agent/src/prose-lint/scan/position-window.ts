import type { NormalizedScope, ScopePosition } from "../rules/rule-record";
import { complementRanges, isMasked, overlapsRanges, rangeContainedBy, type TextRange } from "./ranges";
import { lineIndexAt, type ScanContext } from "./scan-context";
import { visibleCharsInSpan, visibleLength } from "./visible-characters";

/**
 * Where the findings of a rule about the text's opening or ending have to begin. The whole text when it is shorter than
 * the rule asks for; nothing for a rule without a position.
 */
export function computePositionWindow(context: ScanContext, scope: NormalizedScope): TextRange | undefined {
  const { position } = scope;
  if (!position) return undefined;
  const view = context.layers[scope.layer];
  const last = lastCountedCharacter(context, view, position);
  if (!last) return { start: 0, end: view.length };
  return position.kind === "opening" ? { start: 0, end: last.end } : { start: last.start, end: view.length };
}

/** The visible character that completes the number, counted from that end of the text. */
function lastCountedCharacter(
  { lines, maskedRanges }: ScanContext,
  view: string,
  { kind, chars }: ScopePosition,
): TextRange | undefined {
  const prose = lines.filter(({ structural }) => !structural);
  let missing = chars;
  for (const { start, text } of kind === "opening" ? prose : prose.reverse()) {
    const end = start + text.length;
    const count = visibleCharsInSpan(view, start, end, maskedRanges);
    if (count >= missing) {
      const pieces = complementRanges(maskedRanges, start, end);
      return visibleCharacterAt(view, pieces, kind === "opening" ? missing : count - missing + 1);
    }
    missing -= count;
  }
  return undefined;
}

/** The n-th visible character of the pieces, counted from 1. */
function visibleCharacterAt(view: string, pieces: readonly TextRange[], n: number): TextRange | undefined {
  let count = 0;
  for (const piece of pieces) {
    let start = piece.start;
    for (const character of view.slice(piece.start, piece.end)) {
      const end = start + character.length;
      count += visibleLength(character);
      if (count === n) return { start, end };
      start = end;
    }
  }
  return undefined;
}

/** Whether a finding lies where its rule looks. One may run on past the window's end. */
export function scopeAllowsFinding(
  context: ScanContext,
  scope: NormalizedScope,
  window: TextRange | undefined,
  start: number,
  end: number,
): boolean {
  const isSpan = Number.isInteger(start) && Number.isInteger(end) && start >= 0 && start < end;
  if (!isSpan || end > context.content.length) return false;
  if (window) {
    const isInside = window.start <= start && start < window.end;
    if (!isInside || context.lines[lineIndexAt(context, start)]?.structural) return false;
  }
  if (scope.layer === "narrative") return !overlapsRanges(context.quotedRanges, start, end);
  return scope.layer === "all" || rangeContainedBy(context.quotedRanges, start, end);
}

/** The checks that every kind of finding has to pass: outside masks and ignored terms, and where its rule looks. */
export function admitsFinding(
  context: ScanContext,
  scope: NormalizedScope,
  window: TextRange | undefined,
  start: number,
  end: number,
): boolean {
  return (
    !isMasked(context.maskedRanges, start) &&
    !overlapsRanges(context.ignoreRanges, start, end) &&
    scopeAllowsFinding(context, scope, window, start, end)
  );
}
