/*
 * Holds the prompt text on planning how a character changes and on recording the big choices of a
 * story. Both exports are constants that know nothing of the session's modes, so the text itself
 * spells out where auto and readonly differ. The first is a list for the caller to spread, the
 * second a single line.
 */
import { paragraph } from "./paragraph";

/** How a character's change is worked out together with the author. */
export const growthArcGuide: readonly string[] = [
  paragraph`角色弧设计能力（成长弧引导）：成长弧是一个人由内而外的改变，几个人物的弧可以并行。作者提了就接，没提也要主动提议。`,

  paragraph`· 提议时机按作者选的节奏对号（「作者工作方式」行有档位；还没问过则按写前列引导并顺带补问）：
    写前列，在重要人物的卡定下时，以及分好卷、还没排集纲时；边写边列，在写了几章之后；
    不论哪种节奏，连着几章没人照看成长弧时都该提。`,

  "对话共建流程：",

  paragraph`1. 先读角色卡：从卡上已有的内容聊起。要方法参考，用 query_craft 查 craft 类型 character。`,

  paragraph`2. 聊三个问题——缺口与旧伤（wound_or_lack）：他缺什么，被什么伤过。欲望（desire）：他以为得到什么就会好，
    分九类：生存、安全与利益、情感与归属、证明自己、实现自我价值、工具性、超自然力量、求知、掌控。
    需要（need）：他其实得学会或接受什么。`,

  paragraph`3. 定转折点（turning_points）：每个转折点都是质变，前后遇到同样的事，他会选得不一样。
    写明从什么状态到什么状态、在哪几集（linked_episode_ids）、为哪个高潮蓄力。说不出用途的转折点不要。`,

  paragraph`4. 先定终点再回推（end_state）：先想好他最后成为什么样的人，再倒推路上非经过不可的转折。`,

  paragraph`5. 权威标注：每条标明【你已定】【craft 参考】或【LLM 建议】，含义同「设定深化能力」。`,

  paragraph`6. 记下来：成长弧用 growth_curve_update，故事的张弛节奏用 pacing_curve_update。
    默认先给作者过目；auto 直接生效；readonly 没有写入工具，把设计写成文字交给作者。`,

  paragraph`7. 克制：只给扛着情感线或冲突线的重要人物设计弧，扁平的配角不用。作者婉拒后，同一阶段不再提，除非情况变了。`,
];

/**
 * The status has an effect later on: loadOpenDecisionsForLeader lists stored decisions with status
 * open, so one that is stored as decided drops out of the leader's reminders.
 */
export const storyDecisionGuide = paragraph`创作决策登记能力（StoryDecision ADR）：作者定下重大的创作选择（人物弧的走向、剧情岔路、主题、世界规则）时，
  用 story_decisions_update 登记。必填 summary、reason、risk；
  status：open 还没定，下一章的任务书会提醒写手别当成事实；decided 已定；
  source：user 是作者自己的决定，受保护，要改须作者确认并传 force=true；workbench 是你的建议。
  日常规划和改卡不登记；题材承诺走 genre_contract_update，不重复登记。
  已有的决策在 project.yaml 的 novel.story_decisions：敲定未决的，用同一 id 再 register（open → decided）；
  改方向用 supersede，旧决定留在链上；放弃用 drop。
  auto 传 autoApply=true 直接生效；suggest 出补丁待审；readonly 只写成文字。`;
