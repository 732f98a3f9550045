/*
 * Turns the comparison of declared and written cast into a short list with advice on each kind of
 * difference. A silent result gives no lines, a degraded one says that the check is unavailable,
 * and a total of zero is reported as agreement.
 */
import { describeMentionSignal } from "@tessary/shared-contracts";
import { paragraph } from "../paragraph";
import type { SessionState } from "../session-state";
import { countLabel, listItems } from "./listing";

export const MENTION_SIGNALS_SEGMENT_MAX_LINES = 8;

/** Where the cast that the writer declared and the written chapters disagree. */
export function mentionSection({ mentionSignals }: SessionState): string[] {
  if (!mentionSignals || mentionSignals.kind === "silent") return [];
  if (mentionSignals.kind === "degraded") {
    return ["出场账对拍信号：暂不可用（出场账查询失败或工具未注册），本轮不提供对拍信号。"];
  }

  const check = "出场账对拍信号（近期章节的写手人物表申报与实际落笔对账，纯代码检测）";
  const { episodes, total } = mentionSignals.info;
  if (total === 0) {
    return [`${check}：最近几章申报与实际全部对得上（或出场账尚未随写作建立——账随写章逐章生成）。`];
  }
  // The limit holds across episodes, in their given order: with 5, 4 and 2 signals, the list takes
  // all 5 of the first and 3 of the second.
  const listed = episodes.flatMap(({ signals }) => signals).slice(0, MENTION_SIGNALS_SEGMENT_MAX_LINES);
  return [
    paragraph`${check}：最近几章发现以下出入${countLabel(listed.length, total)}。
      和眼下的话题有关时提出来（点名条目、给个方向），怎么处理由作者定。`,
    ...listItems(listed.map(describeMentionSignal)),
    paragraph`处置指向：漏报和轻微出入，提醒一句就够，下次收账会自动改正；
      计划登场却没写到，请作者选：改计划，还是补写；
      新面孔是创作决定，先和作者商量，再用 asset_cards_update 建卡，绝不自动建；
      当别名用的称呼，提议用 asset_cards_update 补进那张卡的别名，默认先给作者过目。`,
  ];
}
