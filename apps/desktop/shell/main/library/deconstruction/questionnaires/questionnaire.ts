import { DECON_DIMENSIONS } from "@tessary/shared-contracts";

/** The questions that one dimension asks of a chapter, an arc or the book. */
export interface DeconQuestionnaire {
  /** Dimension id. */
  dim: string;
  /** Tells the faces of a dimension apart, in Chinese. */
  face: string;
  /** One line: what is looked at. */
  purpose: string;
  /** One line: how to read the input. */
  usage: string;
  questions: readonly string[];
  /** Rendered vocabularies, in the order shown. */
  vocabTables: readonly string[];
}

/** One dimension's sheet in a table of sheets that share what is left out here. */
export type QuestionSheet = Pick<DeconQuestionnaire, "purpose" | "questions" | "vocabTables"> &
  Partial<Pick<DeconQuestionnaire, "face" | "usage">>;

/** The id itself when the catalogue does not hold it. */
export function dimensionLabel(dim: string): string {
  return DECON_DIMENSIONS.find(({ id }) => id === dim)?.label ?? dim;
}

export function assembleQuestionnaire(parts: DeconQuestionnaire): string {
  return [
    `【分析任务：${dimensionLabel(parts.dim)}（${parts.face}）】`,
    parts.purpose,
    parts.usage,
    "带着下面的问题读材料。答得实的才写成结论，材料里看不到的跳过：",
    ...parts.questions.map((question) => `- ${question}`),
    "",
    ...parts.vocabTables,
  ].join("\n");
}
