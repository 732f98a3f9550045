/*
 * Declares the tools for a serial's running accounts: appearances, foreshadowing, arc beats,
 * planned releases and the findings of reviews. Argument schemas mostly come from the shared
 * contracts; describeParameters adds wording for the model where needed, and joinAlikeActions
 * shortens the release actions. Several tools form pairs around one store, so that
 * query_arc_summary returns what record_arc_audit saved, and feedback_ledger_read gives the next
 * chapter what feedback_ledger_write kept. The promise ledger is to be queried before a new
 * promise is proposed, to avoid duplicates.
 */
import {
  arcLedgerUpdateRequestSchema,
  degradeEpisodeMentionsRequestSchema,
  feedbackLedgerReadRequestSchema,
  feedbackLedgerWriteRequestSchema,
  infoReleaseActionSchema,
  promiseActionSchema,
  queryArcRequestSchema,
  queryArcSummaryRequestSchema,
  queryMentionsRequestSchema,
  recordArcAuditRequestSchema,
  recordEpisodeMentionsRequestSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";
import { describeParameters } from "./describe-parameters";
import { joinAlikeActions } from "./join-alike-actions";

/**
 * One parameter covers three kinds of arc, so the form of the id depends on the kind: a volume arc
 * uses a phase id such as "phase-1", a line arc the id of its line, and a growth arc the prefix
 * growth: before the character id. The text goes into query_arc, arc_ledger_update and
 * query_arc_summary, so the model looks up a beat by the same form it recorded. It only informs
 * the model and validates nothing. Since volume arcs borrow phase ids, renumbering the phases
 * would detach beats already recorded from their volume.
 */
const ARC_REF = "弧的 id：卷弧是大纲阶段 id，线弧是场景结构里线的 id，成长弧是 growth: 加角色 id";
/**
 * The keys under which an episode's conclusions are kept. The writing tool shows this text as it
 * stands; the reading tool adds that leaving the key out lists everything for the episode. Episode
 * and key together identify an entry, and a second write replaces the first: two writes of
 * review.latest for one episode leave only the later, so these three keys give at most three
 * entries per episode. Wording shared by both tools keeps the reader asking for the keys the
 * writer used.
 */
const ARTIFACT_KEY = "review.latest 审稿结论；emotion_verify_result 情绪核对；completeness_verify_result 完整性核对";

/** Mentions, promises, arcs, the release of information, and what the last reviews found. */
export const ledgerTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "query_mentions",
    class: "read",
    description:
      "查出场账：哪个实体在哪一章登场，在哪一章只是被提到，逐章累积。两个方向都能查：传 entry_id 看一个人的出场史，传 episode_id 看一章的人物表。view=gap_stats 找出久未露面、快被读者忘掉的角色，安排谁该回来时先看它。实体 id 从 catalog_entries 或 query_story 取。",
    parameters: queryMentionsRequestSchema,
  }),
  remoteToolProxy({
    id: "record_episode_mentions",
    class: "write",
    description:
      "登记一章的出场账，合并四个来源：写手申报的人物表、世界状态里的在场记录、正文里写到的名字、计划中的登场；每个实体记一条，取最高的一档。申报里的梗概同时写进这一章的摘要。对同一章再调会替换整章的账。写章链每章自动登记，你很少需要。",
    parameters: recordEpisodeMentionsRequestSchema,
  }),
  remoteToolProxy({
    id: "degrade_episode_mentions",
    class: "write",
    description:
      "把一章的出场账降到保守档：清掉写手申报的记录，只留机械来源，并把这一章的梗概标为可能过时。用于正文改过、申报不再可信的章；写章链的修订步骤会自动调用。",
    parameters: describeParameters(degradeEpisodeMentionsRequestSchema, { episodeId: "正文改过的那一集的 id" }),
  }),
  remoteToolProxy({
    id: "info_release_map_read",
    class: "read",
    description:
      "读信息释放计划：作者事先按场安排的，这一场揭示什么、瞒住什么、哪里让读者比人物先知道（戏剧反讽），以及怎样引导读者的操控指令。供导演安排一章时使用；讨论悬念和揭秘的节奏时你也可以看。",
    parameters: z.object({
      sceneId: z.string().describe("只要这一场的条目").optional(),
      episodeId: z.string().describe("只要这一集的条目").optional(),
    }),
  }),
  remoteToolProxy({
    id: "info_release_map_update",
    class: "diff",
    description:
      "提议增量修改信息释放计划。不直接写入：字段补丁到补丁面板交作者审阅，采纳后写入、版本加一，依赖它的字段会标为过期。",
    parameters: z.object({
      actions: z
        .array(joinAlikeActions(infoReleaseActionSchema))
        .describe(
          "按顺序执行。add_entry：带完整条目。update_entry：id 和 sceneRef 必填，没有给的项留着不动。remove_entry：不存在则跳过。条目：sceneRef 场景 id，reveal 揭示什么，withhold 瞒住什么，dramaticIrony 读者知道而人物不知道的事。directive.mode：reveal_first 先告诉读者，sustain_unknown 一直瞒着，method_foreseen 手法已知只等结果，subjective_mislead 引向错误判断；actions：plant 埋、withhold 瞒、release 放、dramatic_irony 反讽；target 操控的是哪件事；forbiddenMoves 这一场不能漏的口风。",
        ),
    }),
  }),
  remoteToolProxy({
    id: "query_promise",
    class: "read",
    description:
      "读伏笔台账，也就是故事欠读者的账。每笔从埋下（plant）、推进（advance）、受挫（setback）到兑现（payoff），每个节拍落在一场戏上。排下一章该还哪笔账、核对伏笔有没有下文、登记新伏笔前查重，都看它。",
    parameters: z.object({
      sceneId: z.string().describe("只要在这一场有节拍的伏笔").optional(),
      episodeId: z.string().describe("只要在这一集有节拍的伏笔").optional(),
    }),
  }),
  remoteToolProxy({
    id: "promise_ledger_update",
    class: "diff",
    description:
      "提议增量修改伏笔台账。不直接写入：字段补丁交作者审阅，采纳后写入。每章提取之后，伏笔涌现节点会自动登记；作者点名要加一条长线伏笔，或要改、要撤时，由你来提。登记前先用 query_promise 查重。",
    parameters: z.object({
      actions: z
        .array(promiseActionSchema)
        .describe(
          "按顺序执行。add_promise：id、title、summary 必填，可带 firstBeat（一般是 plant）。add_beat：promiseId、sceneRef、kind 必填；同一伏笔在同一场只有一个节拍，再加会覆盖；id 可不填，由两者拼成。update_beat：beatId + patch。remove_promise：连同它的节拍一起删。remove_beat：只删一个节拍。伏笔字段：payoffExpectation 兑现时该有的效果；importance 0 到 1；deadlineEpisodeId 最迟在哪一集兑现；cadenceChapters 隔几章该提一次；autoFulfill=false 表示兑现一次后线索仍继续。",
        ),
    }),
  }),
  remoteToolProxy({
    id: "query_arc",
    class: "read",
    description:
      "读弧节拍台账：写手在每章申报的，这一章推进了（advance）或收束了（close）哪条卷弧、线弧、成长弧；收束必带正文原句。可按集或按弧收窄，返回最近 200 条。看哪条线很久没动时用；弧涌现节点、弧关卡和停滞检查也读它。",
    parameters: describeParameters(queryArcRequestSchema, { episodeId: "只要这一集的节拍", arcRef: ARC_REF }),
  }),
  remoteToolProxy({
    id: "arc_ledger_update",
    class: "diff",
    description: `提议追加弧节拍。默认产出字段补丁交作者审阅；弧涌现节点在每章之后以 autoApply=true 自动登记，你很少需要。每条 action 为 add_beat，或撤掉一条的 remove_beat（beatId）。beat 必填 episodeId、episodeIndex（集的 index）、arcKind、arcRef（${ARC_REF}）、action；close 必须带 grounding，即正文原句。同一条弧在同一集的同一动作，后写的覆盖先写的。`,
    parameters: arcLedgerUpdateRequestSchema,
  }),
  remoteToolProxy({
    id: "query_arc_summary",
    class: "read",
    description:
      "读已存的弧审计快照（表 tessary_arc_summary）：收卷审计或停滞审计得出的整卷小结和发现的问题，每条弧取最近一次。回顾一卷写得怎样、还有什么没了结时用；导演据此接住上一卷的反馈，也避免对同一条弧重复做停滞审计。",
    parameters: describeParameters(queryArcSummaryRequestSchema, { arcRef: `${ARC_REF}；不填则全部` }),
  }),
  remoteToolProxy({
    id: "record_arc_audit",
    class: "read",
    description:
      "把一次弧审计的结果存进 tessary_arc_summary，以弧、审计种类、最后一集的 index 为键，重复则覆盖。由 write_chapter 在弧审计结束时调用，你不需要直接用。",
    parameters: describeParameters(recordArcAuditRequestSchema, {
      auditKind: "closure 收卷审计，只用于卷弧；stagnation 停滞审计，用于线弧和成长弧",
      result: "审计结果。findings 每条的字段都必填；degraded=true 表示没有读全，问题少不代表弧没问题",
    }),
  }),
  remoteToolProxy({
    id: "feedback_ledger_write",
    class: "read",
    description:
      "把写章链一次运行的审稿或核对结论写进跨章反馈台账，供下一章的导演在开工时读。同一集同一键重写即覆盖。由写章链的反馈台账节点调用，不是给你用的。",
    parameters: describeParameters(feedbackLedgerWriteRequestSchema, {
      episodeId: "结论所属的集 id",
      artifactKey: ARTIFACT_KEY,
      payload: "结论原样",
    }),
  }),
  remoteToolProxy({
    id: "feedback_ledger_read",
    class: "read",
    description:
      "读一集的审稿与核对结论。write_chapter 开工时用它取上一章的三份结论交给导演；作者问“上一章审出了什么”时你也可以查：先不填 artifactKey 看有哪几份，再指定一份读内容。",
    parameters: describeParameters(feedbackLedgerReadRequestSchema, {
      episodeId: "要读的集 id",
      artifactKey: `${ARTIFACT_KEY}；不填则列出这一集的全部`,
    }),
  }),
];
