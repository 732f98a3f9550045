/*
 * Builds the snapshot's section on a running batch: a header with the gear, a line of progress,
 * the rules of that gear and the rules that hold in every gear. Without an active batch the
 * section is empty. The gear picks a function from a table, and that function gets the session so
 * that it can work the author's settings into its text.
 */
import {
  BALANCED_ASK_CATEGORIES_DEFAULT,
  type BalancedAskCategory,
  type ParticipationGear,
  TRUST_ADJUDICATION_DEFAULT,
} from "@tessary/shared-contracts";
import { paragraph } from "../paragraph";
import type { SessionState } from "../session-state";

/**
 * Typed over the whole union, so a new category doesn't compile until it has a label here.
 */
const ASK_CATEGORY_LABEL: Readonly<Record<BalancedAskCategory, string>> = {
  protagonist_safety: "主角生死安危",
  information_gap: "信息差关键抉择",
  direction_turn: "方向转弯",
};

/** How the leader writes on its own, and when it asks, while a batch of chapters is under way. */
export function batchProtocol({ session, activeBatch }: SessionState): string[] {
  if (!activeBatch) return [];
  // A gear set on the session outranks the one stored with the batch, so a change takes effect
  // while the batch is under way.
  const gear = session.participationGear ?? activeBatch.gear;
  return [
    "",
    `## 批量写作协议（chat-fatigue 防护 · 参与档位=${gear}）`,
    progressLine(activeBatch),
    ...gearRules[gear](session),
    ...commonRules,
  ];
}

/**
 * With the scenes a, b, c, d in order, a done and a and b suspended, this reports 1/4 done, c as
 * next and one suspended scene.
 */
function progressLine(batch: NonNullable<SessionState["activeBatch"]>): string {
  const { batchId, orderedSceneIds, doneSceneIds } = batch;
  // A scene that is both done and marked as suspended counts as done; otherwise it would be
  // reported as awaiting a decision.
  const suspended = batch.suspendedSceneIds?.filter((id) => !doneSceneIds.includes(id)) ?? [];
  // Undefined once each scene is done or suspended. The line then speaks of closing the batch or
  // deciding on the suspended chapters.
  const next = orderedSceneIds.find((id) => !doneSceneIds.includes(id) && !suspended.includes(id));
  return paragraph`当前批量（batchId=${batchId}）：${doneSceneIds.length}/${orderedSceneIds.length} 场已完成
    ${next ? `，下一场=${next}` : "（待推进场已尽，待收口或决断挂起章）"}。
    ${suspended.length > 0 ? `另有 ${suspended.length} 场挂起（出发核查矛盾/超限，待作者决断后重写该章）。` : ""}
    批量单位=线/幕（非场非章），边界=typed 锚点（core-anchor / secondary-anchor / fork-point）。`;
}

const gearRules: Readonly<Record<ParticipationGear, (session: SessionState["session"]) => string[]>> = {
  smart: () => [
    paragraph`smart 档（智能判轻重，默认主力）：开写前通报走向单，不等回复，同一轮接着写。每场由你判轻重，
      对照 start_batch 和 batch_status 返回的信号卡（锚点、伏笔节拍、情绪目标、信息释放、世界状态、大纲丰富度）、题材承诺和作者意图。
      重点场停下来问 2–3 个关键的创作选择，结束本轮；作者答完，先调 batch_status 再继续。其余场直接 write_chapter。
      大纲不合适，就作为其中一问提出来（scene_graph_update 出补丁待审）。`,
    paragraph`信号卡每场带大纲丰富度（outlineRichness）：rich 的场主要看大纲；
      sparse 或 none 的场改看题材契约的 commitments、已写的正文和世界状态信号。大纲薄，不等于这场没分量。`,
  ],
  steer: () => [
    paragraph`steer 档（掌舵）：开写前通报走向单；每场动笔前用一句话说这场写什么，再问作者：
      重点场问 2–3 个关键选择，普通场一句话确认。`,
  ],
  // The default stands in for undefined alone: an empty list chosen by the author stays empty and
  // names no occasion to ask.
  balanced: ({ balancedAskCategories = BALANCED_ASK_CATEGORIES_DEFAULT }) => [
    paragraph`balanced 档（平衡）：走向单等作者确认了才开写。之后只在这场碰到以下情形时问作者（由你判断），否则接着写：
      ${balancedAskCategories.map((category) => ASK_CATEGORY_LABEL[category]).join(" / ")}。`,
  ],
  // The setting is both printed and used to pick the instruction for the grey zone: go on with the
  // first ruling, or stop and ask.
  hands_off: ({ trustAdjudication = TRUST_ADJUDICATION_DEFAULT }) => [
    paragraph`hands_off 档（放手）：通报走向单，不等回复，全部写完，中途不问。
      灰区（write_chapter 上报、但不是 BLOCK）按 trustAdjudication=${trustAdjudication}：
      ${trustAdjudication ? "采纳灰区裁决员的初审，继续写，并告诉作者采纳了什么" : "停下来问作者"}。
      到锚点时，给出逐章的改动验收清单。`,
  ],
};

/**
 * These follow the gear's rules whatever the gear is, and the first of them says outright that no
 * gear lifts a BLOCK.
 */
const commonRules = [
  paragraph`硬性打断穿透（与档位解耦）：write_chapter 返回 escalate findings 或 BLOCK（结构问题、改稿失败）时，停止逐场推进，把问题摆给作者。
    哪一档都不豁免 BLOCK，hands_off 加 trustAdjudication=true 也一样。作者处理后，先调 batch_status 对账再继续。`,
  paragraph`出发核查挂起（write_chapter 报告本章挂起：任务卡和资料矛盾、有偏离待决断，或核查一直没通过）：
    跳过这一章，不重试，接着写别的章。把细节摆给作者决断（改任务卡、改设定、维持原案），再对这一章重新调 write_chapter。
    挂起的场在批量记录里有标记（batch_status 可见），不算待写。`,
  paragraph`推进纪律：按场推进，按章落笔。一章只写一次：write_chapter 带这一场的 episodeId，会写完这一章所有待写的场。
    不逐场报进度，作者会看累。只在档位要求时提问；作者问了就答。作者中途说「继续」，先调 batch_status。`,
  paragraph`锚点收尾（一律）：到了锚点或全部场写完，调 end_batch（outcome=done），再用 present_result 收尾：
    全景（每章一行：结论和字数）、待作者验收的事项；这批留下了 stale 字段，就引导作者运行 diagnose_impacts。`,
];
