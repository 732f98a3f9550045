/*
 * Collects what the run knows of a chapter's cast (the writer's declaration, the draft text and
 * the assets planned for its scenes) and sends it to the tool `record_episode_mentions`. The
 * tool's answer is checked field by field and becomes the artifact with the signals. Without an
 * episode nothing is sent. A missing tool, an error or a refusal gives `ok: false` with a reason
 * and an empty list of signals, so the chain can go on.
 */
import {
  type CastDeclaration,
  castDeclarationSchema,
  givenFields,
  isFilledText,
  listOf,
  recordOf,
  scenesOfEpisode,
} from "@tessary/shared-contracts";
import { DRAFT_KEY, resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { readSceneGraph } from "../chapter-chain/story-artifacts";
import type { ChainNode, NodeContract, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { callTool } from "../tools/call-tool";

const STATE_KEY = "mention_signals";

/**
 * The draft and the scene graph are named as required here, yet `record` copes without them: a
 * missing draft is sent as empty text, and a missing plan is left out.
 */
const CONTRACT: NodeContract = {
  nodeId: "mention-ledger-node",
  displayName: "Mention Ledger Node",
  inputSchemaName: "mentionLedgerInput",
  outputSchemaName: "mentionSignals",
  requiredArtifactKeys: [DRAFT_KEY, "scene_graph"],
  producedArtifactKeys: [STATE_KEY],
  sideEffects: ["persist_artifact"],
};

/**
 * Serves both as the type of `synopsis` and as the list its value is checked against, so a new
 * outcome has to be added here alone.
 */
const SYNOPSIS_OUTCOMES = ["applied", "no_declaration", "no_summary_row"] as const;

/**
 * `reason` belongs to a failure, `rowCount`, `synopsis` and `degradedReasons` to a success.
 * `signals` is there in both, so readers can go through it without asking for `ok`.
 */
interface MentionSignals {
  runId: string;
  episodeId: string | null;
  ok: boolean;
  reason?: "no_episodeId" | "tool_not_registered" | "handler_rejected" | "execute_failed";
  rowCount?: number;
  /** As the ledger has found them. */
  signals: unknown[];
  synopsis?: (typeof SYNOPSIS_OUTCOMES)[number];
  degradedReasons?: unknown[];
  summary: string;
}

/** Has the ledger note who appears in the accepted chapter. What the writer declared of it is known here alone. */
export function createMentionLedgerNode(): ChainNode {
  return { contract: CONTRACT, run: async ({ run }) => ({ stateKey: STATE_KEY, artifact: await record(run) }) };
}

async function record({ runId, projectPath, artifacts }: RunSnapshot): Promise<MentionSignals> {
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input) ?? null;
  const skippedResult = (reason: MentionSignals["reason"], summary: string): MentionSignals => ({
    runId,
    episodeId,
    ok: false,
    reason,
    signals: [],
    summary,
  });
  if (episodeId === null) {
    logger.warn("mention-ledger-node: episodeId missing → skip mention ledger (no episode association)");
    return skippedResult("no_episodeId", "skip: no episodeId");
  }

  const text = recordOf(artifacts[DRAFT_KEY])?.text;
  // Fields that are undefined are left out, so the tool can tell "nothing declared" or "nothing
  // planned" from an empty value.
  const parameters = givenFields({
    episodeId,
    declaration: readDeclaration(artifacts.cast_declaration),
    draftText: typeof text === "string" ? text : "",
    plannedAssetRefs: collectPlannedAssetRefs(artifacts.scene_graph, episodeId),
  });
  const { missing, error, metadata } = await callTool("record_episode_mentions", parameters, {
    projectPath,
    warning: "mention-ledger-node: record_episode_mentions failed → degraded (chain continues)",
    details: { episodeId },
  });
  // Comes before the look at the metadata, since an unregistered tool would otherwise pass for one
  // that refused with an unknown reason.
  if (missing) {
    logger.warn(
      { episodeId },
      "mention-ledger-node: record_episode_mentions tool not registered → skip ledger (chain continues)",
    );
    return skippedResult("tool_not_registered", "skip: tool not registered");
  }
  // The reason stays a fixed word and the error text goes into the summary: a throw with "gone"
  // gives "execute_failed" and "degraded: gone".
  if (error !== undefined) return skippedResult("execute_failed", `degraded: ${error}`);
  // An answer without metadata ends here as well, as a refusal with the reason "unknown".
  if (metadata?.ok !== true) {
    const reason = typeof metadata?.reason === "string" ? metadata.reason : "unknown";
    logger.warn(
      { episodeId },
      `mention-ledger-node: record returned ok=false (${reason}) → degraded (chain continues)`,
    );
    return skippedResult("handler_rejected", `degraded: ${reason}`);
  }

  const rowCount = typeof metadata.rowCount === "number" ? metadata.rowCount : 0;
  // Searching the known outcomes turns an unknown value into a typed one. An outcome that is not
  // in the list becomes undefined and is left out of the artifact.
  const synopsis = SYNOPSIS_OUTCOMES.find((outcome) => outcome === metadata.synopsis);
  const degradedReasons = listOf(metadata.degradedReasons);
  // An empty list of degradedReasons is left out too, so the field's presence means that something
  // was in fact degraded.
  return {
    runId,
    episodeId,
    ok: true,
    rowCount,
    signals: listOf(metadata.signals),
    ...(synopsis && { synopsis }),
    ...(degradedReasons.length > 0 && { degradedReasons }),
    summary: `recorded ${episodeId}: ${rowCount} row(s)`,
  };
}

/** A damaged declaration counts as none: the ledger then holds what can be seen without it. */
function readDeclaration(castDeclaration: unknown): CastDeclaration | undefined {
  const declaration = recordOf(castDeclaration)?.declaration;
  // No declaration is an ordinary case and stays silent; the warning below is for one that is
  // there but cannot be read.
  if (declaration === undefined) return undefined;
  // The parsed data is passed on, not the artifact itself: a synopsis with spaces around it
  // arrives trimmed, and a blank one makes the whole declaration fail.
  const { data, error } = castDeclarationSchema.safeParse(declaration);
  // Logs the number of issues and none of the declared text. After a failed parse `data` is
  // undefined, so the return below needs no branch of its own.
  if (error) {
    logger.warn(
      { issues: error.issues.length },
      "mention-ledger-node: cast_declaration.declaration malformed → treat as no declaration (conservative ledger)",
    );
  }
  return data;
}

/** The cards that the plan puts into the chapter's scenes. Undefined when there are none. */
function collectPlannedAssetRefs(sceneGraph: unknown, episodeId: string): string[] | undefined {
  // Also takes in scenes of another episode that are presented in this one, since their cast
  // appears in the chapter as well.
  const scenes = scenesOfEpisode(readSceneGraph(sceneGraph), episodeId);
  // A scene may lack assetRefs, and several may name the same card. The set keeps each once: lin
  // and bridge, then lin and anna, make three.
  const refs = new Set(scenes.flatMap(({ assetRefs = [] }) => assetRefs).filter(isFilledText));
  // Sorted, so that the same plan gives the same parameters whatever the order of its scenes.
  return refs.size > 0 ? [...refs].sort() : undefined;
}
