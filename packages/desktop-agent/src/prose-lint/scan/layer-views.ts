import type { ScopeLayer } from "../rules/rule-record";
import type { TextRange } from "./ranges";

/** The chapter as a rule of each layer sees it. All views are as long as the text: an offset means the same in each. */
export type LayerViews = Readonly<Record<ScopeLayer, string>>;

export function buildLayerViews(text: string, quotedRanges: readonly TextRange[]): LayerViews {
  return {
    all: text,
    narrative: buildPlaceholderView(text, quotedRanges, "inside"),
    quoted: buildPlaceholderView(text, quotedRanges, "outside"),
  };
}

/** Puts a full stop in the place of every unit inside or outside the ranges. Line breaks stay. */
export function buildPlaceholderView(text: string, ranges: readonly TextRange[], mask: "inside" | "outside"): string {
  const hide = (piece: string) => piece.replace(/[^\r\n]+/g, ({ length }) => "。".repeat(length));
  const keep = (piece: string) => piece;
  const [inside, outside] = mask === "inside" ? [hide, keep] : [keep, hide];
  const pieces: string[] = [];
  let from = 0;
  for (const { start, end } of ranges) {
    pieces.push(outside(text.slice(from, start)), inside(text.slice(start, end)));
    from = end;
  }
  pieces.push(outside(text.slice(from)));
  return pieces.join("");
}
