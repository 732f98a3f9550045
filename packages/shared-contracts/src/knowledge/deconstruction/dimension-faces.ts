import type { DeconCraftDimensionId } from "./dimensions";

/** What one set of craft questions is asked about. */
export type DeconP4Granularity = "chapter" | "arc";

const FACES: Record<DeconCraftDimensionId, readonly DeconP4Granularity[]> = {
  huoke: ["chapter"],
  qidaigan: ["chapter", "arc"],
  jiegou: ["arc"],
  renshe: ["arc"],
  shijieguan: ["arc"],
  qingxu: ["chapter", "arc"],
  wenbi: ["chapter"],
  zaogeng: ["chapter", "arc"],
  xinxicha: ["chapter", "arc"],
  shijian: ["chapter", "arc"],
  fubi: ["arc"],
  duizhao: ["arc"],
};

/** By craft dimension, chapters before arcs. A dimension that is missing here, such as "style", has no craft questions. */
export const DECON_P4_GRANULARITY: Readonly<Partial<Record<string, readonly DeconP4Granularity[]>>> = FACES;

export const DECON_HUOKE_CHAPTER_WINDOW = 12;

/** How many chapters of a book a dimension reads. Only the first ones decide whether a reader stays. */
export const deconChaptersRead = (dimension: string, chapterCount: number): number =>
  dimension === "huoke" ? Math.min(DECON_HUOKE_CHAPTER_WINDOW, chapterCount) : chapterCount;
