/*
 * Applies register, supersede and drop actions to a list of story decisions. Each action works on
 * the list its predecessor returned, and a returned string instead of a list means refusal and
 * ends the batch. The helpers build new arrays and objects, so the stored decisions stay untouched
 * when a later action fails. Successors that point nowhere are looked for once at the end and give
 * warnings, not a refusal.
 */
import { givenFields } from "../record-rules/given-fields";
import { findDanglingSuperseded } from "./decision-queries";
import {
  assertTransition,
  type StoryDecision,
  type StoryDecisionAction,
  type StoryDecisionDraft,
} from "./story-decisions";

export interface DecisionActionOptions {
  /** The time stamped on new decisions. */
  nowISO: string;
  /** Allows changes to decisions that the author took personally. */
  force?: boolean;
}

export type DecisionActionsResult =
  | { ok: true; next: StoryDecision[]; warnings: string[] }
  | { ok: false; error: string };

/** Applies a batch whole or not at all: the first refused action ends it with its reason. */
export function applyDecisionActions(
  stored: readonly StoryDecision[] | undefined,
  actions: readonly StoryDecisionAction[],
  options: DecisionActionOptions,
): DecisionActionsResult {
  // The copy gives the caller an array of its own even when there are no actions.
  let next = [...(stored ?? [])];
  for (const action of actions) {
    const outcome = applyAction(next, action, options);
    if (typeof outcome === "string") return { ok: false, error: outcome };
    next = outcome;
  }
  // Checked after the whole batch, so the warnings describe the final list and not a state between
  // two actions.
  const warnings = findDanglingSuperseded(next).map(
    ({ id, supersededBy }) => `决策 '${id}' 的 supersededBy '${supersededBy}' 悬空（指向不存在的决策 id）`,
  );
  return { ok: true, next, warnings };
}

/** The decisions after one action, or the reason why it is refused. */
type ActionOutcome = StoryDecision[] | string;

function applyAction(
  decisions: StoryDecision[],
  action: StoryDecisionAction,
  options: DecisionActionOptions,
): ActionOutcome {
  switch (action.op) {
    case "register":
      return register(decisions, action.decision, options);
    case "supersede":
      return supersede(decisions, action.oldId, action.decision, options);
    case "drop":
      return drop(decisions, action.id, action.reason, options);
  }
}

function register(
  decisions: StoryDecision[],
  draft: StoryDecisionDraft,
  { nowISO, force }: DecisionActionOptions,
): ActionOutcome {
  const { id, status } = draft;
  if (!startsAlive(draft)) return `register 决策 status 须 open|decided，收到 '${status}'（id=${id}）`;

  const at = decisions.findIndex((decision) => decision.id === id);
  const stored = decisions[at];
  // This must come before `with(at, ...)`: for an unknown id `at` is -1, which `with` would take
  // as the last decision.
  if (!stored) return [...decisions, { ...draft, createdAt: nowISO }];

  if (isProtected(stored, force)) return `决策 '${id}' 是作者拍板（source:'user'）--改写须显式 force`;
  if (!assertTransition(stored.status, status)) {
    return `决策 '${id}' 不允许 ${stored.status}->${status}（编辑走 supersede，重议走 supersede+新 open）`;
  }
  return decisions.with(at, registeredAgain(stored, draft));
}

/** The draft laid over the stored decision, whose history (time, successor, drop) is not the draft's to write. */
function registeredAgain(stored: StoryDecision, draft: StoryDecisionDraft): StoryDecision {
  // These two are taken out so that the stored values survive the spread below. An empty
  // `alternatives` likewise keeps the stored list: `["a"]` restated as `[]` stays `["a"]`.
  const { supersededBy, dropReason, ...restated } = draft;
  return {
    ...stored,
    ...givenFields(restated),
    alternatives: draft.alternatives.length > 0 ? draft.alternatives : stored.alternatives,
    createdAt: stored.createdAt,
  };
}

function supersede(
  decisions: StoryDecision[],
  oldId: string,
  draft: StoryDecisionDraft,
  { nowISO, force }: DecisionActionOptions,
): ActionOutcome {
  const { id, status } = draft;
  const at = decisions.findIndex((decision) => decision.id === oldId);
  const old = decisions[at];
  if (!old) return `supersede 目标 '${oldId}' 不存在`;
  if (isProtected(old, force)) return `决策 '${oldId}' 是作者拍板（source:'user'）--取代须显式 force`;
  if (!assertTransition(old.status, "superseded")) {
    return `决策 '${oldId}'（${old.status}）不可再 superseded（终态不可抹，再决策 register 新 id）`;
  }
  if (!startsAlive(draft)) return `supersede 新决策 status 须 open|decided，收到 '${status}'（id=${id}）`;
  // The next check would refuse this id as well, since the old decision is in the list, but with a
  // less exact reason.
  if (id === oldId) return `supersede 新决策 id 不得等于 oldId（'${id}'）--取代者是新决策`;
  if (decisions.some((decision) => decision.id === id)) return `supersede 新决策 id '${id}' 已存在--id 须唯一`;

  // Both halves go into one new array, so the old decision never names a successor that was not
  // added with it. The old one keeps its place and the new one goes to the end.
  return [...decisions.with(at, { ...old, status: "superseded", supersededBy: id }), { ...draft, createdAt: nowISO }];
}

/**
 * The decision stays in the list with its reason, so its id remains taken for later `supersede`
 * drafts.
 */
function drop(decisions: StoryDecision[], id: string, reason: string, { force }: DecisionActionOptions): ActionOutcome {
  const at = decisions.findIndex((decision) => decision.id === id);
  const stored = decisions[at];
  if (!stored) return `drop 目标 '${id}' 不存在`;
  if (isProtected(stored, force)) return `决策 '${id}' 是作者拍板（source:'user'）--放弃须显式 force`;
  if (!assertTransition(stored.status, "dropped")) return `决策 '${id}'（${stored.status}）不可再 dropped（终态）`;

  return decisions.with(at, { ...stored, status: "dropped", dropReason: reason });
}

function startsAlive(draft: StoryDecisionDraft): boolean {
  return draft.status === "open" || draft.status === "decided";
}

/**
 * The stored source counts, not the draft's. `force` lifts this check alone; the status rules
 * still apply.
 */
function isProtected(stored: StoryDecision, force = false): boolean {
  return stored.source === "user" && !force;
}
