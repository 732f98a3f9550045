/*
 * Turns a chapter card into a draft by leading one model conversation through research, writing
 * and cast declaration. It falls back to a single answer for a passage, when there are no story
 * tools, or when research yields nothing. Results travel two ways: the returned artifact is the
 * draft, an error or a suspension, while research and cast are set directly on the run's
 * artifacts. Two variables shared by the steps of a run hold what the model has delivered so far,
 * so that a failure can still hand over the text. Errors become artifacts under the node's own
 * key; an abort is thrown on.
 */
import { errorMessage, isAbortError, recordOf } from "@tessary/shared-contracts";
import { archiveDraftOnce } from "../../chapter-candidates/draft-archive";
import type { ChainNode, NodeResult, RunSnapshot } from "../../contracts/chapter-chain";
import { loadAgentPrompt, renderTask } from "../../model-calls/agent-prompts";
import { logger } from "../../runs/logger";
import { ToolLoopFuseError } from "../agent-loop/run-agent-loop";
import { resolveEpisodeId } from "../artifact-keys";
import { promptMessage } from "../ask-for-json";
import { type ArchiveIo, FS_ARCHIVE_IO } from "../chapter-archive";
import { parseDraftOutput, readPlainChapter } from "../draft/draft-output";
import { readRevisionIntent } from "../draft/revision-directive";
import { buildDraftWriterVars, createDraftWriterNode, DRAFT_WRITER_CONTRACT } from "../draft/single-shot-writer";
import { castDeclarationPrompt, castDeclarationRetryPrompt, draftRetryPrompt, phase2Prompt } from "./phase-prompts";
import { tryParseCastDeclaration } from "./phases";
import { NOOP_WRITER_VERIFIER, type ResearchVerifier, researchChapter } from "./research-chapter";
import {
  clearStaleCastDeclaration,
  clearStaleSuspension,
  markCastDeclarationDegraded,
  markResearchDegraded,
  openResearchRecord,
  suspensionResult,
} from "./research-record";
import { findToolLack } from "./research-tools";
import { type AskWriter, createAskWriter, streamOf, type WriterModelDependencies } from "./writer-loops";

const { nodeId } = DRAFT_WRITER_CONTRACT;

type WriterPiece = Parameters<NonNullable<WriterModelDependencies["onNodeDelta"]>>[0];

export interface WriterDependencies extends WriterModelDependencies {
  /** Without one the research is taken as it is. */
  verifier?: ResearchVerifier;
  /**
   * The project's files when absent.
   */
  archive?: ArchiveIo;
  /** As an ISO date and time. */
  now?: () => string;
}

/**
 * Writes a chapter: looks up what it needs, has the research checked, writes, and says who is in it. A single passage,
 * and a chapter that cannot be researched, is written in one answer.
 */
export function createWriterNode(given: WriterDependencies): ChainNode {
  /** The answer that is being written, as far as it has come. */
  let begun = { messageId: "", text: "" };
  // The stream is followed just when the caller listens to it; otherwise nothing partial is
  // collected.
  const deps: WriterDependencies = { ...given, ...(given.onNodeDelta && { onNodeDelta: follow }) };
  function follow(piece: WriterPiece) {
    const { messageId, phase, channel, delta } = piece;
    given.onNodeDelta?.(piece);
    if (phase !== "writing" || channel !== "text") return;
    // Pieces of one message are joined, as "灰堆" and "是凉的" become "灰堆是凉的". A new message id starts
    // over, so that a second attempt is not glued to the first.
    begun = { messageId, text: begun.messageId === messageId ? begun.text + delta : delta };
  }
  /** The longest reply of which nothing could be made: what comes after a broken chapter may be an apology. */
  let unreadable = "";
  const parse: typeof parseDraftOutput = (content, run) => {
    // Noted before parsing, because a parse that throws skips the reset below. A reply that can be
    // read clears it.
    if (content.length > unreadable.length) unreadable = content;
    const draft = parseDraftOutput(content, run);
    unreadable = "";
    return draft;
  };
  // Shares the parser and the stream with the long way, so an unreadable reply is kept on either
  // path.
  const inOneAnswer = createDraftWriterNode({ ...deps, onDelta: streamOf("writing", deps) }, parse);
  return {
    contract: DRAFT_WRITER_CONTRACT,
    async run(input) {
      const { run } = input;
      const isPassage = readRevisionIntent(run.artifacts.revision_intent)?.scope !== undefined;
      // With nothing unreadable the result passes as it is. Otherwise the reply itself may be the
      // chapter, in plain prose; failing that, an error result is told where the reply lies. A
      // passage is never taken as prose, since it would stand for the whole chapter.
      const withReply = (result: NodeResult) => {
        if (!unreadable) return result;
        return (!isPassage && readPlainChapter(unreadable)) || besideKeptReply(result, run, unreadable);
      };
      // Both variables outlive a run, so without this reset a failure could hand over text of an
      // earlier chapter.
      unreadable = "";
      begun = { messageId: "", text: "" };
      try {
        const lack = isPassage ? undefined : findToolLack(deps.resolveTool);
        // Returns before anything is cleared, so the run's artifacts stay as they were.
        if (lack && !lack.isTotal) return incompleteTools(lack.missing);

        const where = isPassage ? "passage" : lack ? "no tools" : "research";
        // The author's answer is not lost by this: it is worked out from the suspension in the
        // archive, not from the one in the run.
        clearStaleSuspension(run, where);
        clearStaleCastDeclaration(run, where);
        if (lack) markResearchDegraded(run, "research_tools_unavailable");
        const written = isPassage || lack ? undefined : await writeFromResearch(deps, run, parse);
        // Undefined stands for "not researched", whether it was skipped or came to nothing.
        return withReply(written ?? (await inOneAnswer.run(input)));
      } catch (thrown) {
        // Thrown on, it would take the place of the draft that the run holds.
        if (isAbortError(thrown)) throw thrown;
        const failed = failedRun(thrown);
        // A whole reply goes before a partial stream; the latter counts only when no reply was
        // left unreadable.
        return unreadable ? withReply(failed) : besideKeptReply(failed, run, begun.text);
      }
    },
  };
}

/** Undefined when the research came to nothing. */
async function writeFromResearch(
  deps: WriterDependencies,
  run: RunSnapshot,
  parse: typeof parseDraftOutput,
): Promise<NodeResult | undefined> {
  const { verifier = NOOP_WRITER_VERIFIER, archive = FS_ARCHIVE_IO, now = () => new Date().toISOString() } = deps;
  const { system, userTemplate } = await loadAgentPrompt(nodeId);
  // Made once for all phases, so that they share the opening messages and the token calibration.
  const ask = createAskWriter(deps, {
    systemPrompt: system,
    stablePrefix: [promptMessage(renderTask(userTemplate, buildDraftWriterVars(run)))],
    projectPath: run.projectPath,
  });
  // Opened before the research, since it reads the earlier brief and decision that saving will
  // overwrite.
  const record = await openResearchRecord(run, { archive, now });
  const research = await researchChapter({ run, ask, record, verifier });
  if (research.kind === "suspended") {
    return suspensionResult(nodeId, research.suspension, run.artifacts.research_brief);
  }
  // The marker replaces whatever research artifact there was, and the caller goes on to the single
  // answer.
  if (research.kind === "degraded") {
    markResearchDegraded(run, research.reason);
    return undefined;
  }

  const writing = await ask("writing", {
    firstPrompt: phase2Prompt(research.brief),
    retryPrompt: draftRetryPrompt,
    priorMessages: research.conversation,
    parse: (content) => parse(content, run),
  });
  // The phase has given up without throwing. The caller may still turn this error into a chapter
  // if the reply was plain prose.
  if (!writing.ok) {
    const { kind, lastError } = writing;
    logger.error({ nodeId, kind, err: lastError }, "writer-node: no draft → error artifact");
    return errorResult(`draft-writer 阶段二（写作）失败（${kind}${lastError ? `：${lastError}` : ""}）`);
  }
  // Comes after the draft is secured, and carries on from the messages that contain it.
  await declareCast(ask, run, writing.messages);
  return writing.value;
}

/** The draft stands, whatever becomes of this. */
async function declareCast(
  ask: AskWriter,
  run: RunSnapshot,
  priorMessages: Parameters<AskWriter>[1]["priorMessages"],
): Promise<void> {
  try {
    const declared = await ask("declaration", {
      firstPrompt: castDeclarationPrompt(),
      retryPrompt: castDeclarationRetryPrompt,
      priorMessages,
      parse: tryParseCastDeclaration,
    });
    if (!declared.ok) {
      const isBroken = declared.kind === "consecutive_errors";
      const reason = isBroken ? "cast_declaration_consecutive_errors" : "cast_declaration_parse_failed";
      markCastDeclarationDegraded(run, reason);
      return;
    }
    const { value: declaration } = declared;
    run.artifacts.cast_declaration = { declaration, source: "declared" };
    const counts = { present: declaration.present.length, mentioned: declaration.mentioned.length };
    logger.info({ nodeId, ...counts }, "writer-node: cast declared");
  } catch (thrown) {
    // Swallowed here, an abort would let the run go on as if only the cast were lacking.
    if (isAbortError(thrown)) throw thrown;
    const isFuse = thrown instanceof ToolLoopFuseError;
    markCastDeclarationDegraded(run, isFuse ? "cast_declaration_fuse" : "cast_declaration_llm_failed");
  }
}

/** The author has paid for the chapter, and can read what no program can: the error says where it lies. */
function besideKeptReply(result: NodeResult, { artifacts, projectPath }: RunSnapshot, reply: string): NodeResult {
  const episodeId = resolveEpisodeId(artifacts.chapter_brief_input);
  const artifact = recordOf(result.artifact);
  // Without an episode there is no place to keep the reply, a blank one is not worth keeping, and
  // a result that is no error has no message to extend.
  if (episodeId === undefined || !reply.trim() || artifact?.error !== true) return result;
  try {
    const keptReply = archiveDraftOnce(projectPath, episodeId, reply);
    const message = `${artifact.message}。模型交来的原文存在 ${keptReply}`;
    return { ...result, artifact: { ...artifact, message, keptReply } };
  } catch (error) {
    // Failing to keep the reply must not hide the first error, so that result is returned
    // unchanged.
    logger.warn({ nodeId, err: errorMessage(error) }, "writer-node: unreadable reply not archived");
    return result;
  }
}

/** Some tools without the others is a fault of the program: the writer would invent what it cannot look up. */
function incompleteTools(missing: readonly string[]): NodeResult {
  logger.error({ nodeId, missing }, "writer-node: story tools missing → error artifact");
  return errorResult(`draft-writer 只读工具集接线缺失：${missing.join(", ")}（registry 未解析到，检查 builtin 注册）`);
}

function failedRun(thrown: unknown): NodeResult {
  const message = errorMessage(thrown);
  // Running out of rounds gets its own wording, so that it can be told from a provider's error.
  if (thrown instanceof ToolLoopFuseError) {
    logger.error({ nodeId, err: message }, "writer-node: too many rounds → error artifact");
    return errorResult(`写手查询循环熔断（tool_loop_fuse）：${message}`);
  }
  logger.error({ nodeId, err: message }, "writer-node: unexpected error → error artifact");
  return errorResult(message);
}

function errorResult(message: string): NodeResult {
  return { stateKey: nodeId, artifact: { error: true, nodeId, message } };
}
