import { z } from "zod";

/** What `autoApply` does to a change, in the words of the tool that makes it. */
const AUTO_APPLY = {
  plan: "true=不先问作者，改动立即生效。只有会话处于全权（auto）模式才可以传；默认先呈给作者，由作者决定。首次传 true 会被拦下：重新读取当前数据，逐条核对每项改动，再把同一次调用原样重发，并加上 selfReviewConfirmed=true。",
  settings:
    "true=跳过审阅，直接写入并更新检索（设定卡的来源记为 agent）。只有会话权限为 auto 才可以传；默认产出补丁交作者审阅。首次传 true 会被拦下，自审后加上 selfReviewConfirmed=true 重发。",
  decisions: "true=立即写入（会话须处于全权 auto 模式）；不填则产出补丁，交作者审阅。",
  storySync:
    "true=立即写入（来源记为 agent）。只由 write_chapter 在 auto 模式下、章节走到最终结局时传（accept_as_truth，或放手档采信的升级，后者等同接受）；默认产出一组字段补丁交作者审阅。模型自己传 true 会被自审关拦下，加上 selfReviewConfirmed=true 重发才执行。",
} as const;

/** The two parameters of a tool whose changes go to the author unless the call asks for them to hold at once. */
export function reviewedWrite(change: keyof typeof AUTO_APPLY) {
  const checked = change === "storySync" ? "本次补丁" : "本次修改";
  return {
    autoApply: z.boolean().describe(AUTO_APPLY[change]).optional(),
    selfReviewConfirmed: z
      .boolean()
      .describe(
        `true=你已按系统提示完成自审（重读当前数据，逐条核对过${checked}无误）。首次 autoApply 调用被拦后重发时传 true。`,
      )
      .optional(),
  };
}
