/*
 * Lets the model declare why its turn stops and ends the run with that declaration. A valid call
 * yields a short confirmation text and a flag in the metadata; a call that fails the schema yields
 * an error text without the terminal mark.
 */
import { z } from "zod";
import type { ToolResult } from "../contracts/tool";
import { defineTool } from "../tools/define-tool";
import { withParameters } from "../tools/with-parameters";

const title = "present_result";

/**
 * One schema both describes the tool to the model and checks the call.
 */
const parameters = z.object({
  awaiting_intent_confirmation: z
    .boolean()
    .describe("true=你在等用户确认意图（复述了理解/方案，等用户回应）；false=本轮已完成，正常停下。"),
  summary: z.string().describe("可选：一句话总结这次呈现的内容（便于用户快速理解你停下时说了什么）。").optional(),
});

/** The leader's last act of a turn: it says what kind of stop this is, and the run ends. */
export const presentResultTool = defineTool({
  id: "present_result",
  class: "read",
  description: `Tessary 工作台收尾声明（plan/discuss 模式必用）。每次把结果摆到用户面前、停下来等回应之前，都要调用它，说明这一停是什么性质。
**呈现用的回复（讨论、解释、评审等，不含章节正文和改好的文稿）要写在调用本工具的同一条消息里：这是最后一次调用，调用后本轮立即结束，没有机会再补一条消息。**
awaiting_intent_confirmation=true：你复述了理解或方案，在等用户回应。false：这一轮做完了（回答了问题、办完了事），正常停下，不等确认。`,
  parameters,
  execute: withParameters(
    parameters,
    ({ awaiting_intent_confirmation: awaitingIntentConfirmation, summary }): ToolResult => {
      // With true and the summary "大纲" the output reads 已呈现（等用户确认意图）：大纲. An empty summary is falsy
      // and gives the same text as a missing one.
      const state = awaitingIntentConfirmation ? "等用户确认意图" : "本轮完成";
      return {
        title,
        output: summary ? `已呈现（${state}）：${summary}` : `已呈现（${state}）。`,
        metadata: { presentResult: { awaitingIntentConfirmation } },
        terminal: true,
      };
    },
    (error) => ({ title, output: `Error: ${z.prettifyError(error)}` }),
  ),
});
