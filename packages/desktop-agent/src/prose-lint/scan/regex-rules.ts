import { errorMessage } from "@tessary/shared-contracts";
import type { NormalizedRule, RegexRule } from "../rules/rule-record";
import { compilePattern, matchesOf } from "./patterns";
import { admitsFinding, computePositionWindow } from "./position-window";
import {
  buildLineStarts,
  extractContext,
  type FindingContext,
  type LineTable,
  locateEndPosition,
  locatePosition,
} from "./positions";
import type { ScanContext } from "./scan-context";

/** One finding of a rule, with its place in the chapter. */
export interface ScanHit {
  rule: NormalizedRule;
  line: number;
  column: number;
  /** The last character itself, not the one behind it. */
  endLine: number;
  endColumn: number;
  match: string;
  /** The match with its groups, for rules that say what to write instead. */
  found?: RegExpExecArray;
  /** What a detector written in code says about it. */
  detail?: string;
  context: FindingContext;
}

/** The patterns see the whole view as one text, so they may match across lines. */
export function scanWithContext(context: ScanContext, regexRules: readonly RegexRule[]): ScanHit[] {
  const lines = buildLineStarts(context.content);
  const hits: ScanHit[] = [];
  for (const rule of regexRules) {
    const view = context.layers[rule.scope.layer];
    const matches = rule.detector.targets.flatMap((target) => [...matchesOf(patternOf(rule, target), view)]);
    if (matches.length === 0) continue;
    const window = computePositionWindow(context, rule.scope);
    for (const found of matches) {
      const { index, 0: match } = found;
      if (admitsFinding(context, rule.scope, window, index, index + match.length)) {
        hits.push({ ...toScanHit(context.content, lines, rule, index, match.length), found });
      }
    }
  }
  return hits;
}

function patternOf({ id, detector }: RegexRule, target: string): RegExp {
  try {
    return compilePattern(detector, target);
  } catch (error) {
    throw new Error(`规则 ${id} 的正则无效: ${errorMessage(error)}`);
  }
}

export function toScanHit(
  text: string,
  lines: LineTable,
  rule: NormalizedRule,
  index: number,
  length: number,
): ScanHit {
  const end = locateEndPosition(lines, index, length);
  return {
    rule,
    ...locatePosition(lines, index),
    endLine: end.line,
    endColumn: end.column,
    match: text.slice(index, index + length),
    context: extractContext(text, lines, index, length),
  };
}
