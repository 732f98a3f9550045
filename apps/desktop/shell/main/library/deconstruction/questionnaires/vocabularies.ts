/*
 * Holds the controlled words for craft findings, each with a short gloss that tells the model when
 * the word applies. Five lists take their words from the shared contracts and add glosses through
 * zipVocab, matched by position alone; the others spell out both halves in place. The words are
 * what a finding must repeat literally, so changing a value changes the vocabulary, while changing
 * a gloss only changes its explanation.
 */
import {
  DECON_EMOTIONAL_BEATS,
  DECON_HOOK_TYPES,
  DECON_INFO_GAP_TYPES,
  DECON_PLOT_PHASES,
  DECON_TRANSITION_TYPES,
  type VocabularyEntry,
} from "@tessary/shared-contracts";

// The words that a craft finding speaks in. Those that also label chapters take their values from the contracts, so that
// the model reads in its input the same words that it has to use.

/** Pairs by position. A value without a gloss gets the empty one. */
export function zipVocab(values: readonly string[], glosses: readonly string[]): VocabularyEntry[] {
  // The result is as long as the values: surplus glosses are dropped without notice, and two
  // values with one gloss give a second entry whose gloss is empty.
  return values.map((value, position) => ({ value, gloss: glosses[position] ?? "" }));
}

/**
 * These are angles to examine, not exclusive types: one opening can be described by all four.
 */
export const DECON_FUNNEL_AXES: readonly VocabularyEntry[] = [
  { value: "耐心值", gloss: "读者肯继续读的意愿余额——消耗在无聊与困惑上，补充在小爽点与期待上" },
  { value: "开篇任务清单", gloss: "开篇章要完成的任务（记住主角、看到处境、看到亮点、看到冲突、知道书讲什么）" },
  { value: "承诺-兑现", gloss: "书名简介立的承诺与开篇兑现程度的对照" },
  { value: "黄金三章", gloss: "开篇前三章决定读者去留的窗口" },
];

/**
 * The glosses must stay in the order of DECON_HOOK_TYPES. A type inserted at the front would shift
 * every gloss to the wrong word and leave only the last word without one, so a change in the
 * contract has to be repeated here at the same position.
 */
export const DECON_HOOK_VOCAB = zipVocab(DECON_HOOK_TYPES, [
  "主角被形势逼到墙角，读者想看他怎么破局",
  "排名、榜单、宝物勾起占有欲",
  "人物关系与付出回报勾动情感（英雄救美、望子成龙、信念传承）",
  "主角在众人面前展露实力或真相",
  "集体困境中主角成为唯一的指望",
  "亮出「能解决眼前问题」的能力或方法",
  "金手指、神器、超凡力量登场",
  "未知人物、事件、谜题勾起想知道为什么",
  "主角掌控方法、运筹帷幄的确定性期待",
  "关键信息提前给读者（读者知、主角不知）吊着期待",
  "给出线索让读者形成预期，等着验证",
]);

/**
 * The order is that of a plot unit, from the event that stirs a feeling to the reward that settles
 * it.
 */
export const DECON_SIX_STEPS: readonly VocabularyEntry[] = [
  { value: "情绪事件", gloss: "开局砸下能勾起情绪的事件" },
  { value: "欲望目标", gloss: "主角明确想要什么" },
  { value: "困境阻碍", gloss: "拿到目标路上的阻力" },
  { value: "解决方法", gloss: "解决途径确立（能力途径或信息途径）" },
  { value: "行动解决", gloss: "正面碰撞、高潮与转折" },
  { value: "解决反馈", gloss: "战果结算与情绪回报" },
];

/**
 * Seven glosses for seven beats, again by position.
 */
export const DECON_EMOTIONAL_BEAT_VOCAB = zipVocab(DECON_EMOTIONAL_BEATS, [
  "两难与来回撕扯",
  "事件推着情绪往前走",
  "情绪走高、渐入爽感",
  "情绪压低、积蓄憋屈",
  "先扬后抑或先抑后扬的波动",
  "倒计时、数量、距离带来的持续紧张感",
  "一步比一步紧的阶梯式加码",
]);

/**
 * The leading characters 起, 承, 转 and 合 show which phase each gloss expects at its position, which
 * makes a shifted list easy to spot.
 */
export const DECON_PLOT_PHASE_VOCAB = zipVocab(DECON_PLOT_PHASES, [
  "起——立冲突立憋屈，让读者想看主角翻身",
  "承——试探与压抑，情绪往下攒",
  "转——爆发反转，情绪兑现",
  "合——收获余波，把战果与关系落定",
]);

/**
 * Each value joins a need and the desire that grows from it. The hyphen belongs to the word, so
 * the two halves are not to be used separately.
 */
export const DECON_DESIRE_TYPES: readonly VocabularyEntry[] = [
  { value: "生理需求-生存欲望", gloss: "迫害与生命危险下的求生动力" },
  { value: "安全需求-需求贪欲", gloss: "更多钱、更好资源、更安全的环境" },
  { value: "爱与归属-情感欲望", gloss: "亲人爱人朋友师徒的情感牵挂" },
  { value: "尊重需求-个人价值表现欲", gloss: "证明自己、人前显圣、高人一等" },
  { value: "自我实现-社会价值表现欲", gloss: "社会认同、个人英雄、全村希望" },
  { value: "外在工具-工具欲", gloss: "渴望得到能解决问题的工具帮手" },
  { value: "超凡力量-神器欲", gloss: "渴望超凡力量（读心、预知、御剑式）" },
  { value: "未知渴望-求知欲", gloss: "想拆开未知谜题的冲动" },
  { value: "符合预期-掌控欲", gloss: "用已知信息推演将发生的事，渴望符合预期" },
];

/**
 * Three kinds of rule are kept apart: 规则限制 for regulations and systems, 社会规则 for custom and
 * opinion, 阶层规则 for barriers of class. 前提不足 means that the method is known but the preparation
 * falls short.
 */
export const DECON_OBSTACLE_TYPES: readonly VocabularyEntry[] = [
  { value: "人为暴力阻碍", gloss: "敌方用暴力、权力强行压制" },
  { value: "人为谋略阻碍", gloss: "敌方用计谋设陷阱" },
  { value: "规则限制阻碍", gloss: "规则、制度框住手脚" },
  { value: "自然场景阻碍", gloss: "天气、地形、瘟疫等自然阻隔" },
  { value: "社会规则阻碍", gloss: "社会习俗与舆论压力" },
  { value: "阶层规则阻碍", gloss: "阶层壁垒压人" },
  { value: "前提不足阻碍", gloss: "有方法但准备不够" },
  { value: "内心自身阻碍", gloss: "心理阴影、恐惧、旧伤未愈" },
];

/**
 * Sorted by the channel that carries the information: narrator, inner thought, dialogue, the
 * reactions of others, or a person's own behaviour.
 */
export const DECON_INFO_DISPLAY_METHODS: readonly VocabularyEntry[] = [
  { value: "上帝全知信息展现", gloss: "直接告诉读者当前场景里发生着什么" },
  { value: "心理活动内心展现", gloss: "直接展示人物内心独白、认知与判断" },
  { value: "对话限制信息展现", gloss: "让人物在对话里自然透露信息（受身份限制）" },
  { value: "侧面描写信息展现", gloss: "用其他人的反应侧写人物、物品、事件" },
  { value: "行为反应暗示展现", gloss: "用行为、微表情、习惯动作透信息" },
];

/**
 * The values are everyday words such as 情绪 and 信息, so only the gloss tells the model which sense
 * is meant.
 */
export const DECON_IMMERSION_DIMENSIONS: readonly VocabularyEntry[] = [
  { value: "情绪", gloss: "让读者与人物情绪同频" },
  { value: "逻辑", gloss: "因果顺畅，读者跟得上为什么" },
  { value: "场景", gloss: "镜头画面与六觉刻画（五感加代入感受），让读者身临其境" },
  { value: "视角", gloss: "主观视角与心理描写带着读者走" },
  { value: "信息", gloss: "信息给的时机与量刚好维持好奇" },
];

export const DECON_MEME_AXES: readonly VocabularyEntry[] = [
  { value: "心动点", gloss: "读者会想截图转发、想安利别人的瞬间" },
  { value: "可讨论物", gloss: "留给读者争论、站队、玩梗的空间" },
  { value: "可挪用件", gloss: "拆出来就能直接学走的造梗手法颗粒" },
];

/**
 * The first four glosses vary who knows: reader, protagonist or others. The second and the fourth
 * are mirror images, the reader ahead of the protagonist and the protagonist ahead of the reader.
 */
export const DECON_INFO_GAP_VOCAB = zipVocab(DECON_INFO_GAP_TYPES, [
  "读者知、主角知、他人不知——看旁人被打脸的期待",
  "读者知、主角不知——替主角着急",
  "读者不知、主角不知、他人知——谜团吊人",
  "读者不知、主角知——想看主角怎么翻",
  "叙述把巧合摊开给读者看",
  "主观视角带偏读者的判断",
]);

/**
 * Two narrators outside the story, one without access to thoughts and one with access to all, then
 * four subjective views told apart by whose eyes are used.
 */
export const DECON_VIEWPOINT_TYPES: readonly VocabularyEntry[] = [
  { value: "旁白镜头视角", gloss: "只叙述旁观可见的，不进心理，像镜头在拍" },
  { value: "上帝全知视角", gloss: "解释所有人的动机与行为，信息全开（适度用于解释剧情）" },
  { value: "主角主观视角", gloss: "只用主角的认知叙述，其余全不知" },
  { value: "友方主观视角", gloss: "切到友方视角看主角，衬托主角" },
  { value: "敌方主观视角", gloss: "切到敌方视角，从轻视到被打脸的反差" },
  { value: "旁观主观视角", gloss: "背景人物的围观反应，补信息、叠情绪" },
];

export const DECON_TIME_AXES: readonly VocabularyEntry[] = [
  { value: "讲述起点", gloss: "从哪一刻讲起，之前的事怎么补" },
  { value: "详略配比", gloss: "完整展开、一句带过、直接跳过的取舍" },
  { value: "重讲取景", gloss: "同一件事重提时换的角度与补的新信息" },
];

/**
 * Nine glosses in three groups of three: obstacles, goals, characters. The group is named only in
 * the gloss, so a shifted position would also put a transition in the wrong group.
 */
export const DECON_TRANSITION_VOCAB = zipVocab(DECON_TRANSITION_TYPES, [
  "阻碍递进类——冲突升级，阻碍变得更强",
  "阻碍递进类——原定解决方法失效或被换掉",
  "阻碍递进类——前文信息把读者带偏了方向",
  "目标颠覆类——事件结果偏离原目标",
  "目标颠覆类——结果与预期强烈反差",
  "目标颠覆类——规则或局势改变，颠覆原目标",
  "人物反差类——人物真实目的暴露或改变",
  "人物反差类——人物立场、身份反转",
  "人物反差类——人物关系动态逆转",
]);

/**
 * The gloss of each family lists its subtypes. Those of 伏笔线 are the three values of
 * DECON_FORESHADOW_LINES, so the two places have to be renamed together.
 */
export const DECON_PLOT_LINE_FAMILIES: readonly VocabularyEntry[] = [
  { value: "持续线", gloss: "主线的延续方式——递进连续、目标转续、搁置断续、悬疑拼续" },
  { value: "前提线", gloss: "为主线的解决提前铺条件——信息前提、能力前提、工具前提、任务前提、条件前提" },
  { value: "延时线", gloss: "把目标暂时挂起、垫节奏——信息延迟、前提延迟、任务延迟、阶梯延迟、拼图延迟" },
  { value: "伏笔线", gloss: "提前埋、关键时刻回收——信息解决、规则解决、工具解决" },
  { value: "支线", gloss: "单元事件补充色彩与节奏——情感支线、职业支线、日常支线、成长支线、工具支线" },
];

export const DECON_LINE_ORGANIZATION_METHODS: readonly VocabularyEntry[] = [
  { value: "锚点单线法", gloss: "一条主线锚定，事件依次推进" },
  { value: "主副双线法", gloss: "主线加一条副线穿插" },
  { value: "三线交互法", gloss: "弱主线，成长支线加生活支线等多线单元事件推动" },
];

/**
 * The book's question on changes of map names these three words in its own text, so a new or
 * renamed one has to be carried over there.
 */
export const DECON_MAP_CHANGE_PRECURSORS: readonly VocabularyEntry[] = [
  { value: "资源枯竭", gloss: "当前地图的资源撑不住主角继续成长" },
  { value: "战力崩坏", gloss: "主角实力超出当前地图的天花板" },
  { value: "追杀", gloss: "被更强的力量驱逐出当前地图" },
];

export const DECON_FUNCTIONAL_CHARACTERS: readonly VocabularyEntry[] = [
  { value: "情绪人物", gloss: "制造情绪拉扯（正面付出或反面迫害）" },
  { value: "困境人物", gloss: "给主角制造持续恶化的困境" },
  { value: "方法人物", gloss: "给主角送解决方法与信息" },
  { value: "冲突人物", gloss: "压轴冲突的对手，越强爽感越足" },
  { value: "背景人物", gloss: "嘲讽质疑攒憋屈、结局震惊释放" },
  { value: "伪装人物", gloss: "误导局势的操控者，再转折的关键" },
  { value: "任务人物", gloss: "强制派发欲望目标（宗门任务、突然遭遇）" },
  { value: "全局人物", gloss: "推动大阶段走向的幕后力量" },
];

/**
 * The letter is part of the word. The tiers fall from S to C with the effort spent on a character.
 */
export const DECON_CHARACTER_TIERS: readonly VocabularyEntry[] = [
  { value: "S级立体圆形人物", gloss: "多面立体，全书核心投入" },
  { value: "A级扁平配角人物", gloss: "单面鲜明，功能明确" },
  { value: "B级点状龙套人物", gloss: "一句两句带过的功能点" },
  { value: "C级无形群众人物", gloss: "背景板群体" },
];

export const DECON_PERSONA_APPROACHES: readonly VocabularyEntry[] = [
  { value: "刻板极端人设", gloss: "把某一方面推到极端，快速立住预期" },
  { value: "表里反差人设", gloss: "表面与内心不一致，因经历而反差" },
  { value: "戏剧错位人设", gloss: "特长与场景错位契合，天然的戏剧效果" },
];

export const DECON_WORLD_COMPONENTS: readonly VocabularyEntry[] = [
  { value: "地图资源", gloss: "地图类型与自然资源分布" },
  { value: "场景氛围", gloss: "具体场景与可利用的地形氛围" },
  { value: "能力体系", gloss: "功法、异能等力量规则" },
  { value: "势力划分", gloss: "正派、反派、中立、弱派、工具派的功能分布" },
  { value: "权利规则", gloss: "社会文明背景与生存规则" },
  { value: "知识工具", gloss: "知识、工具、设施的差距外化" },
  { value: "阶层划分", gloss: "强弱贫富的分层与身份地位" },
  { value: "功能职业", gloss: "炼丹、御兽、建设等职业生态" },
];

/**
 * How a hint is planted, whereas DECON_FORESHADOW_LINES says how it pays off; one finding can use
 * a word from each. The example in the arc contract does so with 道具反复出现 and 工具解决.
 */
export const DECON_FORESHADOW_SHAPES: readonly VocabularyEntry[] = [
  { value: "道具反复出现", gloss: "一件东西在不同场合露面" },
  { value: "人物未出场先闻名", gloss: "名字先于人到的铺垫" },
  { value: "预言暗示", gloss: "提前放出的断言或征兆" },
  { value: "提前闲笔", gloss: "看似无关、后文才起作用的一笔" },
];

export const DECON_FORESHADOW_LINES: readonly VocabularyEntry[] = [
  { value: "信息解决", gloss: "回收靠把散落信息拼出关键" },
  { value: "规则解决", gloss: "回收靠发现并反过来利用规则" },
  { value: "工具解决", gloss: "回收靠提前拿到的东西恰好在关键时刻用上" },
];

/**
 * 变奏对 keeps the subject and changes the treatment, while 避复 is about avoiding mechanical
 * repetition when similar scenes recur.
 */
export const DECON_CONTRAST_AXES: readonly VocabularyEntry[] = [
  { value: "对照组", gloss: "一个角色或器物处处给另一个当参照" },
  { value: "变奏对", gloss: "同题场景的两次处理——题目不变、处理变" },
  { value: "避复", gloss: "同类场景反复出现时避开机械重复的手法" },
];

export const DECON_OVERALL_STRUCTURES: readonly VocabularyEntry[] = [
  { value: "总分总莲花式", gloss: "开局定全局目标，事件围绕最终目标推进" },
  { value: "递进阶梯式", gloss: "阶段发展、逐步揭露最终目标" },
  { value: "并列无限式", gloss: "弱主线、独立单元事件重即时体验" },
];
