/** What the author has written down about the world by hand. The stories in it follow the plan. */
export const bookName = "雾江灯谱";

/**
 * The ending promised in commitments, that the son hears his father's last words, belongs to the
 * search in outline.main_goal, so the two have to change together.
 */
export const brief = {
  genre: "古风悬疑",
  theme: "有些话没人听见，不等于没人说过",
  tone: "平实，冷里带一点热",
  audience: "喜欢单元案和慢热主线的读者",
  length: "长篇连载",
  taboos: ["不写神仙显灵解决案子"],
  userConstraints: ["每桩案子都要有人得救"],
  rawRequirement: "一个能听见旧物说话的送灯人，在雾江边上替人找回失踪的人和说不出口的话。",
  genre_tags: ["古风", "悬疑", "单元案", "群像"],
  commitments: [
    { type: "核心承诺", content: "每桩案子的线索都在正文里先出现，再揭开" },
    { type: "结局", content: "宋闻会听到父亲最后说的那句话" },
  ],
  emotion_arc_template: "一案一起落，全书缓慢上扬",
  shuangdian_preferences: ["当面对质", "旧物反转"],
  power_system_type: "无",
};

/**
 * The named lamp of the premise comes back as the rule "rule-lamp" below, and the constitution
 * limits what hearing old things may achieve in a plot.
 */
export const world = {
  premise: "雾江常年起雾，过江的人要带一盏写着自己名字的灯；灯灭了，人就算丢在雾里。",
  era: "架空的旧时代，有银票、漕运和捕快，没有火器",
  world_constitution: ["死去的人不会回来", "听见的话不能改变已经发生的事", "没有灯，谁也看不穿雾"],
};

/**
 * With as const the texts become literal types and the lists readonly, so code that wants a
 * mutable array has to copy them.
 */
export const outline = {
  story_type: "单元案串起的长篇悬疑",
  writing_style: "短句，对话推进，少用形容词",
  main_goal: "宋闻要找到在雾里失踪的父亲",
  central_conflict: "宋闻每查清一桩案子，就离裴无咎二十年前凿沉的那条船更近一步，而那条船上有他的父亲。",
  ending_direction: "灯行重开，江上不再有人冒名点灯，宋闻把父亲的灯送到对岸。",
  major_turning_points: [
    { type: "secondary-anchor", label: "名册缺页", description: "宋闻发现父亲的名字被人从名册上裁掉了。" },
    { type: "fork-point", label: "聂九开口", description: "师父承认那盏灯是他亲手熄的。" },
    { type: "core-anchor", label: "沉船见天", description: "江水退到最低，二十年前的沉船露了出来。" },
  ],
  constraints: ["裴无咎在前三分之一只闻其名"],
} as const;

/**
 * The boundary says where a rule stops, and the loopholes how to get round it without breaking it.
 * The plot leans on them: a whole page cut from the register does not count as a change, and the
 * father's name vanishes that way in outline.major_turning_points.
 */
export const rules = [
  {
    id: "rule-lamp",
    name: "过江带灯",
    description: "过雾江的人必须带一盏写着自己名字的灯，灯灭之前要靠岸。",
    boundary: "只管夜里和雾天，晴天白日不算",
    loopholes: ["灯上写的名字可以不是本名"],
  },
  {
    id: "rule-ledger",
    name: "名册不改",
    description: "灯行的名册只许添，不许改。灯送到了画圈，送不到就空着。",
    boundary: "只管灯行自己的名册",
    loopholes: ["整页裁掉，就不算改"],
  },
] as const;

export const lore = [
  {
    id: "lore-first-lamp",
    name: "第一盏灯",
    summary: "传说第一个点灯的人是个等丈夫的渔妇，她等了四十年，江上的人靠她的灯都回来了，只有她丈夫没有。",
    type: "民间谣言",
  },
  {
    id: "lore-counting-boat",
    name: "数人船",
    summary: "雾最浓的时候，会有一条船数着岸上的人数过去。数到你，不要应。",
    type: "禁忌故事",
  },
] as const;

/**
 * The texts are Markdown in template literals, so their line breaks belong to the content, and
 * they start at the left margin because indentation would end up in the document. Entries in
 * linked are names, not ids, so renaming a character means changing them here too.
 */
export const settingDocuments = [
  {
    id: "lamp-house",
    type: "organization",
    tags: ["灯行", "规矩"],
    linked: ["宋闻", "祝小满", "聂九"],
    title: "灯行",
    text: `灯行在老城根下，三间门面，只卖一样东西：过江的灯。

## 规矩

接了灯就不能半路放下。灯上写谁的名字，就送到谁手里；人不在了，送到最后见过他的人手里。名册只添不改，送到了在名字后面画一个圈。

## 眼下

聂九封灯以后，灯行靠祝小满一个人撑着。账上欠着四海船行一笔旧债，利息每月初九来收。宋闻替人找人，收的钱一半填进了灯油里。`,
  },
  {
    id: "listening",
    type: "golden_finger",
    tags: ["听物", "代价"],
    linked: ["宋闻"],
    title: "听物",
    text: `宋闻把旧东西贴在耳边，能听见它身边最后说过的一句话。

## 听得见什么

只有一句，常常只有半句。话是谁说的，要靠声音去认；话是真是假，东西不知道。

## 代价

听完要聋一阵子，短的半个时辰，长的一整天。三天里听两回，鼻子会出血。听过的东西再听，就什么也没有了。

## 不能做什么

听不见心里想的，听不见写下来的。活人身上正戴着的东西，也听不见。`,
  },
  {
    id: "river",
    type: "location",
    tags: ["雾江", "水路"],
    linked: ["罗英"],
    title: "雾江水路",
    text: `雾江从西往东，过城的一段叫灯水，两岸隔三里设一盏引路灯。

## 行船

春天水急，秋天雾大。老船工听水声认礁石：闷的是沙，脆的是石头，没有声音的地方最危险。

## 关卡

江务司在上下游各设一卡，验船牌，也验灯。夜里过卡要多交一份钱，不开收据。`,
  },
  {
    id: "style",
    type: "style",
    tags: ["文风"],
    linked: [],
    title: "文风",
    text: `短句，白话，用动作代替形容。人物说话要像在办事，不像在念稿子。

- 一段只说一件事。
- 线索藏在闲话里，不加重音。
- 不用“璀璨”“熠熠生辉”一类的词。
- 每章结尾停在一个动作或者一件东西上。`,
  },
] as const;
