import type { TaskModelSlot } from "@tessary/shared-contracts";

/** The kinds of work that can have a model of their own, in the order of the page. */
export const TASK_MODEL_SLOT_DEFS: readonly { slot: TaskModelSlot; labelKey: string; descriptionKey: string }[] = [
  {
    slot: "writer-selfcheck",
    labelKey: "settings.taskSlotWriterSelfcheck",
    descriptionKey: "settings.taskSlotWriterSelfcheckDesc",
  },
  {
    slot: "writer-draft",
    labelKey: "settings.taskSlotWriterDraft",
    descriptionKey: "settings.taskSlotWriterDraftDesc",
  },
  {
    slot: "review-judge",
    labelKey: "settings.taskSlotReviewJudge",
    descriptionKey: "settings.taskSlotReviewJudgeDesc",
  },
  {
    slot: "plan-review",
    labelKey: "settings.taskSlotPlanReview",
    descriptionKey: "settings.taskSlotPlanReviewDesc",
  },
  {
    slot: "multi-review",
    labelKey: "settings.taskSlotMultiReview",
    descriptionKey: "settings.taskSlotMultiReviewDesc",
  },
  { slot: "route-judge", labelKey: "settings.taskSlotRouteJudge", descriptionKey: "settings.taskSlotRouteJudgeDesc" },
  {
    slot: "revision-guard",
    labelKey: "settings.taskSlotRevisionGuard",
    descriptionKey: "settings.taskSlotRevisionGuardDesc",
  },
  { slot: "extraction", labelKey: "settings.taskSlotExtraction", descriptionKey: "settings.taskSlotExtractionDesc" },
  { slot: "dispatch", labelKey: "settings.taskSlotDispatch", descriptionKey: "settings.taskSlotDispatchDesc" },
  { slot: "dialogue", labelKey: "settings.taskSlotDialogue", descriptionKey: "settings.taskSlotDialogueDesc" },
];
