// Phrases that machine-written Chinese prose leans on. Where two phrases begin at the same place, the one that stands
// first in its bank is counted.

const STOCK_GESTURES = phrases(`
  不由得一愣 不由得愣 不由自主 眉头紧锁 深吸一口气 长舒一口气 倒吸一口凉气 嘴角微微上扬 嘴角勾起 眼眸闪过一丝
  眼中闪过一丝 眸光一冷 脸色一变 心中一紧 若有所思 暗自庆幸 不由分说 话音刚落 就在这时 突然之间`);
const TRANSLATED_CONNECTIVES = phrases(`
  然而 不仅如此 值得注意的是 不可否认 毋庸置疑 与此同时 随着 换言之 总而言之 综上所述`);
const FLORID_IMAGERY = phrases("璀璨 熠熠生辉 绽放光芒 散发光芒 油然而生 华章");
const FALSE_CANDOUR = phrases("不禁让人 令人不禁");

export const CLICHE_PHRASES_ZH = [...STOCK_GESTURES, ...TRANSLATED_CONNECTIVES, ...FLORID_IMAGERY, ...FALSE_CANDOUR];

export const CRUTCH_INTENSIFIER_ZH = phrases("非常 极其 极为 尤为 十分 特别 真的 相当 格外 万分");
export const CRUTCH_HEDGING_ZH = phrases("似乎 也许 或许 可能 大概 仿佛 差不多 好像 约莫");
export const CRUTCH_FILLER_ZH = phrases("其实 基本上 总的来说 事实上 实际上 不管怎样 反正 话说回来");
export const CRUTCH_NARRATIVE_ZH = phrases("开始 终于 突然 忽然 渐渐地 慢慢地 不知不觉 于是 然后");

export const CRUTCH_ALL_ZH = [
  ...new Set([...CRUTCH_INTENSIFIER_ZH, ...CRUTCH_HEDGING_ZH, ...CRUTCH_FILLER_ZH, ...CRUTCH_NARRATIVE_ZH]),
];
export const CRUTCH_WORDS_ZH = { all: CRUTCH_ALL_ZH };

/** Words that put a perceiving character between the reader and the scene. */
export const FILTER_WORDS_ZH = phrases(`
  看到 看见 望见 瞥见 听到 听见 想到 感觉 感到 感觉到 注意到 发觉 发现 明白 意识到 察觉 察觉到`);

function phrases(list: string): readonly string[] {
  return list.trim().split(/\s+/);
}
