/*
 * Reports how well setting cards, scenes and growth curves cover each other. Each section keeps
 * apart a check that could not run, one that found nothing and one that found gaps, because the
 * leader must not take missing data for a good result. Gaps are listed below a header that tells
 * how many more there are, and a project at its cold start is spared the setting and card
 * messages.
 */
import { formatIdList } from "@tessary/shared-contracts";
import { paragraph } from "../paragraph";
import type { SessionState } from "../session-state";
import { countLabel, listItems, REST_SURFACES_AFTER_REPAIR } from "./listing";

const LISTED_CHARACTERS = 5;

/** Where scenes and setting cards do not meet. */
export function settingCoverageSection({
  settingCoverage: gaps,
  settingCoverageTotal,
  pipelineStage,
}: SessionState): string[] {
  // The bracket stays open on purpose: each message closes it, some after adding how the check was
  // made.
  const check = "设定覆盖（scene_graph.assetRefs × asset_cards 交叉检查";
  // Missing coverage is passed over in silence only if the stage is known to be a cold start. If
  // the stage can't be read either, the check is reported as unavailable.
  if (!gaps && pipelineStage?.facts.coldStart) return [];
  if (!gaps) {
    const reason = "project.yaml 不可读 / scene_graph 或 asset_cards 数据异常";
    return [`${check}）：设定覆盖检查暂不可用（${reason}），本轮不提供设定缺口信息。`];
  }
  if (gaps.length === 0) return [`${check}，纯代码检测）：已检查过，无已知设定覆盖缺口。`];
  // Five gaps listed out of twelve give "此处列前 5 条 / 共 12 条" and the remark; if all are listed, the
  // label is empty.
  const count = countLabel(gaps.length, settingCoverageTotal, REST_SURFACES_AFTER_REPAIR);
  return [
    paragraph`${check}，纯代码检测）：当前有以下设定覆盖缺口${count}。
      和作者眼下的请求有关时，在回复里点出缺口、给个方向，按「设定深化能力」补。
      [warning] 是引用了不存在的卡（dangling_ref）：用 asset_cards_update 建卡或改正引用。
      [info] 是场景没有标设定卡（scene_no_refs）：只是较弱的结构信号，用 scene_graph_update 补 assetRefs，不算设定欠账。`,
    ...listItems(gaps.map(({ severity, message }) => `[${severity}] ${message}`)),
  ];
}

/** Not while the project is empty: the first question comes before any card. */
export function characterCardReminder({ settingCoverage, characterCardCount, pipelineStage }: SessionState): string[] {
  // The count has to be exactly 0. An undefined one means that the cards could not be counted,
  // which is no ground for saying that there are none.
  if (!settingCoverage || characterCardCount !== 0 || pipelineStage?.facts.coldStart) return [];
  return [
    paragraph`角色卡现状（纯代码盘点）：项目还没有任何角色卡。写手只能从大纲和集纲的转述里认识人物，
      所以动笔前，用 asset_cards_update 给每个登场人物补一张一句话基础卡。这是质量底线，不是要铺设定。`,
  ];
}

/** Whether the characters whom episodes are to change have a planned growth. */
export function arcCoverageSection({ arcCoverage }: SessionState): string[] {
  const check = "弧覆盖（成长弧与集纲的对照检查";
  if (!arcCoverage) return [`${check}）：弧覆盖检查暂不可用（项目数据读不了或形态异常），本轮不提供弧覆盖信息。`];

  const { totalCurves, characterIds, gapTop, gapTotal, hasCharacterCards, skippedCurveCount } = arcCoverage;
  // Comes before any judgement on gaps: with some curves unread, a character may look uncovered
  // although its curve is stored.
  if (skippedCurveCount > 0) {
    const readable =
      totalCurves > 0
        ? `当前只能读出其中 ${totalCurves} 个角色的成长弧。`
        : "当前一条成长弧都读不出来（不代表项目没有弧设计）。";
    return [
      paragraph`${check}）：growth_curve 有 ${skippedCurveCount} 条坏形态数据被忽略
        （缺 character_id / start_state 等必需结构，需手修 project.yaml）。${readable}
        修好之前，不判断缺弧或缺口，也不提议重建；作者问起，就请作者手动修 project.yaml。`,
    ];
  }

  // Having no curves is a gap only once there are character cards; without cards, the milder
  // message further down applies.
  const noneYet = totalCurves === 0 && hasCharacterCards;
  if (noneYet || gapTotal > 0) {
    // Counts the listed gaps against their total. The line about missing curves is added to the
    // list but not to these numbers.
    const count = countLabel(gapTop.length, gapTotal, "；补了还会浮现剩余的，非新回归");
    const driftingGrowth = paragraph`项目已有角色卡，但成长弧一条都还没有——人物的成长只能写到哪算哪。
      角色卡落定，正是提议成长弧的时候。`;
    return [
      paragraph`${check}；集纲＝每一集的规划）：当前有以下缺口${count}。
        和作者眼下的请求有关时提出来，按「角色弧设计能力」补。`,
      ...listItems([...(noneYet ? [driftingGrowth] : []), ...gapTop.map(({ message }) => message)]),
    ];
  }

  // Reached with zero curves only if there are no character cards, since the case with cards has
  // returned above.
  if (totalCurves === 0) return [`${check}）：已检查过，0 条成长弧（项目还没有角色卡——先落定角色，成长弧不急）。`];
  const names = formatIdList(characterIds, LISTED_CHARACTERS, "位");
  return [
    `${check}）：已检查过，共 ${totalCurves} 条成长弧（角色：${names}），集纲里的角色成长走向引用目前全部有着落。`,
  ];
}
