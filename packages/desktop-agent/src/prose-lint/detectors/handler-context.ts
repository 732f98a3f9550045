import type { NormalizedScope } from "../rules/rule-record";
import { computePositionWindow, scopeAllowsFinding } from "../scan/position-window";
import { clipRanges, complementRanges, isMasked, type TextRange } from "../scan/ranges";
import { lineIndexAt, type ScanContext } from "../scan/scan-context";
import type { ScanLine } from "../scan/scan-lines";

/** What a detector found: a stretch of the chapter, and what it has to say about it. */
export interface HandlerFinding {
  index: number;
  length: number;
  message?: string;
}

export type HandlerDetector = (context: HandlerScanContext) => HandlerFinding[];

/** The text of a line's layer in one piece, with the way back to the chapter. */
export interface ProjectedLine {
  text: string;
  offsetAt(index: number): number;
}

/** The chapter as a detector sees it: through the scope of its rule. */
export interface HandlerScanContext extends ScanContext {
  scope: NormalizedScope;
  view: string;
  positionWindow: TextRange | undefined;
  allowsFinding(start: number, end: number): boolean;
  projectLine(line: ScanLine): ProjectedLine;
  /** The parts of the line that belong to the layer. */
  layerRangesOfLine(line: ScanLine): TextRange[];
  /** A few characters to hang a finding on that is about a whole paragraph or more. */
  shortAnchor(start: number, maxCodePoints?: number): TextRange | undefined;
}

const ANCHOR_CODE_POINTS = 12;

export function prepareHandlerScanContext(context: ScanContext, scope: NormalizedScope): HandlerScanContext {
  const positionWindow = computePositionWindow(context, scope);

  function layerRangesOfLine({ start, text }: ScanLine): TextRange[] {
    const end = start + text.length;
    if (scope.layer === "quoted") return clipRanges(context.quotedRanges, start, end);
    return complementRanges(scope.layer === "narrative" ? context.quotedRanges : [], start, end);
  }

  function shortAnchor(start: number, maxCodePoints = ANCHOR_CODE_POINTS): TextRange | undefined {
    const line = context.lines[lineIndexAt(context, start)];
    if (!line || isMasked(context.maskedRanges, start)) return undefined;
    const range = layerRangesOfLine(line).find((piece) => piece.start <= start && start < piece.end);
    if (!range) return undefined;
    const limit = complementRanges(context.maskedRanges, start, range.end)[0]?.end ?? range.end;
    // No character takes more than two units.
    const within = context.content.slice(start, Math.min(limit, start + 2 * maxCodePoints));
    const { length } = [...within].slice(0, maxCodePoints).join("");
    return length === 0 ? undefined : { start, end: start + length };
  }

  return {
    ...context,
    scope,
    view: context.layers[scope.layer],
    positionWindow,
    allowsFinding: (start, end) => scopeAllowsFinding(context, scope, positionWindow, start, end),
    projectLine: (line) => projectHandlerLine(context.content, layerRangesOfLine(line)),
    layerRangesOfLine,
    shortAnchor,
  };
}

function projectHandlerLine(content: string, pieces: readonly TextRange[]): ProjectedLine {
  return {
    text: pieces.map(({ start, end }) => content.slice(start, end)).join(""),
    offsetAt(index) {
      let left = index;
      for (const { start, end } of pieces) {
        if (left < end - start) return start + left;
        left -= end - start;
      }
      return pieces.at(-1)?.end ?? 0;
    },
  };
}
