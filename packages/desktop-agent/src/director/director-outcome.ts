import type {
  AtomicEditCheck,
  AtomicEditProposal,
  EmotionCurve,
  InfoReleaseMap,
  PromiseAction,
  SceneGraphAction,
} from "@tessary/shared-contracts";
import type { FieldPatchEnvelope } from "../tools/field-patch";

/** What the director leaves for whoever has the chapter written. */
export interface DirectorOutcome {
  /** The story's plan with the director's directives for this chapter. */
  infoReleaseMap?: InfoReleaseMap;
  emotionCurve?: EmotionCurve;
  /** Which of the two stand in the project document already. The others are for the author to accept. */
  landedFields: readonly PlannedFieldKey[];
  atomicEdits?: DirectorAtomicEdits;
  storyDecisionPatch?: FieldPatchEnvelope;
  /** What became of the decisions, for the author. */
  decisionNote?: string;
}

export type PlannedFieldKey = "info_release_map" | "emotion_curve";

/** Repairs of the story's structure, and the actions that carry them out. */
export interface DirectorAtomicEdits {
  proposals: AtomicEditProposal[];
  sceneGraphActions: SceneGraphAction[];
  promiseActions: PromiseAction[];
  validation: AtomicEditCheck;
}
