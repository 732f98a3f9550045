/*
 * Builds the two chat messages that ask a model to derive patches for the story's fields from a
 * freshly written chapter. The system message holds the fixed rules and the reply's shape; the
 * user message carries the chapter and a chosen part of the story context as indented JSON.
 */
import type { StorySyncContext, StorySyncRequest } from "./story-sync-request";

/** The system prompt, and the chapter with its story as JSON. */
export function buildStorySyncMessages({
  runId,
  chapterId,
  candidate,
  context = {},
}: Pick<StorySyncRequest, "runId" | "chapterId" | "candidate" | "context">) {
  // Members are picked by name, which fixes their order and keeps out anything not listed.
  // `JSON.stringify` leaves out undefined members, so without a context the model sees `"context":
  // {}`.
  const task = {
    task: "derive story sync patches from chapter candidate",
    output: "JSON only",
    runId,
    chapterId,
    candidate,
    context: Object.fromEntries(CONTEXT_MEMBERS.map((member) => [member, context[member]])),
  };
  return [
    { role: "system" as const, content: STORY_SYNC_SYSTEM_PROMPT },
    { role: "user" as const, content: JSON.stringify(task, null, 2) },
  ];
}

/** In the order in which the model reads them. */
const CONTEXT_MEMBERS: readonly (keyof StorySyncContext)[] = [
  "chapterId",
  "chapterNumber",
  "novelTitle",
  "creativeBrief",
  "worldSetting",
  "assetCards",
  "otherCards",
  "relationshipGraph",
  "episodeOutlines",
  "growthCurve",
  "pacingCurve",
  "emotionCurve",
  "fieldVersions",
];

/**
 * Keep these rules in step with the parsing of the reply. A `field` that is no creative field
 * refuses the whole reply, while a patch with another action than merge, or with a version that
 * differs from the one expected, is silently left out.
 */
export const STORY_SYNC_SYSTEM_PROMPT = `你是 story-sync-agent。你通读刚写成的一章，从中提取必须回流到项目创作字段的最小安全补丁。

只输出 JSON：不要 Markdown，不要解释，不要代码围栏。输出的形状如下：
{
  "runId": "string",
  "chapterId": "string",
  "summary": "string",
  "patches": [
    {
      "field": "asset_cards" | "relationship_graph" | "world_setting" | "outline" | "growth_curve" | "pacing_curve" | "emotion_curve" | "creative_brief" | "scene_graph",
      "action": "merge",
      "data": {},
      "fieldVersion": 0,
      "generatedBy": "story-sync-agent"
    }
  ]
}

规则：
1. 只提出本章正文有明确依据的补丁。拿不准时，patches 返回空数组。
2. action 只用 merge，不用 set 或 delete，以免覆盖作者锁定的内容。
3. field 只用上面列出的九个。episode_outlines 不在其中：它是写作之前的规划清单，从正文倒推它不是你的任务，提出来也会被投影层拒收。
4. fieldVersion 照抄 context.fieldVersions 中该字段的当前版本，找不到则使用 0。
5. 优先提取道具、身份线索和关系变化。不要改写章节正文。
6. data 必须是可以合并的对象，只写有变化的部分，用正文的语言写。asset_cards 的 data 是一张卡片：补充已有卡片时带上它的 id；新卡片要写全 id、type 和 name。context.assetCards 是本章写到的卡片，其余已有的只在 context.otherCards 里列出名字：不要为它们再建新卡，要补充，id 就写它的名字。growth_curve 的 data 要带上人物的 character_id。
7. 不要提取 promise_registry（读者债台账）。登记读者债由 promise 涌现节点负责。
8. 不要提取状态变化：境界提升、受伤、所在位置、情绪、关系冷暖，都归世界状态引擎的五轴管理。卡片只收结构性的设定：
   - 新实体首次登记：新出现的势力、人物、道具或建筑，各建一张卡片；
   - 规则确立：金手指或世界的某条新规则，第一次在正文中讲明；
   - 定义变化：正文改写了已有卡片所下的定义。
   relationship_graph 同样只收结构性的关系，例如势力之间新结成的同盟或新形成的对立；关系冷暖的变化归世界状态的关系轴。`;
