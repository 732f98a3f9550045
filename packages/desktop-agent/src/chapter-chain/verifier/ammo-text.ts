/*
 * Turns the counted facts about absent entries and idle arcs into one Chinese text block for a
 * prompt. Both sections print a sentence even when their list is empty, so that "nothing found" is
 * stated instead of left out. What could not be counted is named in a last line.
 */
import type { ResearchAmmo } from "../story-reads/research-ammo";

const OPENING = "（以下为机械统计事实，仅供你组织叙事建议用；不影响四判定许可）";
const NO_INTERVALS = "出场间隔统计：无（近期各实体均有露面，或出场账/世界状态暂无记录）。";
const INTERVALS_HEADING =
  "出场间隔统计（谁多久没露面。按出场账算的，到场和被提到都算露面；标“世界状态口径”的不在出场账里，只算得到最后一次状态变化，轻描淡写的露面没有计入，间隔会偏大）：";

/** What the story may be neglecting, as a block for the verifier's prompt. */
export function buildAmmoText({ intervals, stagnantArcs, degradedReasons }: ResearchAmmo): string {
  const lines = [OPENING, intervals.length > 0 ? INTERVALS_HEADING : NO_INTERVALS];
  for (const { entryId, name = entryId, lastEpisodeId, lastChapter, chaptersAway, storyTimeGap, basis } of intervals) {
    const last = lastChapter ?? lastEpisodeId;
    const lastSeen = last ? `，最后露面 ${last}` : "";
    const note = basis === "patches" ? "（世界状态口径）" : "";
    // Without a chapter count only the distance in story time is left to tell: a gap of 2 gives
    // "storyTime 差 2", a count of 12 gives "隔了 12 章". A count of 0 is still a count.
    const away = chaptersAway === undefined ? `距本章开场 storyTime 差 ${storyTimeGap}` : `隔了 ${chaptersAway} 章`;
    lines.push(`- ${name}${lastSeen}：${away}${note}`);
  }
  lines.push(stagnantArcs.length > 0 ? "很久没有推进、也没有收束的线和成长：" : "没有被冷落的线和成长。");
  for (const { arcRef, name = arcRef, arcKind, chaptersSinceLastBeat } of stagnantArcs) {
    const kind = arcKind === "line" ? "叙事线" : "人物成长";
    lines.push(`- ${name}（${kind}）：连续 ${chaptersSinceLastBeat} 章没有推进`);
  }
  if (degradedReasons.length > 0) {
    lines.push(`（部分统计不可得：${degradedReasons.join("；")}——相应建议可略）`);
  }
  return lines.join("\n");
}
