/*
 * Declares the tools with which an agent reads and changes the story's state over story time.
 * Nothing is folded or stored in this code: remoteToolProxy gets an id, a class, a description and
 * a parameter schema for each tool. The schemas mostly come from the shared contracts, with
 * describeParameters adding a text for each named field, while the two cognition queries build
 * theirs here. By their descriptions the tools feed each other: query_world_slice finds the story
 * times that the `at` fields take, and the two ledger tools write the changes that the state
 * queries fold.
 */
import {
  buildWorldSnapshotRequestSchema,
  findWorldRefsRequestSchema,
  materializeChapterSummaryRequestSchema,
  queryChapterSummaryRequestSchema,
  queryWorldSliceRequestSchema,
  queryWorldStateRequestSchema,
  writeWorldStateRequestSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";
import { describeParameters } from "./describe-parameters";

/**
 * The constant's name counts as well as its text: materialize_chapter_summary passes it in
 * shorthand, so the name becomes the key that describeParameters gets. A new name here needs
 * `episodeId:` written out there. The field of the same name in query_world_slice has its own
 * text, since there it narrows a list.
 */
const episodeId = "集 id，即 episode_outlines 里的 id";

const worldWrite = describeParameters(writeWorldStateRequestSchema, {
  slice:
    "一个故事时间点，下面的变化都发生在这一刻。id、storyTime、title 必填；kind 只是时间线上的标签，不参与折叠，不填为 event；episodeId 是读出这些变化的那一集。项目 id 由系统填，不要传。",
  patches:
    "这一刻的状态变化。subjectId 是谁；path 是以 / 开头的 JSON Pointer，如 /hp；op 为 replace 改写、increment 增减、remove 删除、append 追加；axis 为 physical 身体与物件、cognitive 认知、emotional 情绪、relational 关系、factional 势力；value 是新值或增量，指向别的主体时写 subject:// 加它的 id，find_world_refs 才查得到；evidenceSceneId 是认知变化的依据场景。来源由系统填，不要传。",
  subjects: "第一次出现的主体在这里登记。id、type、firstSeenStoryTime 必填，name、sourceCardId（对应的设定卡 id）可选",
});

/** What is true in the story, and who knows it. */
export const worldStateTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "query_world_state",
    class: "read",
    description:
      "查一个主体（人物、物品、势力）在某个故事时间的实际状态，由正文里发生过的事折叠而成：主角现在伤得怎样、人在哪里、手里有什么；写闪回时可以查更早的一刻。写到具体状态之前先查，不凭记忆。只关心几项就用 attrs 收窄。",
    parameters: describeParameters(queryWorldStateRequestSchema, {
      subjectId: "要查的主体 id；有设定卡的主体就是卡片 id",
      at: "截止的故事时间，只折叠到这一刻为止的变化；不填为最新状态",
      attrs: "只要这些顶层字段，如 hp、location；不填返回全部",
    }),
  }),
  remoteToolProxy({
    id: "query_world_slice",
    class: "read",
    description:
      "列出世界时间线上的切面（每个故事时间点一条，说明那一刻发生了什么），可按主体、主体类型、集或故事时间收窄。想知道一件事的前后经过，或要找准 storyTime 供别的查询使用时用。那一刻的状态本身用 query_world_state 或 build_world_snapshot 看。",
    parameters: describeParameters(queryWorldSliceRequestSchema.omit({ axis: true }), {
      subjectIds: "只要涉及这些主体的切面",
      type: "只要涉及这类主体的切面，如 character",
      withPatches: "true=附上每个切面的状态变化（默认 false）",
      at: "只要这个故事时间及以前的切面；不填为全部",
      episodeId: "只要从这一集读出的切面",
      axes: "附上的变化只留这些维度；不影响列出哪些切面",
      latestOnly: "true=附上的变化中，每个主体只留最后一条",
    }),
  }),
  remoteToolProxy({
    id: "find_world_refs",
    class: "read",
    description:
      "反查谁指向某个主体。关系只存在一头，所以“这把剑在谁手里”“谁属于这个门派”要从这里查。返回指向它的主体、字段路径和故事时间。",
    parameters: describeParameters(findWorldRefsRequestSchema, { subjectId: "被指向的主体 id" }),
  }),
  remoteToolProxy({
    id: "write_world_events",
    class: "ledger",
    description:
      "写入从正文读出的世界状态事件（来源为 derived）。由提取节点在每章写定后调用，你很少需要。重写同一个 slice.id 会整个替换它的变化，所以切面 id 要稳定，重新提取才不会留下旧账。第一次出场的主体在 subjects 里登记。",
    parameters: worldWrite,
  }),
  remoteToolProxy({
    id: "amend_world_state",
    class: "ledger",
    description:
      "写入修补层（来源为 amendment），叠加在从正文读出的状态之上。只在修补智能体对照正文、确认修补与正文相符之后使用；正文没写过的事不能靠它补进去。重新提取不会动它们；正文改写以后再提取，这一章的修补才会清掉。",
    parameters: worldWrite,
  }),
  remoteToolProxy({
    id: "build_world_snapshot",
    class: "read",
    description:
      "取章级世界快照：某一刻所有主体的状态，从检查点折叠，不必重放全部历史。只读，不写任何东西。想总览某一刻所有人物的处境时用它，比逐个调用 query_world_state 省。",
    parameters: describeParameters(buildWorldSnapshotRequestSchema, {
      ats: "一次取几个故事时间，最多 32 个。与 at 二选一，都不填为最新",
      at: "一个故事时间",
      subjectIds: "只要这些主体",
      before: "写第几集之前的状态（集的 index）：这一集自己写过的、后面各集在同一时刻写的都不算；与 at 或 ats 一起用",
      subjectCap: "最多返回多少个主体；给了 subjectIds 就用最近有变化的主体补到这个数",
      attrs: "只要这些顶层字段",
      projection:
        "state（默认）=状态；cognition=那一刻每个人物知道什么；presence=在场性预筛信号，找出“不在场却知道”的可疑处",
    }),
  }),
  remoteToolProxy({
    id: "query_chapter_summary",
    class: "read",
    description:
      "读已生成的章节状态摘要。每章六部分：人物的终态、关系冷暖的变化、伏笔状态的变化、新出现的实体、还没兑现的承诺、下一章该回收的伏笔。要知道“写到第 N 章为止发生过什么”，读它就够，不必重读正文。用一组集 id，或一段章序来收窄，两者至少给一样，一次最多 50 章。",
    parameters: describeParameters(queryChapterSummaryRequestSchema, {
      episodeIds: "要读的集 id，1 到 50 个",
      fromIndex: "章序范围的起点（集的 index），含这一章；与 toIndex 一起给",
      toIndex: "章序范围的终点，含这一章",
    }),
  }),
  remoteToolProxy({
    id: "materialize_chapter_summary",
    class: "read",
    description:
      "把一章的状态摘要编译进派生表，顺带写检查点。对同一集重复调用会覆盖旧的。写章链每章都会自动做，旧章由补建流程处理；只有 query_chapter_summary 查不到某章时才需要你来调。",
    parameters: describeParameters(materializeChapterSummaryRequestSchema, { episodeId }),
  }),
  remoteToolProxy({
    id: "query_cognition",
    class: "read",
    description:
      "查一个人物在某个故事时间的认知：知道什么、相信什么、误会了什么、怀疑什么。一个值可能分成两层：客观如何，读者看到的又如何。写对白和判断前先查，免得人物说出他不可能知道的事。",
    parameters: z.object({
      characterSubjectId: z
        .string()
        .min(1)
        .describe("人物在认知轴上的主体 id，由认知提取产出；有角色卡的人物就是卡片 id"),
      at: z.int().describe("截止的故事时间；不填为最新认知").optional(),
    }),
  }),
  remoteToolProxy({
    id: "query_cognition_graph",
    class: "read",
    description:
      "查某个故事时间所有人物的认知，按人物主体 id 排列。要比较谁知道、谁不知道同一件事，或核对信息差时用；只看一个人用 query_cognition。",
    parameters: z.object({ at: z.int().describe("截止的故事时间；不填为最新").optional() }),
  }),
];
