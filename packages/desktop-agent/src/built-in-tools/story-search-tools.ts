import {
  catalogEntriesRequestSchema,
  getEntryRequestSchema,
  relationQuerySchema,
  tessaryStoryQuerySchema,
} from "@tessary/shared-contracts";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";
import { describeParameters } from "./describe-parameters";

/** Finding what the work holds. */
export const storySearchTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "query_story",
    class: "read",
    description:
      "在项目知识库里查写作素材：设定卡、长篇设定文档、已写正文的段落、每章摘要。按意思或按关键词都能查到。正文命中会标明出处（第 N 章 第 a-b 段），可以据此用 chapter_read 核对上下文。要用到写过的东西，先查这里，不必一章章翻。可按条目类型和卡片状态过滤。想看全部有哪些条目，用 catalog_entries。",
    parameters: tessaryStoryQuerySchema,
  }),
  remoteToolProxy({
    id: "query_relations",
    class: "read",
    description:
      "从一个条目出发，沿关系图找出结构上相连、字面上却不相似的条目：关系网、伏笔链、因果链。补的是 query_story 的盲区：给一个角色，能找回他的对手、盟友和师长。安排谁会被牵连、谁有理由插手时用。",
    parameters: describeParameters(relationQuerySchema, {
      seed_entry_id: "起点条目的 id，一般取 query_story 返回的 entryId，或设定卡的 id",
      depth: "走几步，默认 2，最多 5；1=只看直接相连的",
      budget: "最多返回多少条，默认 20，最多 100",
      relation_type:
        "只走这种关系：alliance 同盟、rivalry 敌对、mentor 师徒、family 亲属、romance 恋慕、secret 秘密、debt 亏欠、organization 同属组织、custom 自定；不填则全部",
      visibility:
        "只走这种可见性的关系，从读者的角度看：public 公开、secret 只有当事人知道、one_sided 只有一方知道；不填则全部",
    }),
  }),
  remoteToolProxy({
    id: "catalog_entries",
    class: "read",
    description:
      "逐行列出实体目录：角色、地点、物品、组织、规则等设定卡和设定文档。每行有 id、类型、名称、短摘要和出场统计（出场章数、最近一次在哪章）。query_story 找相关的，目录看全部：回答“都有哪些人物”“是不是漏了谁”时用它。分页返回并给出总数，默认每页 20 行，最多 100 行。看某一条的全文用 get_entry。",
    parameters: catalogEntriesRequestSchema,
  }),
  remoteToolProxy({
    id: "get_entry",
    class: "read",
    description:
      "打开一个条目的完整记录：名称、类型、一段摘要、全文、卡片状态、出场统计。翻过目录想细看一条，或动笔前要核准某个设定时用。",
    parameters: getEntryRequestSchema,
  }),
];
