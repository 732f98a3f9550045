/*
 * Counts the hits of each density rule and reports those whose hits reach every threshold. For one
 * rule, the layer and position window of its scope limit the text, `collectHits` gathers the
 * matches, and `evaluateThresholds` judges them against the visible characters, once for the
 * document or line by line. Hits are found in the layer's view but quoted and located in the full
 * content, so offsets have to mean the same in both.
 */
import { errorMessage, groupByKey } from "@tessary/shared-contracts";
import type { DensityPattern, DensityRule } from "../rules/rule-record";
import { compilePattern, matchesOf } from "./patterns";
import { admitsFinding, computePositionWindow } from "./position-window";
import { buildLineStarts, type LineTable, locatePosition } from "./positions";
import type { TextRange } from "./ranges";
import { countableVisibleChars, lineIndexAt, type ScanContext } from "./scan-context";
import { visibleCharsInSpan } from "./visible-characters";

export interface DensityHit {
  index: number;
  text: string;
  bucket: string;
  core: boolean;
  lineIndex: number;
}

/** A rule whose hits have piled up, with the place of the first of them. */
export interface DensityFinding {
  rule: DensityRule;
  line: number;
  column: number;
  /**
   * Counts every hit, whereas `samples` lists each distinct text once and at most eight of them.
   */
  hits: number;
  perKilo: number;
  samples: string[];
}

const MAX_SAMPLES = 8;

export function scanDensity(context: ScanContext, densityRules: readonly DensityRule[]): DensityFinding[] {
  if (densityRules.length === 0) return [];
  const lines = buildLineStarts(context.content);
  return densityRules.flatMap((rule) => {
    const view = context.layers[rule.scope.layer];
    const window = computePositionWindow(context, rule.scope);
    const hits = collectHits(context, view, rule, window);
    // An empty array in place of undefined lets `flatMap` drop rules and lines that stay below the
    // thresholds.
    const evaluate = (counted: DensityHit[], visibleChars: number) =>
      evaluateThresholds(rule, counted, visibleChars, lines) ?? [];
    if (rule.detector.granularity !== "paragraph") {
      // Nothing to count without hits: every threshold asks for at least one.
      return hits.length === 0 ? [] : evaluate(hits, countableVisibleChars(context, view, window));
    }
    // A paragraph is a single line here. Each line is judged on its own hits and characters, so
    // one rule can yield several findings; lines without hits never come up.
    return [...groupByKey(hits, ({ lineIndex }) => lineIndex)].flatMap(([lineIndex, ofLine]) =>
      evaluate(ofLine, visibleCharsOfLine(context, view, lineIndex, window)),
    );
  });
}

function visibleCharsOfLine(
  { lines, maskedRanges }: ScanContext,
  view: string,
  lineIndex: number,
  window: TextRange | undefined,
): number {
  const line = lines[lineIndex];
  if (!line) return 0;
  // Only the part of the line inside the window counts, as only hits admitted by the window do;
  // otherwise the rate would come out too low.
  const start = Math.max(line.start, window?.start ?? 0);
  return visibleCharsInSpan(view, start, Math.min(line.end, window?.end ?? line.end), maskedRanges);
}

/** In the order of the patterns. Headings and lists do not count, and what two patterns find counts twice. */
export function collectHits(
  context: ScanContext,
  view: string,
  { id, detector, scope }: DensityRule,
  window: TextRange | undefined,
): DensityHit[] {
  const hits: DensityHit[] = [];
  for (const source of detector.patterns) {
    for (const {
      index,
      0: { length },
    } of matchesOf(patternOf(id, source), view)) {
      if (!admitsFinding(context, scope, window, index, index + length)) continue;
      const lineIndex = lineIndexAt(context, index);
      if (context.lines[lineIndex]?.structural) continue;
      // Taken from the content and not from the view in which the pattern matched, so samples show
      // the text as written.
      const text = context.content.slice(index, index + length);
      hits.push({ index, text, bucket: source.bucket ?? "default", core: source.core === true, lineIndex });
    }
  }
  return hits;
}

function patternOf(ruleId: string, source: DensityPattern): RegExp {
  try {
    return compilePattern(source, source.target);
  } catch (error) {
    // Nothing here catches this, so one invalid pattern ends the scan for all density rules.
    throw new Error(`规则 ${ruleId} 的密度 pattern 无效: ${errorMessage(error)}`);
  }
}

export function evaluateThresholds(
  rule: DensityRule,
  hits: readonly DensityHit[],
  visibleChars: number,
  lines: LineTable,
): DensityFinding | undefined {
  // A threshold left out becomes 0, which any count reaches; `minHits` alone always applies.
  const { minChars = 0, minHits, perKilo = 0, coreMinHits = 0, minBuckets = 0 } = rule.detector;
  // 6 hits in 2400 visible characters make a rate of 2.5. With no visible characters the rate is
  // 0, which avoids a division by zero and fails any `perKilo` that is set.
  const rate = visibleChars === 0 ? 0 : (hits.length * 1000) / visibleChars;
  // The exact rate is compared, before rounding: 2.996 is reported as 3 but does not reach a
  // `perKilo` of 3.
  const isDense =
    visibleChars >= minChars &&
    hits.length >= minHits &&
    rate >= perKilo &&
    hits.filter(({ core }) => core).length >= coreMinHits &&
    new Set(hits.map(({ bucket }) => bucket)).size >= minBuckets;
  if (!isDense) return undefined;
  // Hits come pattern by pattern, so the first in the list need not be the earliest in the text:
  // with hits at 40 and then 12, the finding is placed at 12.
  const first = hits.reduce((earliest, { index }) => Math.min(earliest, index), Number.POSITIVE_INFINITY);
  return {
    rule,
    ...locatePosition(lines, first),
    hits: hits.length,
    perKilo: Math.round(rate * 100) / 100,
    samples: [...new Set(hits.map(({ text }) => text))].slice(0, MAX_SAMPLES),
  };
}
