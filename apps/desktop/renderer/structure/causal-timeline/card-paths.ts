import { summarizeIssues } from "../../agent-panel/patch-review/structure-issues";
import { deriveEmotionTint, readEmotionPoint } from "../emotion-tint";
import { TIMELINE_GEOMETRY } from "../grid-geometry";
import { addToPicture, type PicturePaths } from "../lane-picture";
import { isInRange, type TrackRange } from "../tracks-in-view";
import { cardHeight } from "./lane-height";
import { type Lane, marksOf, type SceneMarks } from "./lanes";

/** So that the moods of neighbours stay apart in the least zoom. */
const MOOD_INSET = 12;

/** The cards that a lane has in these columns as blocks, with the bars of their line, their mood and their pace, and a dot where something is wrong. */
export function cardPaths(
  lane: Lane,
  columns: TrackRange,
  colOffsets: readonly number[],
  marks: SceneMarks,
): PicturePaths {
  const paths = new Map<string, string>();
  const gap = TIMELINE_GEOMETRY.cellStackPadding;
  for (const [chapter, cards] of lane.cells) {
    if (!isInRange(columns, chapter)) continue;
    const left = (colOffsets[chapter] ?? 0) + gap;
    const width = (colOffsets[chapter + 1] ?? 0) - gap - left;
    let top: number = gap;
    for (const card of cards) {
      const height = cardHeight(card);
      addToPicture(paths, "card", `M${left} ${top}h${width}v${height}h${-width}z`);
      addToPicture(paths, "line", `M${left + 1.5} ${top}v${height}`);
      const { emotion: point, pacing, issues } = marksOf(marks, card);
      const emotion = point && readEmotionPoint(point);
      if (emotion)
        addToPicture(
          paths,
          deriveEmotionTint(emotion).tier,
          `M${left + MOOD_INSET} ${top + height - 1.5}h${width - 2 * MOOD_INSET}`,
        );
      if (pacing) addToPicture(paths, "heat", `M${left} ${top + 1.5}h${width}`);
      const worst = issues && summarizeIssues(issues).worst;
      if (worst) addToPicture(paths, worst, `M${left + width} ${top}h0`);
      top += height + gap;
    }
  }
  return paths;
}
