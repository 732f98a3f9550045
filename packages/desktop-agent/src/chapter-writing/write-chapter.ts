/*
 * Takes a request for one chapter from raw tool arguments to a reply for the leader. The arguments
 * are repaired and checked, then a lock per project lets one call through at a time. That call
 * matches the given names to an episode and a chapter, looks for a stored run to go on with, and
 * answers early when the plan still lacks something. Otherwise it runs the chain, after preparing
 * the artifacts unless a stored run goes on. A run refused because this same session holds the
 * project is tried once more before the outcome becomes text and metadata.
 */
import {
  assembleChapterChainArtifacts,
  CHAIN_RUN_SENTINEL_NODE_ID,
  type ChapterRunArtifacts,
  chapterBriefSchema,
  chapterToWrite,
  errorMessage,
  findNamed,
  findReadinessGap,
  givenFields,
  isFilledText,
  isRecord,
  namedEpisodes,
  notFoundText,
  recordOf,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { deriveCheckpointPolicy } from "../chapter-chain/checkpoint-policy";
import { createAcceptBuilder } from "../chapter-runs/accept-builder";
import { CHAIN_RUN_ACTIVE_ERROR_PREFIX } from "../chapter-runs/chain-runner";
import type { ChainRunSummary } from "../contracts/chapter-chain";
import type { ToolContext, ToolResult } from "../contracts/tool";
import type { SkillExecutor } from "../contracts/workflow-runtime";
import { formatChapterCoverageGaps } from "../director/coverage-gaps";
import { normalizeProjectKey } from "../files/project-key";
import { logger } from "../runs/logger";
import { getSession } from "../sessions/session-store";
import { defineTool } from "../tools/define-tool";
import { withParameters } from "../tools/with-parameters";
import { type ChapterCall, runChain } from "./chapter-call";
import { type ChapterProject, episodeOutlineOf, episodesAndChaptersOf, loadChainProjectInput } from "./chapter-project";
import { handleEscalation } from "./escalation";
import {
  type ChapterStart,
  findChapterStart,
  isPlanOutdated,
  isRefusedAsBusy,
  parseChainRunActiveHolder,
} from "./paused-run";
import { completeStory, type DirectorWork, prepareArtifacts } from "./prepare-artifacts";
import { headLines, settleChapter } from "./reply";
import { missingEpisodeText, unplacedScenesText } from "./unplaced-plan";

/**
 * The model is shown this plain schema, while the calls are parsed by the more lenient one below,
 * which ends in this one. A field added here therefore serves both.
 */
const chapterParams = z.object({
  episodeId: z.string().min(1).describe("本章目标 episode id（承载树原子，refs episode_outlines[].id）"),
  chapterBrief: chapterBriefSchema
    .optional()
    .describe(
      "本章 brief 的 LLM 段（目标/参数/信息控制/节奏/禁写/情绪目标）；关键剧情点/伏笔任务/未决决策等纯代码段由系统自动汇编，无需你填",
    ),
  sceneIds: z
    .array(z.string())
    .optional()
    .describe("可选：本章涉及的场 id 过滤（4.0 未用——brief-compiler 按 episodeId 匹配场；预留 4.1 细化）"),
  chapterId: z
    .string()
    .optional()
    .describe("可选：写进哪一章（chapter id）。一般不用填：系统知道这一集的章节，没有就新建"),
});
type Parameters = z.output<typeof chapterParams>;

/** Models also name the chapter alone, and put all that they want of it into one sentence. */
const writeChapterParams = z.preprocess((given) => {
  // Anything but an object goes on unchanged, so that the schema itself reports what is wrong with
  // it.
  if (!isRecord(given)) return given;
  // The default applies only when episodeId is absent. With { chapterId: "第三章" } alone, both
  // fields end up as "第三章", and writeChapter later works out whether that names a chapter or an
  // episode.
  const { episodeId = given.chapterId, chapterBrief } = given;
  // A brief given as the sentence "雨夜重逢" becomes { goal: "雨夜重逢" }. The repaired fields stand after
  // the spread, since they must win over the given ones.
  return { ...given, episodeId, chapterBrief: isFilledText(chapterBrief) ? { goal: chapterBrief } : chapterBrief };
}, chapterParams);

const DESCRIPTION = `为指定 episode 触发写章战术链段（subgraph）：编译任务卡，写手起草初稿，然后在链内自审收敛——审读之后由 route 判 auto_revise（自动改稿）、accept_as_truth（接受）或 escalate_user（上报），中间不需要人。结束时要么有一份已接受的章节候选，要么停在灰区等裁决，要么停在审阅点等作者。
返回的只是运行快照的摘要（标题、字数、审读结论、route 决定）和需要作者决定的事，不含正文。场景图、设定和读者债账本由系统从 project.yaml 自动读取，不用你传。
chapterBrief 写只有你能定的部分：目标、参数（视角、基调）、信息控制、节奏、禁写、情绪目标。第一次写一章时必须有目标（goal）。
续写一条暂停或中断的链：只传 episodeId，不传 chapterBrief。换了措辞的任务卡等于要求重写，会从头开始本章。
一个项目同时只写一章：另一章正在写或在等作者时，工具会说明，先处理那一章。`;

/** The leader's tool for a whole chapter, from its brief to a text that the author can accept. */
export const writeChapterTool = defineTool({
  id: "write_chapter",
  class: "read",
  description: DESCRIPTION,
  parameters: chapterParams,
  execute: withParameters(
    writeChapterParams,
    async (parameters, context: ToolContext): Promise<ToolResult> => {
      const title = `write_chapter: ${parameters.episodeId}`;
      const { output, metadata } = await writeChapterAlone(parameters, context);
      // The spread comes last, so an ok set by the metadata itself wins over this false. Early
      // answers carry no metadata at all and end up as { ok: false }.
      return { title, output, metadata: isChapterWritten(metadata) ? metadata : { ok: false, ...metadata } };
    },
    (error) => ({ title: "write_chapter", output: `Error: ${z.prettifyError(error)}` }),
  ),
});

type Reply = Omit<ToolResult, "title">;

/** Also one that waits for the author. */
const isChapterWritten = (metadata: Reply["metadata"]): boolean =>
  ["completed", "paused"].includes(String(recordOf(metadata?.summary)?.status)) || metadata?.type === "chapter_review";

/** The calls at work by project, with their sessions. A chapter's run takes its project only after the director is done. */
const callsAtWork = new Map<string, string>();

async function writeChapterAlone(parameters: Parameters, context: ToolContext): Promise<Reply> {
  const { skillExecutor: runtime, projectPath, sessionId } = context;
  if (!runtime) return { output: "Chapter chain dispatch is unavailable in this context (no runtime bound)." };
  const project = normalizeProjectKey(projectPath);
  const heldBy = callsAtWork.get(project);
  // This return stands before the try: a refused call must not reach the finally, which would free
  // the lock of the call that holds it. Nothing is awaited between the lookup and the set, so two
  // calls cannot both find the project free.
  if (heldBy !== undefined) return busyReply(refusalOf(heldBy));
  callsAtWork.set(project, sessionId);
  try {
    // The await matters: without it the finally would run as soon as the promise existed, and the
    // lock would be gone while the chapter is still being written.
    return await writeChapter(parameters, context, runtime);
  } finally {
    callsAtWork.delete(project);
  }
}

async function writeChapter(given: Parameters, context: ToolContext, runtime: SkillExecutor): Promise<Reply> {
  const { projectPath, sessionId } = context;
  const project = await loadChainProjectInput(projectPath);
  if (!project) {
    return { output: `Cannot start chapter chain: project.yaml at ${projectPath} is missing or unreadable.` };
  }
  const document = episodesAndChaptersOf(project);
  const episodes = namedEpisodes(document);
  const { found, nearest } = findNamed(episodes, given.episodeId, { isNumbered: true });
  // Without an outline, the chapter's readiness says what is to be planned first.
  if (!found && episodes.length > 0) return { output: notFoundText(given.episodeId, nearest) };
  // Without any episodes the given id is kept as it came, so that the readiness check below still
  // has something to name.
  const { id: episodeId = given.episodeId } = found ?? {};
  const chapters = document.novel.chapters.map(({ id, title = id }) => ({ id, names: [title] }));
  const { chapterId: named = "" } = given;
  // A chapter that is still to be made is called by the name of its episode.
  const isNew = found !== undefined && findNamed(episodes, named, { isNumbered: true }).found === found;
  // The name of the episode is no chapter id, so it is dropped here. Any other name that matches
  // no chapter is passed on as given, and chapterToWrite decides about it.
  const otherwise = isNew ? undefined : given.chapterId;
  const chapterId = findNamed(chapters, named, { isNumbered: true }).found?.id ?? otherwise;
  const parameters = { ...given, episodeId, chapterId };
  const target = chapterToWrite(document, episodeId, chapterId);
  if (target.refusal) return { output: target.refusal };
  // Kept as a function because runChapter may have to look again, after the preparation has taken
  // its time.
  const findStart = () => findChapterStart(runtime, { ...parameters, projectPath, sessionId });
  let start = findStart();
  if (start.way === "refused") return busyReply(refusalOf(start.heldBy));

  // A brief in this call wins over the stored one. It is chosen before the plan is compared, so a
  // run that proves outdated starts fresh and still keeps its stored brief.
  const brief = parameters.chapterBrief ?? ("brief" in start ? start.brief : undefined);
  const artifacts = assembleChapterChainArtifacts(project, episodeId, brief);
  if (isPlanOutdated(start, { ...artifacts })) start = { way: "fresh" };
  const gap = findReadinessGap(artifacts);
  const hasPlace = found !== undefined || target.chapterId !== undefined;
  // The gap is told before a missing place, since its note can already name the missing episode.
  if (gap) return { output: gap.text + planNote(gap.readiness, artifacts, project, episodeId, hasPlace) };
  if (!hasPlace) return { output: missingEpisodeText(episodeId) };

  const session = getSession(sessionId);
  const mode = session?.permissionMode ?? "suggest";
  const call: ChapterCall = {
    episodeId,
    chapterId: chapterId || undefined,
    brief,
    context,
    runtime,
    session,
    mode,
    policy: deriveCheckpointPolicy(mode),
    project,
    artifacts: { ...artifacts },
    acceptance: createAcceptBuilder({ document, episodeId, directChapterId: chapterId }),
  };
  // A run that goes on has its own plan: it would know nothing of a new one.
  const goesOn = start.way === "onwards" ? (start.run ?? runtime.getChainSnapshot(sessionId)) : undefined;
  if (goesOn) await completeStory(goesOn);
  const work = start.way === "onwards" ? {} : await prepareArtifacts(call);
  try {
    return await runChapter(call, start, findStart, work);
  } catch (error) {
    const message = errorMessage(error);
    logger.error({ episodeId, projectPath, err: message }, "write_chapter: chapter chain failed");
    // Whoever follows the chain's events learns of the end here too, since the error itself stops
    // at this catch and becomes a plain reply.
    context.emitChainEvent?.({
      type: "chain-node-done",
      data: { nodeId: CHAIN_RUN_SENTINEL_NODE_ID, status: "error" },
    });
    return { output: `Chapter chain failed: ${message}` };
  }
}

/**
 * Adds to the gap's text what the project can say about it: coverage gaps for a missing world
 * anchor, unplaced scenes or the missing episode for a missing brief. Other kinds of gap get an
 * empty string.
 */
function planNote(
  readiness: string,
  { scene_graph }: ChapterRunArtifacts,
  project: ChapterProject,
  episodeId: string,
  hasPlace: boolean,
): string {
  const episode = episodeOutlineOf(project, episodeId);
  if (readiness === "needs_world_anchor") {
    return formatChapterCoverageGaps(scene_graph, project.asset_cards, episodeId, episode);
  }
  if (readiness !== "needs_chapter_brief" || !scene_graph) return "";
  // An episode that is not in the outline, or has no index, counts as 0.
  const index = Number(recordOf(episode)?.index ?? 0);
  const note = hasPlace ? unplacedScenesText(scene_graph, episodeId, index) : missingEpisodeText(episodeId);
  // The line break comes only with a note, so an empty one leaves the gap's text as it was.
  return note && `\n${note}`;
}

async function runChapter(
  call: ChapterCall,
  first: ChapterStart,
  findStart: () => ChapterStart,
  work: DirectorWork,
): Promise<Reply> {
  let start = first;
  let summary = await begin(call, start);
  // Only a run held by this very session is worth a second try; one held by another session falls
  // through to the busy reply.
  if (isRefusedAsBusy(summary) && parseChainRunActiveHolder(summary.errors) === call.context.sessionId) {
    // While the director was at work, this very session got a run that now waits for the author.
    start = findStart();
    // If the new look is refused as well, the first summary stays and is answered as busy below.
    if (start.way !== "refused") summary = await begin(call, start);
  }
  if (isRefusedAsBusy(summary)) return busyReply(summary);

  const escalation = await handleEscalation(call, summary);
  // Read from the current start, which the second try may have replaced.
  const retiredStage = start.way === "anew" ? start.retiredStage : undefined;
  const { lines, metadata } = await settleChapter(call, escalation, work, retiredStage);
  return { output: lines.join("\n"), metadata };
}

function begin(call: ChapterCall, start: ChapterStart): Promise<ChainRunSummary> {
  const { episodeId, context, runtime } = call;
  // The old snapshot has to go before the new run begins. From there "anew" and "fresh" take the
  // same path, without a resume.
  if (start.way === "anew") {
    runtime.clearChainSnapshot(context.sessionId);
    logger.info({ episodeId }, "write_chapter: paused run given up for a new one");
  }
  if (start.way !== "onwards") return runChain(call);
  logger.info({ episodeId }, "write_chapter: stored run goes on unchanged");
  const { redoFrom, run } = start;
  return runChain(call, { resume: givenFields({ fromSnapshot: true, redoFrom, run }) });
}

/**
 * Gives a refusal known beforehand the form of one from the chain, so that busyReply serves both.
 * For the holder s1 the error ends in "|heldBy=s1".
 */
const refusalOf = (heldBy: string): Pick<ChainRunSummary, "status" | "errors"> => ({
  status: "error",
  errors: [`${CHAIN_RUN_ACTIVE_ERROR_PREFIX}|heldBy=${heldBy}`],
});

/** Without a summary: by it the page would take a waiting draft for answered. */
function busyReply({ status, errors }: Pick<ChainRunSummary, "status" | "errors">): Reply {
  const refusal =
    "本章未能开始：该项目已有一条活动写章链（正在运行或暂停待审阅）。请先等待其完成，或在工作台审阅面板继续/放弃该链后再重试本章。";
  return { output: [...headLines({ status, errors }), "", refusal].join("\n") };
}
