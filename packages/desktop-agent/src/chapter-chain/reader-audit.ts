/*
 * Has a model review the chapter draft and stores its verdict and findings. buildReaderAuditVars
 * gathers the prompt's variables from the run's artifacts, narrows long-novel data to what bears
 * on the chapter and adds measurements of prose and pacing; askForJson sends them, and
 * reviewOutputSchema reads the reply. Failures are absorbed on the way: a measurement that throws
 * gives an empty result, an unusable finding is dropped, and when no attempt yields a review, an
 * artifact with the verdict "escalate" takes its place, which isUnreviewed recognises by its
 * reason.
 */
import {
  BREATH_THRESHOLD,
  computeL1SignalReport,
  computePacingBreathHotspot,
  errorMessage,
  givenFields,
  type L1SignalInput,
  type L1SignalReport,
  type PacingBreathSignal,
  REVIEW_ATTRIBUTION_VALUES,
  recordOf,
  recordsIn,
  type SceneSelection,
  textsIn,
  validItems,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { ChainNode, NodeContract, RunSnapshot } from "../contracts/chapter-chain";
import { extractJson } from "../model-calls/extract-json";
import { logger } from "../runs/logger";
import { DRAFT_KEY, NEXT_OPENING_KEY, PREVIOUS_ENDING_KEY, REVIEW_KEY, resolveEpisodeId } from "./artifact-keys";
import { askForJson, type JsonCallDependencies, MAX_ATTEMPTS } from "./ask-for-json";
import { filterPromiseRegistryForChapter } from "./brief/promise-tasks";
import { selectDecided } from "./decided-decisions";
import { castCardsForPrompt } from "./draft/cast-cards";
import { emotionCurveForPrompt } from "./emotion-curve-for-prompt";
import { projectLintReportForL2 } from "./lint-findings";
import {
  chapterScenesForPrompt,
  episodePlanForPrompt,
  isValidPromiseRegistry,
  readSceneGraph,
} from "./story-artifacts";
import { isPosTaggerAvailable } from "./word-tagger";

/**
 * `satisfies` checks the shape against NodeContract, while `as const` keeps the exact texts as
 * types.
 */
export const READER_AUDIT_CONTRACT = {
  nodeId: "multi-review-agent",
  displayName: "Reader-Audit Node",
  inputSchemaName: "reviewInput",
  outputSchemaName: "reviewOutputSchema",
  requiredArtifactKeys: [DRAFT_KEY, "scene_graph", "chapter_brief"],
  producedArtifactKeys: [REVIEW_KEY],
  sideEffects: ["call_model"],
} as const satisfies NodeContract;

const { nodeId } = READER_AUDIT_CONTRACT;

/** A long novel gathers thousands, most of them about chapters that are long written. */
const MAX_PRESENCE_SIGNALS = 50;

/**
 * A bad severity, location, attribution or source is replaced and the finding stays: "critical"
 * becomes "warn". An empty quote, a missing explanation or a subClass that is no string fails the
 * finding as a whole, and validItems leaves it out.
 */
const reviewFindingSchema = z
  .object({
    /** For a finding of the lint report the id of its rule. */
    subClass: z.string().optional(),
    severity: z.enum(["block", "warn", "info"]).catch("warn"),
    /** From the draft: revisions look for it there. */
    quote: z.string().min(1),
    location: z.string().catch(""),
    explanation: z.string(),
    attribution: z.enum(REVIEW_ATTRIBUTION_VALUES).optional().catch(undefined),
    /** "lint": the reviewer confirms an entry of the lint report. */
    source: z.enum(["lint", "agent"]).optional().catch(undefined),
  })
  .transform(givenFields);

/**
 * Missing dimensions or reasons become empty lists, but verdict and summary must be strings, or
 * the parse throws and the attempt has failed. The verdict is not compared with a list of known
 * words.
 */
export const reviewOutputSchema = z.object({
  verdict: z.string(),
  summary: z.string(),
  dimensions: z
    .array(
      z.object({
        name: z.string(),
        // One finding that cannot be used takes no others with it.
        findings: z.unknown().transform((findings) => validItems(reviewFindingSchema, findings)),
      }),
    )
    .default([]),
  reasons: z.array(z.string()).default([]),
});
export type ReviewOutput = z.infer<typeof reviewOutputSchema>;

/**
 * Both tools are optional; the prose is measured without those that are absent.
 */
export interface ReaderAuditDependencies extends JsonCallDependencies {
  tagChinese?: NonNullable<L1SignalInput["deps"]>["tagChinese"];
  compress?: NonNullable<L1SignalInput["deps"]>["compress"];
}

/** Reads the draft as a demanding reader would. A review that cannot be had asks for the author and never stops the run. */
export function createReaderAuditNode(dependencies: ReaderAuditDependencies): ChainNode {
  return {
    contract: READER_AUDIT_CONTRACT,
    async run({ run }) {
      const answer = await askForJson(dependencies, {
        nodeId,
        role: nodeId,
        variables: buildReaderAuditVars(run, dependencies),
        parse: (content) => reviewOutputSchema.parse(JSON.parse(extractJson(content))),
        subject: "createReaderAuditNode.run",
      });
      // The fallback goes under the same key and has the same shape as a real review, so a failed
      // audit still leaves a readable one.
      return { stateKey: REVIEW_KEY, artifact: answer.ok ? answer.reply : unreviewed(answer.error) };
    },
  };
}

/**
 * Written by unreviewed and looked up by isUnreviewed. It is stored with the run's artifacts, so
 * after a change of this text older stored reviews would no longer be recognised.
 */
const UNREVIEWED = "reader-audit-parse-failure";

/** Whether the run's draft was to be reviewed and no model could. */
export const isUnreviewed = ({ artifacts }: Pick<RunSnapshot, "artifacts">): boolean =>
  textsIn(recordOf(artifacts[REVIEW_KEY])?.reasons).includes(UNREVIEWED);

function unreviewed(error: string): ReviewOutput {
  logger.error({ nodeId, err: error }, "createReaderAuditNode.run: all attempts failed → the author decides");
  return {
    verdict: "escalate",
    summary: `Reader-Audit 解析失败，需人工介入（${MAX_ATTEMPTS} 次尝试均失败：${error}）`,
    dimensions: [],
    reasons: [UNREVIEWED],
  };
}

/**
 * The keys returned here must match the placeholders of the agent's prompt one for one, which a
 * test compares; a new variable needs its place in the prompt too. All keys are there even when
 * the run has no artifacts yet.
 */
export function buildReaderAuditVars(
  { artifacts }: Pick<RunSnapshot, "artifacts">,
  tools: Pick<ReaderAuditDependencies, "tagChinese" | "compress"> = {},
) {
  const text = recordOf(artifacts[DRAFT_KEY])?.text;
  const draftText = typeof text === "string" ? text : "";
  const sceneGraph = readSceneGraph(artifacts.scene_graph);
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  const scenes = chapterScenesForPrompt(artifacts);
  // A registry of the wrong shape counts as none.
  const promises = isValidPromiseRegistry(artifacts.promise_registry) ? artifacts.promise_registry : undefined;
  const sceneIds = new Set(scenes.map(({ id }) => id));
  const briefIntent = JSON.stringify(artifacts.chapter_brief ?? {});
  const { signals, hotspots } = measureProse({ draftText, sceneGraph, episodeId }, tools);
  const worldState = jsonOrEmpty(artifacts.world_state_snapshot);
  // The check for undefined is needed because an absent snapshot is serialised to a text as well,
  // and a brief may well contain that text by chance. The variable would then point to a state
  // that the brief does not tell.
  const isInBrief = artifacts.world_state_snapshot !== undefined && briefIntent.includes(worldState);
  // Signals that are not flagged stay out of the prompt; the hotspots go in whole.
  return {
    draftText,
    l1Hotspots: JSON.stringify({ signals: signals.filter(({ flagged }) => flagged), hotspots }),
    episodePlan: episodePlanForPrompt(artifacts),
    castCards: castCardsForPrompt({ artifacts }),
    storyPlan: JSON.stringify(scenes),
    previousEnding: String(artifacts[PREVIOUS_ENDING_KEY] ?? ""),
    nextOpening: String(artifacts[NEXT_OPENING_KEY] ?? ""),
    briefIntent,
    // The brief tells it too, unless it had to be shortened.
    worldStateContext: isInBrief ? "就是任务卡里第一场的 stateAtT" : worldState,
    promiseLedger: JSON.stringify(filterPromiseRegistryForChapter(promises, episodeId, sceneIds)),
    cognitionContext: jsonOrEmpty(artifacts.cognition_snapshot),
    presenceContext: jsonOrEmpty(latestPresenceSignals(artifacts.presence_signal)),
    emotionCurve: emotionCurveForPrompt(artifacts),
    pacingBreath: JSON.stringify(measurePacing(scenes)),
    genreContract: jsonOrEmpty(artifacts.genreContract),
    decidedDecisions: JSON.stringify(selectDecided(artifacts)),
    researchBrief: jsonOrEmpty(recordOf(artifacts.research_brief)?.brief),
    lintReport: jsonOrEmpty(projectLintReportForL2(artifacts.lint_report)),
  };
}

function jsonOrEmpty(value: unknown): string {
  // JSON.stringify(undefined) returns undefined and not a string, hence the fallback for null and
  // undefined.
  return JSON.stringify(value ?? "");
}

function measureProse(
  input: L1SignalInput,
  { tagChinese, compress }: Pick<ReaderAuditDependencies, "tagChinese" | "compress">,
): L1SignalReport {
  try {
    // Having the function is not enough: the tagger behind it must be available too. Otherwise the
    // key is left out and the measurement runs without word classes.
    const deps = givenFields({ tagChinese: tagChinese && isPosTaggerAvailable() ? tagChinese : undefined, compress });
    return computeL1SignalReport({ ...input, deps });
  } catch (error) {
    logger.warn(
      { nodeId, err: errorMessage(error) },
      "createReaderAuditNode.run: L1 compute threw → degrade to empty report, continue to L2",
    );
    return { signals: [], hotspots: [] };
  }
}

function measurePacing(scenes: readonly SceneSelection[]): PacingBreathSignal {
  try {
    // The measure counts intense scenes in a row, so it depends on their order. toSorted returns a
    // new array, and the one that also becomes storyPlan keeps its order.
    return computePacingBreathHotspot(scenes.toSorted(byReadingOrder));
  } catch (error) {
    logger.warn(
      { nodeId, err: errorMessage(error) },
      "createReaderAuditNode.run: computePacingBreathHotspot threw → degrade to empty signal, continue to L2",
    );
    // Here `breached: false` means that nothing was measured; the note tells it apart from a real
    // result without a breach.
    return {
      breached: false,
      maxConsecutiveIntense: 0,
      threshold: BREATH_THRESHOLD,
      intenseRuns: [],
      note: "compute-failed",
    };
  }
}

/** A scene graph lists its scenes in the order in which they were added. */
function byReadingOrder({ presentationOrder: a }: SceneSelection, { presentationOrder: b }: SceneSelection): number {
  // The chapter decides first and the position within it breaks ties: chapter 1, position 9 comes
  // before chapter 2, position 1.
  return a.chapter - b.chapter || a.pos - b.pos;
}

function latestPresenceSignals(raw: unknown): unknown {
  // Up to 50 signals pass as they are, in their stored order; sorting happens only when some have
  // to go.
  if (!Array.isArray(raw) || raw.length <= MAX_PRESENCE_SIGNALS) return raw;
  // Sorted by ascending story time, the latest stand at the end, where the negative slice takes
  // them: of 80 signals with the times 0 to 79, those from 30 on remain.
  return recordsIn(raw)
    .sort((a, b) => Number(a.storyTime) - Number(b.storyTime))
    .slice(-MAX_PRESENCE_SIGNALS);
}
