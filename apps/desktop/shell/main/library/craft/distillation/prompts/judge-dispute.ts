/*
 * Words the question whether two claims that teach the same move contradict each other;
 * differences in wording, detail, stress or use case are not to count as a dispute.
 */
import { TEXT_ONLY } from "../../../../models/model-gateway/text-only";

export const DISPUTE_SYSTEM_PROMPT = `你是手艺卡主张的分歧裁判。给你两条主张，来源不同，讲的是同一招；你判断它们的意思是不是相反，也就是教法冲突：一条说要这样做，另一条说不要这样做。
只判断是否相反，不判断谁对；有分歧的留给作者自己审。说法不同、详略不同、侧重不同、适用场景不同，都不算相反。
${TEXT_ONLY}
只输出一个 JSON 对象，前后不带别的字，也不加代码围栏：dispute 是 true 或 false，reason 用一句话说明依据，两项都要有。例如：{"dispute":true,"reason":"一条主张开篇就交代身世，另一条主张身世至少压到第三章。"}`;

export const buildDisputeUserPrompt = (existingCondensed: string, newCondensed: string): string =>
  `【既有卡主张】\n${existingCondensed}\n\n【新主张】\n${newCondensed}`;
