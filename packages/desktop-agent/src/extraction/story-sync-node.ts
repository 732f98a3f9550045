/*
 * Asks a model which stored story fields a finished chapter changes, and returns the proposed
 * patches as an artifact. The draft and ids are taken from the run's artifacts; each attempt then
 * builds a prompt from the stored plan, calls the model, and parses and filters the reply. A
 * failed attempt yields undefined and leads to the next, until an empty result marked unread is
 * returned. An abort is the one failure passed on from an attempt. The field versions shown to the
 * model also go to the parser, so both work from the same reading of the plan.
 */
import {
  buildStorySyncMessages,
  errorMessage,
  estimateTextTokens,
  type FieldPatchEntry,
  isAbortError,
  parseStorySyncResponse,
  recordOf,
  STORY_SYNC_SYSTEM_PROMPT,
  type StorySyncContext,
  textIn,
} from "@tessary/shared-contracts";
import { DRAFT_KEY, resolveEpisodeId } from "../chapter-chain/artifact-keys";
import { callModel, type JsonCallDependencies, MAX_ATTEMPTS, promptMessage } from "../chapter-chain/ask-for-json";
import type { ChainNode, NodeContract, RunSnapshot } from "../contracts/chapter-chain";
import { logger } from "../runs/logger";
import { promptRoom } from "./promise-materials";
import { readStoredPlan, storySyncContexts } from "./story-sync-context";

const STATE_KEY = "story.sync";

const CONTRACT: NodeContract = {
  nodeId: "story-sync-agent",
  displayName: "Story Sync Agent",
  inputSchemaName: "storySyncInput",
  outputSchemaName: "storySyncOutput",
  requiredArtifactKeys: [DRAFT_KEY],
  producedArtifactKeys: [STATE_KEY],
  sideEffects: ["apply_patch"],
};

interface StorySyncProposals {
  runId: string;
  /**
   * Empty when there is no draft, or when neither the draft nor the episode gives an id.
   */
  chapterId: string;
  summary: string;
  patches: FieldPatchEntry[];
  /** The model gave no reply that could be read. */
  unread?: true;
}

export interface StorySyncNodeDependencies {
  /**
   * Without it the node returns no patches and leaves unread unset, since no model was asked.
   */
  llm?: JsonCallDependencies;
  projectPath?: string;
}

/** Proposes what the accepted chapter adds to the story's settings. Writes nothing, and never ends the chain. */
export function createStorySyncNode(dependencies: StorySyncNodeDependencies = {}): ChainNode {
  return {
    contract: CONTRACT,
    run: async ({ run }) => ({ stateKey: STATE_KEY, artifact: await propose(run, dependencies) }),
  };
}

/**
 * chapterId labels the proposals, while episodeId finds the chapter's place in the plan. They can
 * differ, as a draft may bring its own chapterId.
 */
interface WrittenChapter {
  runId: string;
  chapterId: string;
  episodeId: string | undefined;
  text: string;
}

async function propose(
  { runId, artifacts }: RunSnapshot,
  { llm, projectPath }: StorySyncNodeDependencies,
): Promise<StorySyncProposals> {
  const draft = recordOf(artifacts[DRAFT_KEY]);
  if (!draft) return { runId, chapterId: "", summary: "skip: no draft.initial", patches: [] };
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  // Writers are not told the chapter's id, and a proposal has to name what it was read from.
  const chapterId = textIn(draft.chapterId) || (episodeId ?? "");
  // content is read only when text is null or undefined; an empty text does not fall through to
  // it.
  const chapter = { runId, chapterId, episodeId, text: textIn(draft.text ?? draft.content) };
  const nothing = { runId, chapterId, summary: "0 patches from rules", patches: [] };
  if (!llm) return nothing;
  // Unreadable replies and failed calls both use up an attempt. Each attempt reads the project
  // again and rebuilds the prompt.
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    const proposals = await askModel(chapter, llm, projectPath);
    if (proposals) return proposals;
  }
  return { ...nothing, unread: true };
}

/** Undefined when no model could be asked or understood. */
async function askModel(
  chapter: WrittenChapter,
  llm: JsonCallDependencies,
  projectPath: string | undefined,
): Promise<StorySyncProposals | undefined> {
  const { runId, chapterId } = chapter;
  try {
    // Inside the try, so that a failure while building the prompt costs an attempt instead of
    // ending the chain.
    const { prompt, fieldVersions } = await buildPrompt(chapter, llm, projectPath);
    const { content } = await callModel(llm, STORY_SYNC_SYSTEM_PROMPT, [promptMessage(prompt)]);
    const reply = parseStorySyncResponse(content, { runId, chapterId, fieldVersions });
    if (!reply.ok) {
      const { reason } = reply;
      logger.warn({ runId, reason }, "story-sync: LLM parse failed → rules fallback (empty)");
      return undefined;
    }
    const { summary, patches } = reply.payload;
    // Patches for this field are dropped even when they parse; the warning below names the node
    // that handles it. The others keep their order.
    const kept = patches.filter(({ field }) => field !== "promise_registry");
    const dropped = patches.length - kept.length;
    if (dropped > 0) {
      logger.warn(
        { runId, dropped },
        "story-sync: dropped promise_registry patches (CR-E7 防线——读者债走 promise-emergence-node)",
      );
    }
    return { runId, chapterId, summary, patches: kept };
  } catch (error) {
    // Swallowing an abort would let the loop ask the model again after the run was stopped.
    if (isAbortError(error)) throw error;
    const err = errorMessage(error);
    logger.warn({ runId, err }, "story-sync: LLM extraction failed → rules fallback (empty, chain continues)");
    return undefined;
  }
}

/** With as much of the plan as the smallest windows hold. */
async function buildPrompt(
  { runId, chapterId, episodeId, text }: WrittenChapter,
  llm: JsonCallDependencies,
  projectPath: string | undefined,
) {
  const candidate = { content: text, chapterId };
  const write = (context: StorySyncContext) => {
    const messages = buildStorySyncMessages({ runId, chapterId, candidate, context });
    // The system message is left out because it is passed to the model separately, and its tokens
    // are taken off the room below.
    return messages.flatMap(({ role, content }) => (role === "system" ? [] : [content])).join("\n");
  };
  const project = await readStoredPlan(projectPath);
  const room = promptRoom(llm) - estimateTextTokens(STORY_SYNC_SYSTEM_PROMPT);
  let fitting = { prompt: "", fieldVersions: {} };
  // Without a plan there is one bare context. Otherwise the contexts come largest first, and the
  // loop stops at the first that fits.
  for (const context of project ? storySyncContexts(project, { episodeId, text }) : [{ fieldVersions: {} }]) {
    // Assigned before the size check, so if even the brief context is too large, that last one is
    // still sent. The versions always belong to the prompt they are returned with.
    fitting = { prompt: write(context), fieldVersions: context.fieldVersions ?? {} };
    if (estimateTextTokens(fitting.prompt) <= room) break;
  }
  return fitting;
}
