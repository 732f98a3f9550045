/*
 * Declares the search of the shared craft library and the saving of documents into it. The search
 * takes its parameters from the shared query schema, with the query replaced by a plain string and
 * each field described through describeParameters; saving spells out its own schema. Because a
 * plain string may be empty, a call with an empty query and only tags passes validation, which is
 * how browsing by tag works.
 */
import { formatCraftTypeVocab, nonEmptyText, tessaryCraftQuerySchema } from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";
import { describeParameters } from "./describe-parameters";

/**
 * Built once when the module loads, one paragraph per line. The craft_type parameter refers the
 * model to the word list in this description, so the vocabulary line has to stay here.
 */
export const QUERY_CRAFT_DESCRIPTION = [
  "检索全局写作技法参考库（爽点、金手指、题材套路、桥段、节奏、力量体系、结构类型、人物设计），返回可参考的技法文档。设计设定、情节或题材承诺之前先查；故事自己的内容用 query_story。",
  "混合检索：关键词 + 语义向量 + RRF + rerank。",
  formatCraftTypeVocab(),
  "命中里会有技法卡：主张、关键操作、适用场合、反例、几个来源各自的说法。卡的最后一行「标签: #…」是它的自由标签，可用 tags 参数按标签查：命中任一个即召回（OR），单独用，或与 query、craft_type 合用。",
].join("\n");

/**
 * Carries the same vocabulary as the search description, so that documents are filed under the
 * types the model is later told to search by.
 */
const SAVE_CRAFT_DOC_DESCRIPTION = [
  "把调研结论或写作技法整理成文档，存进全局技法库 ~/.brimel/craft-kb/。所有项目共用，存好后 query_craft 立刻能查到。",
  "文档是带 front matter 的 Markdown（id、技法类型、标签，以及来源网址与取得日期）。适合别的书也用得上的东西：写作技巧、题材研究、桥段与套路笔记、世界构建材料。只属于这个故事的设定不存这里。",
  formatCraftTypeVocab(),
].join("\n");

/** Knowledge of the craft, shared by all projects. */
export const craftTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "query_craft",
    class: "read",
    description: QUERY_CRAFT_DESCRIPTION,
    parameters: describeParameters(tessaryCraftQuerySchema.extend({ query: z.string() }), {
      query:
        "自然语言查询，如“爽点设计”“主角金手指的限制”“都市文的套路”。与 tags 合用时进一步收窄；只按标签浏览就留空字符串。",
      craft_type: "技法类型，取自说明里的词表，或自造更精确的值；不填则全部",
      tags: "按自由标签过滤技法卡，命中任一个即召回（OR）。不带 # 号",
      k: "返回多少篇，默认 10",
    }),
  }),
  remoteToolProxy({
    id: "save_craft_doc",
    class: "write",
    description: SAVE_CRAFT_DOC_DESCRIPTION,
    parameters: z.object({
      craft_type: nonEmptyText.describe("技法类型。先从说明里的词表挑，也可自造更精确的值"),
      title: nonEmptyText.describe("标题，写得明白、好搜；文件名和检索里的名称都由它而来"),
      content: nonEmptyText.describe("Markdown 正文，开头最好有一段分条的摘要"),
      tags: z.array(nonEmptyText).describe("正交标签（题材、相关部件），供过滤").optional(),
      sourceUrl: nonEmptyText
        .describe("来源网址，取自 wiki_read、web_fetch 或 web_search；写进 front matter 作出处")
        .optional(),
      sourceNote: nonEmptyText.describe("来源说明：许可、可信度、有没有互相印证").optional(),
      filename: nonEmptyText
        .describe("自定文件名（不带扩展名）。不填由标题派生；重名时加 -2，不会覆盖已有文档")
        .optional(),
    }),
  }),
];
