/*
 * Turns the author's latest writing sample into a draft style card, without writing it to the
 * project. The sample is taken from the session's messages, measured, and sent to a child agent
 * together with its computed statistics. A usable answer gets the statistics and the sample added
 * to it and is then drafted against the current card. Every step can end the run early with a
 * refusal that says what to do next, and the length is checked before the agent is asked, so an
 * unfit sample costs no agent run.
 */
import {
  computeStyleStats,
  errorMessage,
  parseStyleInputMessage,
  renderStyleStatsBlock,
  type StyleInput,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { askAgent } from "../child-agents/ask-agent";
import type { ToolContext, ToolResult } from "../contracts/tool";
import { NO_TOOL } from "../contracts/tool-ids";
import { logger } from "../runs/logger";
import { getSession } from "../sessions/session-store";
import { draftStyleCard, withSample, withStatistics } from "../style-card/card-draft";
import { readStyleCard } from "../style-card/card-file";
import { defineTool } from "../tools/define-tool";
import { refusal } from "./refusal";

const toolId = "dispatch_style_analyzer";
/**
 * Looked for at the start of the analyst's trimmed answer; the agent has to open with exactly
 * these characters for its refusal to be recognised.
 */
const INSUFFICIENT_MATERIAL_PREFIX = "材料不足";
/**
 * Both limits are inclusive: 300 and 100000 characters pass, 299 and 100001 do not. The refusal
 * texts and the tool description spell out such numbers by hand, so a change here has to be
 * carried over there.
 */
const MIN_FRAGMENT_CHARS = 300;
const MAX_FRAGMENT_CHARS = 100_000;

export const styleAnalyzerTool = defineTool({
  id: toolId,
  class: "diff",
  description: `把作者最近提交的范文交给文风分析师，产出风格卡草案。分析师通读九遍：叙述者声音、句法与节奏、叙事节奏、对话、描写的取舍、意象与比喻、情绪手法、信息处理、人物呈现与期待管理；每条观察都带原文引句和写手能照做的模仿指令，另附最能代表这个声音的连续节选和范文全文。
草案交作者审阅，采纳后成为本项目的风格卡（settings/style.md），此后写章和润色都参照它。换一段范文再调用，就整卡重做。
不用传参数：它自己取作者在范文对话框里最近提交的那段，原样交给分析师，你不用也不要复述。还没有范文时，它会让你先用 request_style_input 请作者提供（至少 300 字正文，可附备注）。答“材料不足”，就请作者换一段更长的。`,
  parameters: z.object({}),
  // The arguments are ignored: the sample comes from the session alone, so the model cannot
  // shorten or reword it on the way.
  execute: (_, context) => analyseStyle(context),
});

const refuse = (reason: string, output: string) => refusal(toolId, reason, output);

async function analyseStyle(context: ToolContext): Promise<ToolResult> {
  const sample = latestSample(context.sessionId);
  // `latestSample` returns either a sample or a finished refusal, and only the refusal has an
  // `output`.
  if ("output" in sample) return sample;
  const { fragment, notes = "" } = sample;
  const stats = computeStyleStats(fragment);
  const misfit = refuseLength(stats.totalChars);
  if (misfit) return misfit;

  // Rendered once and used twice: the analyst reads this block, and the same block goes into the
  // card.
  const styleStats = renderStyleStatsBlock(stats);
  const { content, error, unavailable } = await askAgent(context, "style-analyzer-agent", {
    variables: { sourceMaterial: fragment, styleStats, userNote: notes },
    allowedTools: [NO_TOOL],
    warning: `${toolId}: the analyst failed`,
  });
  if (unavailable) {
    logger.warn({ projectPath: context.projectPath }, `${toolId}: no agent can be asked here`);
    return refuse("dispatch-unavailable", "风格分析派发通道不可用（当前会话未注入子 agent 执行器）。请稍后重试。");
  }
  if (error !== undefined) return refuse("dispatch-failed", `风格分析派发失败（${error}）。请重试。`);
  const answer = content?.trim();
  if (!answer) return refuse("empty-output", "风格分析师返回了空结果（可能被中断或超时）。请重试。");
  // Has to come before the card is built, or the analyst's explanation would itself be proposed as
  // a style card.
  if (answer.startsWith(INSUFFICIENT_MATERIAL_PREFIX)) {
    const output = `材料不足——分析师未产卡。请作者补一段更长的文风片段（建议 300 字以上、最好 800 字以上的连续正文）重新提交后再派发。分析师说明：${answer}`;
    return refuse("insufficient-material", output);
  }
  // Statistics go in first and the sample second, so `withSample` works on a body that already
  // holds the statistics.
  return proposeCard(context.projectPath, withSample(withStatistics(answer, styleStats), fragment));
}

/** What the author submitted last decides, even if it is of no use: an older sample is not what they want now. */
function latestSample(sessionId: string): StyleInput | ToolResult {
  const session = getSession(sessionId);
  if (!session) return refuse("session-missing", "当前会话不可用，无法提取文风片段。");
  // Walks from the newest message back. Messages that are not from the user, or do not parse as a
  // submission, are passed over; the first submission met ends the search, blank or not.
  for (const { role, content } of session.messages.toReversed()) {
    const sample = role === "user" ? parseStyleInputMessage(content) : null;
    if (!sample) continue;
    if (sample.fragment.trim()) return sample;
    return refuse("empty-fragment", "作者最近一次提交的片段正文是空的——请作者重新提交（原文必填）。");
  }
  const output =
    "本对话里还没有作者提交的文风片段。先用 request_style_input 请作者在弹出的对话框里粘贴想模仿的小说片段（至少 300 字，可附备注），作者提交后再调用本工具分析。";
  return refuse("no-style-input", output);
}

function refuseLength(chars: number): ToolResult | undefined {
  if (chars < MIN_FRAGMENT_CHARS) {
    const output = `材料不足——提交的片段只有 ${chars} 字（不足 300 字），分析师无法从中读出稳定的文风习惯。请作者补一段更长的连续正文（建议 300 字以上、最好 800 字以上）重新提交，然后再次派发。`;
    return refuse("insufficient-material", output);
  }
  if (chars > MAX_FRAGMENT_CHARS) {
    const output = `片段过长——提交的片段有 ${chars} 字（上限 100000 字），超出风格分析的有效范围。风格分析不需要整部作品——请作者精选一段最能代表目标文风的连续正文（建议 800-5000 字）重新提交，然后再次派发。`;
    return refuse("fragment-too-long", output);
  }
  return undefined;
}

/** Writes nothing: the author accepts the card, or it is forgotten. */
async function proposeCard(projectPath: string, body: string): Promise<ToolResult> {
  // Stays undefined if the reader finds nothing to return; `draftStyleCard` takes that case as
  // well.
  let current: string | undefined;
  try {
    current = await readStyleCard(projectPath);
  } catch (error) {
    const err = errorMessage(error);
    logger.warn({ projectPath, err }, `${toolId}: settings/style.md cannot be read`);
    const output = `风格卡更新被拒：无法读取 settings/style.md 的当前内容（${err}）。请检查文件权限后重试。`;
    return refuse("card-unreadable", output);
  }
  // The draft is made against the text just read, and a mismatch comes back as a `refusal` value,
  // not as an exception.
  const draft = draftStyleCard(projectPath, current, body);
  if ("refusal" in draft) {
    const output = `风格卡更新被拒：草案与当前卡对不上（${draft.refusal}）。请重试；若继续失败，请作者检查 settings/style.md 是否被手动改动过。`;
    return refuse("apply-failed", output);
  }
  const kind = draft.isNew ? "新建风格卡" : "替换既有风格卡";
  // The draft's patch travels in the metadata, while the text only tells the model that the
  // author's decision is still open.
  return {
    title: `${toolId}: style`,
    output: `风格卡草案已备好（${kind}，settings/style.md）。请在对话内的对照卡审阅——确认后写入 settings/style.md 并同步更新检索；拒绝则丢弃草案（未做任何改动），换一段片段重新提交即可重做。`,
    metadata: { ok: true, ...draft.patch },
  };
}
