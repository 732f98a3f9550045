import type { ResearchAmmo } from "../story-reads/research-ammo";

const OPENING = "（以下为机械统计事实，仅供你组织叙事建议用；不影响四判定许可）";
const NO_INTERVALS = "出场间隔统计：无（近期各实体均有露面，或出场账/世界状态暂无记录）。";
const INTERVALS_HEADING =
  "出场间隔统计（谁多久没露面。按出场账算的，到场和被提到都算露面；标“世界状态口径”的不在出场账里，只算得到最后一次状态变化，轻描淡写的露面没有计入，间隔会偏大）：";

/** What the story may be neglecting, as a block for the verifier's prompt. */
export function buildAmmoText({ intervals, stagnantArcs, degradedReasons }: ResearchAmmo): string {
  const lines = [OPENING, intervals.length > 0 ? INTERVALS_HEADING : NO_INTERVALS];
  for (const { entryId, lastEpisodeId, storyTimeGap, basis } of intervals) {
    const lastSeen = lastEpisodeId ? `，最后露面 ${lastEpisodeId}` : "";
    const note = basis === "patches" ? "（世界状态口径）" : "";
    lines.push(`- ${entryId}${lastSeen}：距本章开场 storyTime 差 ${storyTimeGap}${note}`);
  }
  lines.push(stagnantArcs.length > 0 ? "弧停滞信号（线弧/成长弧连续多章无新节拍，未闭合）：" : "弧停滞信号：无。");
  for (const { arcRef, arcKind, chaptersSinceLastBeat, lastBeatEpisodeIndex } of stagnantArcs) {
    const kind = arcKind === "line" ? "线弧" : "成长弧";
    lines.push(
      `- 弧 ${arcRef}（${kind}）：已连续 ${chaptersSinceLastBeat} 章无新节拍（末拍 episode #${lastBeatEpisodeIndex}）`,
    );
  }
  if (degradedReasons.length > 0) {
    lines.push(`（部分统计不可得：${degradedReasons.join("；")}——相应建议可略）`);
  }
  return lines.join("\n");
}
