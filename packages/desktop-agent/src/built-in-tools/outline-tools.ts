/*
 * Declares the tools that plan the work: overview, outline, episodes, decisions, genre contract
 * and stale marks. They are plain proxies except outline_update, whose wrapper forwards the call
 * and, if a field patch comes back, reads the stored outline and appends hints on gaps. Updates
 * come in two styles: the outline and the genre contract take members whose lists replace the
 * stored ones, while episodes and decisions take at least one action, applied in order. Phase ids
 * link the levels, since an episode names its volume through phase_ref, so phases are best settled
 * before episodes.
 */
import {
  commitmentEntrySchema,
  creativeFieldKeySchema,
  episodeActionSchema,
  majorTurningPointSchema,
  nonEmptyText,
  outlinePhaseSchema,
  storyDecisionActionSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";
import { outlineUpdateWithQualityGates } from "./outline-quality";
import { reviewedWrite } from "./reviewed-write";

/**
 * Every member is optional so that a call can send only what changes: an outline with just
 * ending_direction is valid. Absent means keep, while "" or [] means clear. Lists are replaced
 * whole, so sending one anchor where three are stored proposes a list of one. The quality gates
 * merge in the same way, laying proposed members over stored ones at the top level only. They look
 * up central_conflict, major_turning_points and ending_direction by name, so renaming one of these
 * here alone would have it reported as lacking even when it is filled in.
 */
const outline = z
  .object({
    story_type: z.string().describe("Story type / genre framing").optional(),
    writing_style: z.string().optional(),
    main_goal: z.string().describe("Protagonist primary goal / dramatic question").optional(),
    phases: z
      .array(
        outlinePhaseSchema.extend({
          id: z.string().describe('Stable phase id, e.g. "phase-1"; episodes refer to it, so never renumber'),
        }),
      )
      .describe(
        "The phases or acts in order, one phase = one volume. Replaces the whole list: include every phase you want to keep.",
      )
      .optional(),
    central_conflict: z
      .string()
      .describe("The conflict that runs through the whole story: who wants what, who opposes it, what is at stake")
      .optional(),
    major_turning_points: z
      .array(majorTurningPointSchema)
      .describe(
        "Typed anchors: core-anchor = where the lines meet (final battle, great reveal), secondary-anchor = a station on the way, fork-point = where the story could part. Replaces the whole list: include the anchors you want to keep.",
      )
      .optional(),
    ending_direction: z.string().describe("Where the story lands, in one sentence").optional(),
    constraints: z.array(z.string()).optional(),
    characters: z.string().optional(),
    arc_design_notes: z
      .string()
      .describe(
        "Free notes on how characters grow, not structured data: the arc of each character goes through growth_curve_update",
      )
      .optional(),
    pacing_design_notes: z
      .string()
      .describe("Free notes on pacing, not structured data: the pacing curve goes through pacing_curve_update")
      .optional(),
  })
  .describe(
    'What is to change. Members you leave out stay as they are; "" or [] clears one. A list is replaced whole, so merge your change into what outline_read returns.',
  );

/** The outline, the overview and what the work promises to be. */
export const outlineTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "project_meta",
    class: "read",
    description: "Read the project metadata (project.yaml).",
    parameters: z.object({}),
  }),
  remoteToolProxy({
    id: "overview_update",
    class: "diff",
    description:
      "Propose an update to the project overview / metadata (title, logline, synopsis, genre, theme, tone). Does NOT apply directly — produces a patch for user review on the Overview page.",
    parameters: z.object({
      name: z.string().describe("Project / story title").optional(),
      logline: z.string().describe("One-sentence hook").optional(),
      synopsis: z.string().describe("Short synopsis / blurb").optional(),
      genre: z.string().optional(),
      theme: z.string().optional(),
      tone: z.string().optional(),
    }),
  }),
  remoteToolProxy({
    id: "outline_read",
    class: "read",
    description: "Read the project outline (structured outline_v2 from project.yaml).",
    parameters: z.object({}),
  }),
  outlineUpdateWithQualityGates({
    id: "outline_update",
    class: "diff",
    description:
      "Propose an update to the project outline. Does NOT apply directly — produces a patch for user review in the outline panel. Send only the members that change: the others stay as they are. The reply may end with quality hints on gaps in the outline; they block nothing.",
    parameters: z.object({ outline }),
  }),
  remoteToolProxy({
    id: "episode_outlines_update",
    class: "diff",
    description: `提议增量修改集纲。集纲是大纲与正文之间的一层：大纲把故事分成卷（阶段），集纲把每一卷分成集，一集约等于一章的情节单元。默认产出补丁交作者审阅。
一集的字段：id、index（故事中的次序，全书接着排，不按卷重来）、title 必填；purpose 这一集为什么非有不可；summary 梗概；core_event 核心事件；character_progressions 人物在这一集从什么状态（from）变到什么状态（to），和成长弧的 linked_episode_ids 对上；emotional_beats 情绪节拍；pacing_beats 张弛节拍；foreshadowing 埋下的伏笔；payoffs 回收的伏笔；hook 留给下一集的钩子；dependsOn 依赖的前集 id；phase_ref 所属卷，填大纲阶段的 id，指向不存在的阶段会保留下来并在回复里提醒你修正；status 为 planned / drafted / revised / locked。`,
    parameters: z.object({
      actions: z
        .array(episodeActionSchema)
        .min(1)
        .describe(
          "按顺序执行。add_episode：带完整的一集，id 已存在或同批重复、index 已有别的集，都会被拒绝。update_episode：episodeId + patch，只改给出的字段，id 不能改；phase_ref 传 null 表示脱离所属卷。remove_episode：不存在则忽略；场景结构、伏笔台账、成长弧里仍指向它的地方会在回复里列出，由你接着清理。",
        ),
      ...reviewedWrite("plan"),
    }),
  }),
  remoteToolProxy({
    id: "story_decisions_update",
    class: "diff",
    description:
      "登记或更新创作决策（像架构决策记录那样留下来龙去脉）。只登记重大的创作岔路：人物弧的走向、剧情分叉、主题取舍、世界规则；日常规划不登记。登记前先在项目配置的 novel.story_decisions 下看已有决策的 id 和状态：改变方向用 supersede，旧决策留在链上；放弃用 drop，不要另起一条把它盖住。",
    parameters: z.object({
      actions: z
        .array(storyDecisionActionSchema)
        .describe(
          "按顺序执行。register：登记新决策；id 已存在则更新它（open→open），或把它敲定（open→decided）。supersede：oldId 被新的 decision 取代。drop：放弃 id，reason 留档。每条 decision 必填 id、summary（定了什么）、reason（为什么）、risk（选错的代价）；alternatives 写考虑过的其他走法。status：open 还没定，会提醒下一章的写手别写死；decided 已定，审章时会核对。source：user 作者自己的决定，受保护，要改须传 force；workbench 你的建议；director 导演登记。",
        ),
      ...reviewedWrite("decisions"),
      force: z
        .boolean()
        .describe("改写、取代或放弃 source=user 的决策时必须为 true。那是作者自己的决定，先征得作者同意。")
        .optional(),
    }),
  }),
  remoteToolProxy({
    id: "genre_contract_update",
    class: "diff",
    description:
      "提议更新题材契约：核心承诺、世界规则的种子、题材标签。先用 query_craft 查这个题材的 playbook，再和作者商定。不直接写入，产出字段补丁交作者审阅。给出的列表会整个替换已存的那一份，要保留的条目一并带上；没给出的列表不动。",
    parameters: z.object({
      genre_tags: z
        .array(nonEmptyText)
        .describe("自由标签：题材方向、世界、玩法、风格基调、叙事套路、人物处境、受众、篇幅")
        .optional(),
      commitments: z
        .array(commitmentEntrySchema)
        .describe("对读者的承诺。type 为自由分类，如 HE、BE、CP、爽点底线、题材核心承诺；content 写明承诺什么")
        .optional(),
      world_constitution: z.array(nonEmptyText).describe("世界规则的种子，写成不可能清单：“绝不出现X”").optional(),
    }),
  }),
  remoteToolProxy({
    id: "list_stale_fields",
    class: "read",
    description:
      "列出带过期（stale）标记的创作字段。作者改了一处，依赖它的下游字段就会被标记。作者问“这次改动影响了什么”，或你要决定该重算哪些内容时，先拿这份清单当候选，再派发涟漪诊断（diagnose_impacts）或建议重算。",
    parameters: z.object({}),
  }),
  remoteToolProxy({
    id: "dismiss_stale_fields",
    class: "read",
    description:
      "清除指定字段的过期标记。只在作者表示这次改动不影响它们、不必往下传时使用。直接写字段的元数据，不出补丁也不必审阅：标记是机械记号，不是创作内容。作者锁定的字段清不掉，要作者先解锁。",
    parameters: z.object({
      fields: z
        .array(creativeFieldKeySchema)
        .min(1)
        .describe(
          "要清除标记的字段：creative_brief、world_setting、outline、episode_outlines、growth_curve、pacing_curve、emotion_curve、asset_cards、relationship_graph、promise_registry、info_release_map、scene_graph",
        ),
    }),
  }),
];
