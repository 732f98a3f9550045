/*
 * Picks the strongest scenes of a book and stores a close annotation of each. Facts and labels of
 * all chapters are ranked first; then, from the best down, a passage is cut from the chapter,
 * shown to the model with its original text and its own labels, and the answer is stored with that
 * passage as its anchor. The rank ties the steps together: it names the unit and numbers the scene
 * in the prompt and in the label.
 */
import {
  type DeconChapterLabels,
  type DeconSpan,
  markedParagraphs,
  type ParagraphRange,
} from "@tessary/shared-contracts";
import { earlierResults } from "../findings/earlier-results";
import { chapterCharCounts } from "../pass-frame/chapter-char-counts";
import type { Book } from "../pass-frame/open-pass";
import { letWindowWork } from "../pass-frame/run-unit";
import { renderDeconLabelsForPrompt } from "./chapter-text";
import { labelsWithinWindow, pickDeconSceneWindow, selectDeconSceneCandidates } from "./famous-scenes";
import { askForReport, openReportUnit, reportPass, storeReport } from "./report-frame";
import { DECON_P5_SCENE_SYSTEM_PROMPT } from "./report-prompts";

const DECON_P5_SCENE_ANNOTATION_MAX_TOKENS = 6144;

/** Shows the author, passage by passage, how the strongest scenes are written. */
export const runDeconP5SceneAnnotation = reportPass({ kind: "scene_annotation", tiers: ["deep"] }, async (run) => {
  const { pass, stats } = run;
  const { jobId, book, deps } = pass;
  const { chapters } = book.material;
  const earlier = earlierResults(pass);
  // Both are needed in full before the loop, because the ranking compares all chapters with each
  // other.
  const [facts, labels] = [await earlier.facts(), await earlier.labels()];
  // Must keep the order of the chapters, since the scoring looks counts up by position.
  const chapterChars = chapterCharCounts(book.blocks, chapters);
  await letWindowWork(pass);
  const candidates = selectDeconSceneCandidates(chapters, { chapterChars, labels, facts });
  stats.sceneCandidates = candidates.length;

  for (const [rank, index] of candidates.entries()) {
    // Named by rank and not by chapter: the third best scene is "scene:2" wherever it lies in the
    // book.
    const unit = await openReportUnit(run, `scene:${rank}`);
    if (!unit) continue;
    const chapter = chapters.find((candidate) => candidate.index === index);
    const ofChapter = labels.get(index);
    const window = chapter && pickDeconSceneWindow(book.blocks, chapter, ofChapter, facts.get(index));
    // Covers a chapter that is not found as well as one without paragraphs. The rank stays used
    // up: if the second of three is skipped, the last is still announced as scene 3 of 3.
    if (!window) {
      stats.skippedNoInput += 1;
      const warning = "decon p5: scene candidate has no intersecting blocks - skipped without failing the pass";
      deps.log.warn({ jobId, chapterIndex: index }, warning);
      continue;
    }
    unit.requireModel();
    unit.begin();
    const chapterLabel = book.fullLabel(index);
    const label = `细批第 ${rank + 1} 场（${chapterLabel}）`;
    const contentMd = await askForReport(unit, {
      system: DECON_P5_SCENE_SYSTEM_PROMPT,
      user: buildDeconSceneAnnotationUserPrompt({
        book,
        chapterLabel,
        rank,
        sceneCount: candidates.length,
        window,
        chapterBlocks: book.blocksOverlapping(chapter),
        labels: ofChapter && labelsWithinWindow(ofChapter, window),
      }),
      maxTokens: DECON_P5_SCENE_ANNOTATION_MAX_TOKENS,
      label,
    });
    // The window is hashed together with the text, so the stored hash depends on the passage as
    // well as on the words.
    storeReport(run, unit, { contentMd, anchors: [window], label });
  }
});

export interface SceneToAnnotate {
  book: Pick<Book, "derived" | "blocks"> & { material: Pick<Book["material"], "name"> };
  chapterLabel: string;
  /** From 0, the best first. */
  rank: number;
  /**
   * Counts all candidates, also those that are skipped for want of a passage.
   */
  sceneCount: number;
  window: DeconSpan;
  /**
   * Numbered through the whole book like the window, so that the edges of the two can be compared
   * directly.
   */
  chapterBlocks: ParagraphRange;
  /** Those in the window. */
  labels: DeconChapterLabels | undefined;
}

/**
 * The passage is given with paragraph numbers, and the allowed range is spelled out after it. The
 * end of the window is exclusive, so a window from 8 to 14 is announced as P8–P13.
 */
export function buildDeconSceneAnnotationUserPrompt(scene: SceneToAnnotate): string {
  const { book, chapterLabel, rank, sceneCount, window, labels } = scene;
  const { paraStart, paraEnd } = window;
  return [
    `【材料信息】\n书名：${book.material.name}\n本场：${chapterLabel} · 选定名场面第 ${rank + 1} 场（共 ${sceneCount} 场）`,
    `【本场原文（每段开头用【P段落号】标记；段落号是全文档全局编号）——${placeInChapter(scene)}】`,
    markedParagraphs(book.derived, book.blocks, window),
    `（本场段落号范围 P${paraStart}–P${paraEnd - 1}；只引用该范围内实际出现的段落号）`,
    `【本场标注（前面的步骤打好的，只列落在本场里的）】\n${renderDeconLabelsForPrompt(labels)}`,
  ].join("\n\n");
}

/** The model cannot see where the chapter breaks. */
function placeInChapter({ window, chapterBlocks }: Pick<SceneToAnnotate, "window" | "chapterBlocks">): string {
  // Equal edges mean that the passage opens or closes the chapter. A window from 8 to 14 in a
  // chapter from 2 to 18 is said to have more text on both sides.
  const start = window.paraStart === chapterBlocks.paraStart ? "从章首开始" : "前面还有本章正文";
  const end = window.paraEnd === chapterBlocks.paraEnd ? "收在章末" : "后面还有本章正文，不收在章末";
  return `${start}，${end}`;
}
