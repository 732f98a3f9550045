/*
 * Opens a batch run after a chain of checks, each of which can end the call with a refusal. The
 * session mode and any open batch are checked first; then names become ids, written scenes are
 * taken out, and the rest is planned, mapped to chapters and weighed. Only then is the batch
 * stored, so a refused call leaves neither a batch nor a changed gear behind. The answer carries
 * the scene list, the signal digests and the protocol for the leader, with the same batch and
 * signals as metadata. The small functions at the end word the refusals and notes.
 */
import { randomInt } from "node:crypto";
import {
  type BatchRunState,
  PARTICIPATION_GEAR_DEFAULT,
  participationGearSchema,
  recordOf,
  type SceneGraph,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { isOwnedOrOrphan, upsertBatchRun } from "../batch-records/batch-file";
import { setActiveBatchStamp } from "../batch-records/message-stamp";
import { listFinishedChapters } from "../chapter-candidates/kept-runs";
import type { ToolContext, ToolResult } from "../contracts/tool";
import { batchProtocol } from "../leader-context/snapshot-sections/batch-protocol";
import { getSession, updateSessionParticipationGear } from "../sessions/session-store";
import { defineTool } from "../tools/define-tool";
import { withParameters } from "../tools/with-parameters";
import { type BatchProject, loadBatchProjectInput } from "./batch-project";
import { loadOpenBatches, weighScenes } from "./open-batches";
import { findLandedChapters, groupScenesByChapter, sceneDisplayName } from "./scene-chapters";
import { type BatchSelection, resolveBatchScenePlan, type ScenePlan } from "./scene-plan";
import { extractGenreCommitments, formatSignalDigest } from "./scene-weight";
import { selectByName } from "./select-by-name";

/** More than that, and the author loses sight of what is being written. */
export const BATCH_SCENE_CAP = 8;

const title = "start_batch";
/**
 * A refusal is an ordinary result marked `ok: false`, whose text tells the leader what to do next.
 */
const refuse = (output: string): ToolResult => ({ title, output, metadata: { ok: false } });

const startBatchFields = z.object({
  lineTag: z
    .string()
    .min(1)
    .optional()
    .describe("沿哪条线批量（Line.id）——解析「到下一 typed 锚点（含）」的有序场列表"),
  targetAnchorSceneId: z.string().min(1).optional().describe("显式目标锚点场（SceneNode.id）——批量截到此场（含）"),
  sceneIds: z
    .array(z.string().min(1))
    .min(1)
    .optional()
    .describe("显式场列表（全控边界；顺序仍由代码定：按章，章内按因果）"),
  gear: participationGearSchema.optional().describe("本批量参与档位（缺省用会话当前档位；提供则同步更新会话档位）"),
});
/**
 * Taken from the plain fields, because the refinement below adds a condition but no field.
 */
type Parameters = z.output<typeof startBatchFields>;

/**
 * This is the schema the tool declares. The one used at execution is built on the plain fields, so
 * a call without any selector gets past it and is refused by the scene plan as "no-selector".
 */
export const startBatchParams = startBatchFields.refine(
  ({ lineTag, targetAnchorSceneId, sceneIds }) => Boolean(lineTag || targetAnchorSceneId || sceneIds),
  "lineTag / targetAnchorSceneId / sceneIds 至少提供一个",
);

/** Models write an empty value where they mean none. */
const givenParameters = z.preprocess((given) => {
  const entries = Object.entries(recordOf(given) ?? {});
  // `lineTag: ""` or `sceneIds: []` would fail the minimum length and sink the whole call; dropped
  // here, they count as not given. Only the top level is looked at, so an empty text inside
  // `sceneIds` still fails.
  return Object.fromEntries(entries.filter(([, value]) => value !== "" && !(Array.isArray(value) && !value.length)));
}, startBatchFields);

/** Opens a batch: which scenes, in which chapters, and what each of them weighs. It writes no chapter. */
export const startBatchTool = defineTool({
  id: title,
  class: "read",
  description: `启动批量写作（线/幕级，leader 驱动）：作者要你连写一段（一条线、一幕、写到某个节点）时用它，只写一章用 write_chapter。
边界由代码定，不用你挑场：按章往后排，截到下一个 typed 锚点（含），已有正文的场跳过；sceneIds 点名的场照写。按章归组，一批最多 ${BATCH_SCENE_CAP} 场，状态存在 .brimel/batches.json，中断后可以接着写。
返回有序场列表和每场一张权重信号卡，卡上只有机械事实：锚点、伏笔节拍、情绪目标、信息释放、world-state 在场、大纲丰富度。这场重不重，由你对照题材承诺判断。
拿到以后按回复末尾的批量写作协议走：先通报走向单；逐场判轻重，重点场停下来问创作选择，其余调 write_chapter；遇到上报一律停；到锚点调 end_batch 收口。`,
  parameters: startBatchParams,
  execute: withParameters(
    givenParameters,
    (parameters, context: ToolContext) =>
      refuseByMode(context) ?? refuseOpenBatch(context) ?? start(parameters, context),
    (error) => refuse(`Error: ${z.prettifyError(error)}`),
  ),
});

/**
 * Undefined means that nothing stands in the way, which lets the caller chain the checks with
 * `??`. A call without a known session passes.
 */
function refuseByMode({ sessionId }: ToolContext): ToolResult | undefined {
  const session = getSession(sessionId);
  if (session?.permissionMode === "readonly") {
    return refuse(
      "当前会话是只读（微操）模式，批量写作需要写权限（产章节候选 patch）。请作者切到建议/自动模式后再启动批量。",
    );
  }
  if (session?.behaviorMode === "discuss") {
    return refuse("当前会话是讨论（discuss）行为模式——本轮只对话不写作，不能启动批量。请先切回 normal/plan 模式。");
  }
  return undefined;
}

/** A project has one open batch, whoever owns it. */
function refuseOpenBatch(context: ToolContext): ToolResult | undefined {
  const [open] = loadOpenBatches(context.projectPath);
  if (!open) return undefined;
  const { batchId, status, doneSceneIds, orderedSceneIds, sessionId: owner } = open;
  const progress = `${doneSceneIds.length}/${orderedSceneIds.length} 场`;
  // A batch without an owner is treated as this session's own.
  if (!owner || owner === context.sessionId) {
    return refuse(
      `已有活跃批量（batchId=${batchId}，${progress}，status=${status}）。先用 batch_status 对账续跑，或 end_batch 收口后再开新批量。`,
    );
  }
  // The session's own batch has been dealt with above, so the first text is for a batch whose
  // session is gone, which may be taken over. The second is for one that another session still
  // holds.
  return refuse(
    isOwnedOrOrphan(open, context)
      ? `存在未收口的遗留批量（batchId=${batchId}，status=${status}，其所属会话已不存在）。本会话可调 batch_status 对账接管续跑，或 end_batch({outcome:"aborted"}) 收口后再开新批量。`
      : `已有批量正在其他会话进行（batchId=${batchId}，status=${status}，${progress}）。到该会话继续或收口后再开新批量。`,
  );
}

/**
 * `gear` is split off because it has no part in choosing scenes; the rest is a selection by name.
 */
async function start({ gear, ...named }: Parameters, context: ToolContext): Promise<ToolResult> {
  const { projectPath } = context;
  const project = await loadBatchProjectInput(projectPath);
  if (!project) return refuse(`Cannot start batch: project.yaml at ${projectPath} is missing or unreadable.`);
  const { sceneGraph, episodeOutlines, chapterOf } = project;
  if (!sceneGraph) {
    return refuse("project.yaml 无有效 scene_graph（缺失或 schema 解析失败），无法解析批量场列表。");
  }

  const selection = selectByName(named, { ...project, sceneGraph });
  if (typeof selection === "string") return refuse(selection);
  const written = await findWrittenScenes(projectPath, { ...project, sceneGraph }, selection);
  // Has to come before the planning, which would see no scenes at all and report an empty
  // selection instead.
  if (written.isAll) return refuse(allWritten(selection, written));
  const { targetAnchorSceneId: target } = selection;
  // The next step removes written scenes, so a written target would be reported as outside the
  // selection. This says what is really the matter.
  if (target && written.sceneIds.has(target)) {
    return refuse(`目标锚点「${target}」已经写好。请换一个后面的锚点；要重写已写好的场，用 sceneIds 点名。`);
  }
  // Without the written scenes the stretch begins at the first unwritten one, and a written anchor
  // can no longer close it. If s1 to s3 are written and s3 is a fork point, the batch runs from s4
  // to the next anchor.
  const nodes = sceneGraph.nodes.filter(({ id }) => !written.sceneIds.has(id));
  const plan = resolveBatchScenePlan({ ...selection, sceneGraph: { ...sceneGraph, nodes }, episodeOutlines });
  if (!plan.ok) return refuse(boundaryUnclear(plan, written));

  const { orderedSceneIds, targetAnchorSceneId, lineTag } = plan;
  // A stretch that is too long is refused and not cut, since a cut would move the end without the
  // author's word. The text names the eighth scene, at index 7, as a help in choosing a nearer
  // anchor.
  if (orderedSceneIds.length > BATCH_SCENE_CAP) {
    return refuse(
      `批量场数 ${orderedSceneIds.length} 超过上限 ${BATCH_SCENE_CAP}。请换更近的锚点（targetAnchorSceneId）或显式传 sceneIds 缩小范围。这段的第 ${BATCH_SCENE_CAP} 场是 ${orderedSceneIds[BATCH_SCENE_CAP - 1]}。`,
    );
  }
  const { chapterMap, unmappedSceneIds } = groupScenesByChapter(
    sceneGraph,
    orderedSceneIds,
    episodeOutlines,
    chapterOf,
  );
  // Every scene needs a chapter to be written into, so a single one without it stops the batch.
  if (unmappedSceneIds.length > 0) return refuse(unmapped(sceneGraph, unmappedSceneIds));

  const signals = await weighScenes(projectPath, { ...project, sceneGraph }, orderedSceneIds, chapterMap);
  const genreCommitments = extractGenreCommitments(project.creativeBrief);
  // Another call of the same step may have opened one meanwhile.
  const refusal = refuseOpenBatch(context);
  if (refusal) return refusal;
  // Nothing is awaited between the check above and this call, so no other call in this process can
  // open a batch in between.
  const batch = openBatch({ lineTag, targetAnchorSceneId, orderedSceneIds, chapterMap }, gear, context);
  // The map goes from scene to chapter, and several scenes may share one, hence the set.
  const chapterCount = new Set(Object.values(chapterMap)).size;
  return {
    title: `start_batch: ${lineTag ?? targetAnchorSceneId}`,
    output: [
      `批量已启动（batchId=${batch.batchId}，档位=${batch.gear}，${orderedSceneIds.length} 场 / ${chapterCount} 章，目标锚点=${targetAnchorSceneId}）：`,
      "有序场列表（按章，章内按因果）+ 每场权重信号卡（L1 机械事实——判轻重归你，对照题材承诺与作者意图）：",
      ...signals.map((signal) => formatSignalDigest(signal, project)),
      ...(genreCommitments.length > 0
        ? [
            "题材承诺（GenreContract，判「同信号在这个题材里算多重」的对照底料）：",
            ...genreCommitments.map(({ type, content }) => `  · [${type}] ${content}`),
          ]
        : ["题材承诺：本项目 creative_brief.commitments 为空（无承诺底料，判轻重靠上下文与作者意图）。"]),
      ...waitingNote(written),
      '下一步按下面的「批量写作协议」执行：先向作者通报走向单（本档位是否等确认见协议），然后逐场判轻重推进；每写完一章/一场用 batch_status 对账；到锚点或全部完成调 end_batch({outcome:"done"}) 收尾。',
      ...batchProtocol({ session: getSession(context.sessionId) ?? {}, activeBatch: batch }),
    ].join("\n"),
    metadata: {
      type: "batch_started",
      batch,
      signals,
      ...(genreCommitments.length > 0 && { genreCommitments }),
    },
  };
}

/**
 * Builds the record, stores it and then sets it as the active stamp. A gear given for the batch
 * also becomes that of the session.
 */
function openBatch(
  { lineTag, ...scenes }: Pick<BatchRunState, "lineTag" | "targetAnchorSceneId" | "orderedSceneIds" | "chapterMap">,
  gear: Parameters["gear"],
  { projectPath, sessionId }: ToolContext,
): BatchRunState {
  const session = getSession(sessionId);
  if (gear && session) updateSessionParticipationGear(sessionId, gear);
  const now = Date.now();
  // The id joins the time and a random number, both in base 36. The number is padded to six
  // digits, so 35 becomes "00000z", and two batches of the same millisecond are still very
  // unlikely to share an id.
  const batch: BatchRunState = {
    batchId: `batch-${now.toString(36)}-${randomInt(36 ** 6)
      .toString(36)
      .padStart(6, "0")}`,
    createdAt: now,
    updatedAt: now,
    ...(lineTag && { lineTag }),
    ...scenes,
    doneSceneIds: [],
    gear: gear ?? session?.participationGear ?? PARTICIPATION_GEAR_DEFAULT,
    status: "running",
    ...(sessionId && { sessionId }),
  };
  upsertBatchRun(projectPath, batch);
  setActiveBatchStamp(projectPath, batch.batchId, sessionId);
  return batch;
}

interface WrittenScenes {
  sceneIds: ReadonlySet<string>;
  /** Those among them whose text the author has not accepted yet. */
  waiting: string[];
  /** Nothing of what was chosen is left to write. */
  isAll: boolean;
}

/** A stretch begins behind what is written. Scenes that are asked for by name are written again. */
async function findWrittenScenes(
  projectPath: string,
  project: BatchProject & { sceneGraph: SceneGraph },
  { lineTag, targetAnchorSceneId, sceneIds }: BatchSelection,
): Promise<WrittenScenes> {
  const { sceneGraph, episodeOutlines, chapterOf } = project;
  // Explicit scene ids count as a choice by name even when a line or an anchor is given as well.
  // Nothing is then looked up as written.
  const isByName = Boolean(sceneIds) || !(lineTag || targetAnchorSceneId);
  // With an anchor alone, all scenes of the graph are looked at, those on branches included.
  const chosen = isByName
    ? []
    : sceneGraph.nodes.filter(({ lineTags }) => !lineTag || lineTags.includes(lineTag)).map(({ id }) => id);
  const { chapterMap } = groupScenesByChapter(sceneGraph, chosen, episodeOutlines, chapterOf);
  // Whether text exists is known by chapter and not by scene, so all chosen scenes of a landed
  // chapter count as written.
  const landed = await findLandedChapters(projectPath, project, Object.values(chapterMap));
  const offered = new Set(
    listFinishedChapters(projectPath).flatMap(({ data: { chapterId, episodeId = "" } }) => [
      ...[chapterId, episodeId, chapterOf.get(episodeId)],
    ]),
  );
  const waiting = chosen.filter((id) => offered.has(chapterMap[id]) && !landed.has(chapterMap[id] ?? ""));
  // Scenes still waiting for the author count as written too; otherwise the batch would write them
  // a second time.
  const written = new Set([...waiting, ...chosen.filter((id) => landed.has(chapterMap[id] ?? ""))]);
  // An empty choice is not "all written". Scenes asked for by name leave `chosen` empty and must
  // go on to the planning.
  return { sceneIds: written, waiting, isAll: chosen.length > 0 && written.size === chosen.length };
}

function allWritten({ lineTag }: BatchSelection, written: WrittenScenes): string {
  const where = lineTag ? `线「${lineTag}」上` : "场景图里";
  return [
    `${where}的 ${written.sceneIds.size} 场都已写好，没有要开的批量。要重写其中的场，用 sceneIds 点名。`,
    ...waitingNote(written),
  ].join("\n");
}

/**
 * Returns a list so that callers can spread it into their text; with nothing waiting it adds no
 * line. Both a started batch and a refusal because all is written use it.
 */
function waitingNote({ waiting }: WrittenScenes): string[] {
  if (waiting.length === 0) return [];
  return [
    `不在本批内：${waiting.length} 场的正文已写好，作为章节候选等作者审阅（${waiting.join(", ")}）。作者说了不要那一稿，再用 sceneIds 点名重写。`,
  ];
}

/**
 * Names the number of written scenes as well, since they were taken out before planning and the
 * refusal may be puzzling without that.
 */
function boundaryUnclear({ reason, detail }: ScenePlan & { ok: false }, { sceneIds }: WrittenScenes): string {
  return [
    `批量边界无法机械解析（${reason}）：${detail}`,
    ...(sceneIds.size > 0 ? [`已经写好的 ${sceneIds.size} 场不算在内。`] : []),
    "请与作者澄清批量边界后重试。",
  ].join("\n");
}

/**
 * Lists each scene with its id and its display name, so that the author can recognise it and the
 * leader can assign it.
 */
function unmapped({ nodes }: SceneGraph, sceneIds: readonly string[]): string {
  const nameOf = (sceneId: string) => sceneDisplayName(nodes.find(({ id }) => id === sceneId));
  return [
    "以下场未指派承载章（episodeId / presentationSpans 缺失，或大纲里没有那一集），批量前需先指派：",
    ...sceneIds.map((id) => `  · ${id}「${nameOf(id)}」`),
    "可调 scene_graph_update 为这些场指派 episode（走 PatchReview 人审）。",
  ].join("\n");
}
