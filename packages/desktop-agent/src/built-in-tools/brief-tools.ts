/*
 * Declares the tools that take in what only the author can tell: the intent of the project, the
 * way of working, notes for the profile and a sample of prose. Each is a remoteToolProxy with an
 * id, a class, a description and a schema, and no execute function is given here. The three that
 * write have class "diff" and add the fields of reviewedWrite("plan") to their own; the request
 * for a sample is a "read" and has none.
 */
import {
  arcTimingAxisSchema,
  characterDepthAxisSchema,
  limitedText,
  outlineDepthAxisSchema,
  structurePatternSchema,
  worldDepthAxisSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";
import { reviewedWrite } from "./reviewed-write";

/**
 * Holds for the note on preferences and for the note in the author's profile alike.
 */
const NOTE_MAX_CHARS = 4000;

/**
 * Each field is optional, because a missing one means that the stored value stays. The two lists
 * are replaced as a whole: to add one taboo to two stored ones, the call must send all three.
 */
const briefUpdates = z.object({
  genre: z.string().describe("题材，如“都市悬疑”").optional(),
  theme: z.string().describe("故事归根结底在讲什么，如“人能不能还清欠下的情”").optional(),
  tone: z.string().describe("基调，如“冷峻克制，偶有冷幽默”").optional(),
  audience: z.string().describe("写给谁看，如“爱推理的成年读者”").optional(),
  length: z.string().describe("篇幅，如“长篇连载，约 200 万字”").optional(),
  structure_pattern: structurePatternSchema
    .describe(
      "结构类型：anchor-single 锚点单线；lotus-converging 总分总莲花，多线汇于一处；main-sub-dual 主副双线；progressive-jigsaw 递进阶梯拼图；parallel-weak 并列弱主线，单元剧；triple-interactive 三线交互，含暗藏线；blank 不预设。拿不准就不填。",
    )
    .optional(),
  rawRequirement: z.string().describe("作者的灵感，用作者的原话，一字不改").optional(),
  taboos: z.array(z.string()).describe("绝不能写的东西。整个替换已存的列表").optional(),
  userConstraints: z.array(z.string()).describe("作者的其他要求。整个替换已存的列表").optional(),
});

/**
 * The axes are not checked against each other: a world laid out "upfront" with a "skeleton"
 * outline is valid. An axis the author never spoke of stays out, so that no guess is recorded as
 * an answer.
 */
const preferenceUpdates = z.object({
  outline_depth: outlineDepthAxisSchema
    .describe("大纲先铺多细：skeleton 只立主线和阶段；volume 逐卷；chapter 细到每一章")
    .optional(),
  arc_timing: arcTimingAxisSchema
    .describe("成长弧什么时候列：upfront 写之前；as_you_go 写了几章、人物活起来以后")
    .optional(),
  world_depth: worldDepthAxisSchema.describe("世界先铺多深：shell 够开篇就行；upfront 先铺开").optional(),
  character_depth: characterDepthAxisSchema
    .describe("角色卡填多全：framework 核心欲望加身份；full 整张填好")
    .optional(),
  note: limitedText(NOTE_MAX_CHARS).describe("作者谈自己怎么写的原话").optional(),
});

/** The author's brief, preferences and profile, and the sample of prose that only the author can give. */
export const briefTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "creative_brief_update",
    class: "diff",
    description:
      "记录这个项目的创作意图。作者说出灵感、改了基调、添了禁忌时用它记下。只改给出的字段，其余不动。题材承诺和世界规则的种子归 genre_contract_update。默认由作者审阅，auto 模式可以立即生效。",
    parameters: z.object({ updates: briefUpdates.describe("只放要改的字段"), ...reviewedWrite("plan") }),
  }),
  remoteToolProxy({
    id: "creative_preferences_update",
    class: "diff",
    description:
      "记录作者在这个项目里喜欢怎么工作，共四条互相独立的轴：大纲深度、成长弧时机、世界深度、角色深度。不要替作者把几条轴对齐：世界要铺得深的人，大纲可能只想要骨架。只记作者明确答过的轴；作者的原话可以留在 note。",
    parameters: z.object({
      updates: preferenceUpdates.describe("只放作者明确答过的轴；没问过的不填，按标准档处理"),
      ...reviewedWrite("plan"),
    }),
  }),
  remoteToolProxy({
    id: "author_profile_update",
    class: "diff",
    description:
      "往作者档案里追加一条对作者的观察：经验深浅、写作习惯、喜欢怎样沟通。档案为所有项目共用，只增不改，用来调整你解释的详略和提问的方式。它不是故事素材，这个项目的人物和情节一概不写进去。",
    parameters: z.object({
      note: limitedText(NOTE_MAX_CHARS).min(1).describe("一条观察，一句短话"),
      ...reviewedWrite("plan"),
    }),
  }),
  remoteToolProxy({
    id: "request_style_input",
    class: "read",
    description:
      "请作者提供想模仿的文字。调用后弹出对话框，作者粘贴一段至少 300 字的范文，可附说明；提交的内容作为新的用户消息回到对话，你再接着做，例如分析文风、做风格卡。适合项目刚起步，或作者想新建、更换风格卡的时候。作者可能取消或跳过，那就在对话里问，绝不自己编一段。",
    parameters: z.object({
      prompt: z
        .string()
        .min(1)
        .describe("显示在对话框顶部的提示，告诉作者贴什么样的段落；超过 300 字会被截断。不填则用默认说明。")
        .optional(),
    }),
  }),
];
