/*
 * Checks where a run begins and which artifacts it takes along, by calling `prepareChainStart`
 * with hand-made stored runs. The table covers resuming and the kinds of redo; the tests after it
 * cover notes on a plan, a suspended writer and a missing or unusable record. No chain is run: the
 * completed nodes and the artifacts returned are the whole result.
 */
import { beforeAll, expect, it } from "vitest";
import { collectRecompileHints } from "../chapter-chain/brief/recompile-hints";
import type { ChainRunOptions, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { prepareChainStart } from "./chain-start";

beforeAll(() => {
  logger.level = "silent";
});

/**
 * `prepareChainStart` needs only this one method of a chain. Dropping `research_brief` matters to
 * the suspended-writer test below.
 */
const chain = {
  applyEditedDraft: ({ research_brief: _, ...artifacts }: object & { research_brief?: unknown }, text: string) => ({
    ...artifacts,
    "draft.initial": { text },
  }),
};
const brief = "brief-compiler-node";
const writer = "draft-writer-agent";
const guard = "revision-guard-agent";
const judge = "route-agent";
const revisionIntent = { instruction: "收紧对话" } as never;

/**
 * Leftovers that would steer a new text. A plain resume keeps them all, while a redo drops them,
 * except for the draft and, when a guard is overridden, the old intent.
 */
const leftFromEarlierLaps = {
  "draft.initial": { text: "初稿" },
  "review.latest": { verdict: "revise" },
  revision_intent: { instruction: "旧指令" },
  revision_guard_override: "force-accept",
  optimizer_failed: true,
};
/**
 * The default artifacts are one object shared by all cases, so a start that changed its input
 * would spoil the cases after it.
 */
const storedRun = (artifacts: Record<string, unknown> = leftFromEarlierLaps) =>
  ({ completedNodes: [brief, writer, guard, judge], pendingNodes: [] as string[], artifacts }) as RunSnapshot;
/**
 * `fresh` turns up in a result only if the stored run was not used.
 */
const start = (options: ChainRunOptions, run?: RunSnapshot) => prepareChainStart(chain, options, { fresh: true }, run);

// The judge stays listed even where earlier nodes are taken out, as only the first gap decides
// where work resumes. With a revision intent the guard goes too, though the redo names only the
// writer.
it.each<[string, ChainRunOptions, string[], object]>([
  ["a pause is gone on from", { resume: { fromSnapshot: true } }, [brief, writer, guard, judge], leftFromEarlierLaps],
  [
    "the text is written again after feedback",
    { resume: { fromSnapshot: true, redoFrom: writer }, redo: { nodeId: writer, feedback: "再慢一点" } },
    [brief, guard, judge],
    { "draft.initial": { text: "初稿" }, revision_feedback: "再慢一点" },
  ],
  [
    "a passage is revised",
    { redo: { nodeId: writer, revisionIntent } },
    [brief, judge],
    { "draft.initial": { text: "初稿" }, revision_intent: revisionIntent },
  ],
  [
    "the held passage is let through",
    { redo: { nodeId: guard, guardOverride: "force-accept" } },
    [brief, writer, judge],
    {
      "draft.initial": { text: "初稿" },
      revision_intent: { instruction: "旧指令" },
      revision_guard_override: "force-accept",
    },
  ],
  [
    "the author's own text takes the draft's place",
    { resume: { fromSnapshot: true, editedDraft: "改稿" } },
    [brief, writer, guard, judge],
    { ...leftFromEarlierLaps, "draft.initial": { text: "改稿" } },
  ],
])("keeps of a stored run what still holds when %s", (_case, options, completedNodes, artifacts) => {
  const run = storedRun();
  const before = structuredClone(run);
  expect(start(options, run)).toEqual({ completedNodes, artifacts });
  // The stored run must stay as it was, because the runner may put it back when a redo fails.
  expect(run).toEqual(before);
});

it("puts the author's notes on a plan before the next one, as a fault that has to go", () => {
  // A soft finding, there to show that earlier findings survive behind the author's hard one.
  const finding = { dimension: "pacing", severity: "soft", grounding: "plotPoints", note: "太挤" };
  const run = storedRun({ plan_review: { verdict: "pass", summary: "能写", findings: [finding] } });
  const { artifacts, completedNodes } = start({ redo: { nodeId: brief, feedback: "换成雨夜" } }, run);
  expect(completedNodes).not.toContain(brief);
  expect(artifacts).toEqual({
    plan_review: expect.objectContaining({
      verdict: "revise",
      findings: [expect.objectContaining({ severity: "hard", note: "换成雨夜" }), finding],
    }),
  });
  // One hint comes out of two findings: the author's note gets through to the planner, the soft
  // one does not.
  expect(collectRecompileHints(artifacts.plan_review)).toMatchObject([{ note: "换成雨夜" }]);
});

it("lets a suspended writer research and write again", () => {
  const suspended = storedRun({ research_brief: { topics: ["夜禁"], suspended: { reason: "缺资料" } } });
  const artifacts = { research_brief: { topics: ["夜禁"] } };
  const goOn: ChainRunOptions = { resume: { fromSnapshot: true } };
  expect(start(goOn, suspended)).toEqual({ completedNodes: [brief, guard, judge], artifacts });
  // A redo of the writer has already taken it out of the list, so both ways lead to the same
  // start.
  expect(start({ redo: { nodeId: writer } }, suspended)).toEqual({ completedNodes: [brief, guard, judge], artifacts });
  const edited = { resume: { fromSnapshot: true, editedDraft: "自己写的" } };
  // The author's own text replaces the missing one, and the suspension went with the research
  // brief, so the writer counts as done.
  expect(start(edited, suspended).completedNodes).toContain(writer);
});

it("begins at the head without a usable stored run, and takes only the feedback along", () => {
  const redo = { nodeId: writer, feedback: "再慢一点", revisionIntent, guardOverride: "force-accept" } as const;
  // Without a stored draft there is no passage for the intent or the override to apply to, so both
  // are dropped.
  const fromHead = { artifacts: { fresh: true, revision_feedback: "再慢一点" }, completedNodes: undefined };
  expect(start({ redo })).toEqual(fromHead);
  // Artifacts without a list of completed nodes do not make a usable run.
  expect(start({ redo }, { artifacts: {} } as RunSnapshot)).toEqual(fromHead);
  // A good record is ignored as long as the options ask for neither a resume nor a redo.
  expect(start({}, storedRun())).toEqual({ artifacts: { fresh: true }, completedNodes: undefined });
});
