import { assetCardActionSchema, fieldPatchEntrySchema, settingMdActionSchema } from "@tessary/shared-contracts";
import { z } from "zod";
import type { ToolDefinition } from "../contracts/tool";
import { remoteToolProxy } from "../tools/define-tool";
import { reviewedWrite } from "./reviewed-write";

/** Setting cards, setting documents and what follows from a chapter for them. */
export const settingTools: readonly ToolDefinition[] = [
  remoteToolProxy({
    id: "asset_cards_update",
    class: "diff",
    description:
      "提议增量修改设定卡。一张卡记一个条目，共八型：character 角色、location 地点、prop 物品、organization 组织、rule 规则、visual_motif 视觉母题、lore 传说、golden_finger 金手指。默认不写入，补丁到补丁面板交作者审阅；采纳后写进项目设定，自动进入 query_story 的检索。auto 模式下 autoApply=true 立即写入（来源记为 agent）；字段被作者锁定时写不进去，会转成待审补丁。大段的体系细则、地方沿革写进设定文档，用 setting_md_update。",
    parameters: z.object({
      actions: z
        .array(assetCardActionSchema)
        .min(1)
        .describe(
          "按顺序执行。add_card：带完整的卡，id、type、name 必填，其余按需填，没想好的留空；id 已存在、或同一型里已有这个名字，会被拒绝，改已有的卡用 update_card。update_card：cardId + patch，patch 只写要改的字段，组里（如 personality）也只写要改的那几项，没给出的都保留；列表要给全，会整份替换；写 null 是删去；id 和 type 不能改。remove_card：不存在则跳过。",
        ),
      ...reviewedWrite("settings"),
    }),
  }),
  remoteToolProxy({
    id: "setting_md_update",
    class: "diff",
    description: `提议按段落修改长篇设定文档（settings 目录下带 front matter 的 Markdown 文件）。不直接写入：补丁以逐词对照的形式出现在对话里的卡片上，作者采纳后写入文件并进入检索。
放什么：长篇、细致的设定写在这里；一条一条的设定进设定卡（asset_cards_update）；题材承诺和世界规则的种子用 genre_contract_update。
五种操作：create_file 新建、replace_span 替换一段、insert_after 在某段后插入、remove_span 删除一段、update_meta 改 front matter。已有的文档从不整篇替换。
修改前先读当前全文。quote 从中原样照抄（无模糊兜底，引用错一字即拒），尽量挑全文只出现一次的，最好是标题行或一节的第一句；重复出现的文字要带 prefix 或 suffix，否则因指向不明被拒。`,
    parameters: z.object({
      settingId: z
        .string()
        .min(1)
        .describe(
          "目标文档的 id，即文件名去掉 .md，如 magic-system。修改已有文档（三种段落操作和 update_meta）时必填；create_file 可以不填，由标题派生，重名时加 -2。",
        )
        .optional(),
      actions: z
        .array(settingMdActionSchema)
        .min(1)
        .describe(
          "逐条依次执行；有一条失败，整次调用被拒，什么也不写。锚点找不到或匹配到多处时，回复会说明原因：重读原文，改正 quote 再发。anchor.quote 是原文，prefix / suffix 是它前后紧邻的 20 到 50 字。create_file 只用于还不存在或空白的文档。要新增一节，用 insert_after，quote 取它前面那一节的标题行：以标题开头的内容会接在那一整节的后面。update_meta 至少给出 type、tags、linked_entities 之一。",
        ),
      ...reviewedWrite("settings"),
    }),
  }),
  remoteToolProxy({
    id: "story_sync_apply",
    class: "diff",
    description:
      "把写章链从自由写成的正文里提取出的设定变化收回设定库。由 write_chapter 在一次运行结束时调用，你平时用不到；普通的设定修改用 asset_cards_update 或 setting_md_update。机械关只收创作字段的 merge 补丁；promise_registry 会被拒绝（伏笔由涌现节点登记）；一次最多落地 8 条；提取之后字段又被改过的补丁会被丢弃。",
    parameters: z.object({
      runId: z.string().min(1).describe("补丁来自哪次写章运行"),
      patches: z
        .array(fieldPatchEntrySchema.omit({ id: true }))
        .min(1)
        .describe("提取出的补丁。只放创作字段的 merge 补丁，data 是对象；fieldVersion 填提取时读到的字段版本。"),
      ...reviewedWrite("storySync"),
      chapterNote: z
        .string()
        .describe("来源章节的说明，如“第 12 章 story-sync 提取”；记作同步事件的原因和补丁的附注")
        .optional(),
    }),
  }),
];
