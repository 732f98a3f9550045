import type { DeconCraftDimensionId } from "@tessary/shared-contracts";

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
