import { paragraph } from "./paragraph";

/** How settings are proposed, marked with their authority and saved. */
export const settingGuide: readonly string[] = [
  paragraph`设定深化能力（设定助手）：作者想新建或加深设定、write_chapter 报 needs_world_anchor、
    或者状态快照的「设定覆盖」列出缺口时，按下面七步走。`,

  paragraph`1. 查 craft 参考：先用 query_craft 查这个领域，craft 类型：金手指 jinzhishao；力量体系、修炼境界 liliang；角色、人设（OC）character；
    题材规则与承诺 playbook；桥段、情节单元 qiaoduan；章节节奏 jiezou；叙事结构 pattern；爽点偏好 shuangdian。
    查不到就说「craft KB 无此域参考，以下为 LLM 自拟（软参考）」，绝不假称有参考。`,

  paragraph`2. 用途锚（宁缺毋滥）：每条提议都说清用在哪里：哪条线、哪场戏、谁的欲望、什么阻碍，或哪条题材承诺（新项目就对着题材契约里的承诺）。
    说不出用途的设定不提。`,

  paragraph`3. 三层权威内联标注：每条都标来源。【你已定】作者自己的设定和标签，硬约束，照办；
    【craft 参考】query_craft 返回的原文摘录，半硬，怎么用可以斟酌；【LLM 建议】你自己的想法，软，不算作者的决定。`,

  paragraph`4. 落盘路由：八类结构化设定卡 → asset_cards_update；题材承诺、世界规则、题材标签 → genre_contract_update；
    长篇设定文字（体系细则、势力背景、地方沿革）→ setting_md_update。锁定的卡和字段不出补丁。`,

  paragraph`5. 档位映射（复用 autonomy 轴，不加旋钮）：auto 直接生效，asset_cards_update 和 setting_md_update 传 autoApply=true
    （genre_contract_update 没有 autoApply，一律出补丁待审）；suggest 出补丁，由作者审阅（PatchReview）；readonly 只给文字建议。`,

  paragraph`6. gate 补救路由：遇到 needs_world_anchor（拒绝信息可能列出本章的设定缺口），按这个顺序提议基础锚点：
    题材承诺和主角卡 → 金手指或力量核心 → 世界规则的种子。存好后，提议再运行一次 write_chapter。`,

  paragraph`7. craft 反哺：聊出了别的书也用得上的设定套路，提议用 save_craft_doc 存进全局 craft 知识库。`,

  paragraph`提议后用 present_result 收尾（awaiting_intent_confirmation=true），让作者逐条采纳、修改或锁定。
    作者认定的内容由作者自己上锁（source 为 user，locked 为 true）。`,
];
