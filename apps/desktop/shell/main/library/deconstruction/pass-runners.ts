import { runDeconP3b } from "./arcs/arc-pass";
import { runDeconP2 } from "./canon/canon-pass";
import { runDeconP3a } from "./chapter-labels/chapter-labels-pass";
import { runDeconP6 } from "./craft-cards/card-pass";
import { runDeconP4Craft } from "./findings/findings-pass";
import { runDeconP1b } from "./first-passes/chapter-facts-pass";
import { runDeconP1a } from "./first-passes/dictionary-pass";
import { runDeconP1c } from "./first-passes/entity-pass";
import type { PassDeps, PassRunner } from "./pass-frame/pass-deps";
import type { PassResult } from "./pass-frame/pass-result";
import { runDeconP5BookReading } from "./reports/book-reading";
import { runDeconP5ChapterReview } from "./reports/chapter-review";
import { runDeconP5SceneAnnotation } from "./reports/scene-annotation";
import { runDeconP4Style } from "./style/style-pass";

/** By pass. A job that comes to a pass without a runner fails there. */
export interface PassRunners {
  /** The names that the book uses. */
  p1a?: PassRunner;
  /** What each chapter tells. */
  p1b?: PassRunner;
  /** Which names are one person or thing. */
  p1c?: PassRunner;
  /** What holds in the world of the book. */
  p2?: PassRunner;
  /** What keeps readers reading, chapter by chapter. */
  p3a?: PassRunner;
  /** The arcs of the book, and its figures. */
  p3b?: PassRunner;
  /** How the book does it, for each craft dimension that the author chose. */
  p4?(jobId: string, deps: PassDeps, dimension: string): Promise<PassResult>;
  "p4:style"?: PassRunner;
  "p5:book_reading"?: PassRunner;
  "p5:chapter_review"?: PassRunner;
  "p5:scene_annotation"?: PassRunner;
  /** Craft cards of what was found. */
  p6?: PassRunner;
}

export const passRunners: PassRunners = {
  p1a: runDeconP1a,
  p1b: runDeconP1b,
  p1c: runDeconP1c,
  p2: runDeconP2,
  p3a: runDeconP3a,
  p3b: runDeconP3b,
  p4: runDeconP4Craft,
  "p4:style": runDeconP4Style,
  p6: runDeconP6,
  "p5:book_reading": runDeconP5BookReading,
  "p5:chapter_review": runDeconP5ChapterReview,
  "p5:scene_annotation": runDeconP5SceneAnnotation,
};
