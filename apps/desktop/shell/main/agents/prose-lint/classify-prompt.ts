/*
 * Puts together the texts for a model that judges lint findings. A fixed system instruction goes
 * with a user prompt that carries the findings as JSON, and a nudge asks for plain JSON after a
 * reply that could not be parsed.
 */
import type { LintProjection } from "@tessary/desktop-agent";

export const LINT_CLASSIFY_SYSTEM_PROMPT = `你是一位严格的中文小说编辑，正在复核一份静态检查工具的命中清单。
静态规则只会定位疑似有机器腔的地方，不下判断；你的任务是根据摘录，判断每组命中里有多少是真问题，并指出修改方向。
对每个规则组，用 0 到 1 的小数给出 truePositiveRatio：其中真问题所占的比例。真问题指确实读来像机器写的、套路化的文字；作者有意的风格和误报都不算。
再给出一句中文 note：以真问题为主的，说清怎么改；以误报为主的，说清为什么多半不是问题。
只输出一个 JSON 对象，不要输出别的内容，也不要用 Markdown 代码围栏。
对象的形状是：{"verdicts":[{"ruleId":"规则的 id","truePositiveRatio":0.0,"note":"一句话"}]}
verdicts 必须覆盖输入里的每一个规则组，不得编造输入以外的 ruleId。`;

export const LINT_CLASSIFY_RETRY_NUDGE =
  "你上次的回复无法解析为 JSON。请重新输出，只给 JSON 对象本身，不要代码围栏，也不要任何解释。";

/**
 * Naming the three fields keeps whatever else the projection object may carry out of the prompt.
 */
export function buildClassifyPrompt({ findings, densityIssues, truncated }: LintProjection): string {
  return [
    "以下是静态检查工具对全稿扫描的命中清单：findings 按规则分组，附去重后的摘录；densityIssues 是各章的密度指纹。",
    "",
    JSON.stringify({ findings, densityIssues, truncated }),
    "",
    "请按系统指令逐个规则组给出 verdicts JSON，覆盖清单与密度指纹中的每一个 ruleId。",
  ].join("\n");
}
