/*
 * Supplies the town: a cast and organizations written out by hand, and functions that make further
 * people, places and things from a running index. They pick the two halves of a name from fixed
 * lists by arithmetic alone, without chance or stored state, so an index gives the same name and
 * id on every run. Indexes are whole numbers from 0, while the numbers in ids start at 1. Adding,
 * removing or moving a list entry renames what is made from it.
 */
import type { PlaceKind } from "./phrases";

export interface Person {
  id: string;
  name: string;
  isWoman: boolean;
}

export interface Place {
  id: string;
  name: string;
  /**
   * Follows from the ending of the name, and chooses the scenery and the type on the place's card.
   */
  kind: PlaceKind;
}

export interface Thing {
  id: string;
  name: string;
}

/** The people who stay through the whole book. The first is the one whose story it is. */
export const mainCast = [
  {
    id: "char-song-wen",
    name: "宋闻",
    isWoman: false,
    aliases: ["小宋", "送灯的"],
    age: "十九",
    occupation: "灯行学徒",
    summary: "替人送引路灯的年轻人，碰到旧物时能听见它身边最后说过的话。",
    traits: ["认死理", "话少", "心软"],
    desire: "找到在雾里失踪的父亲",
    fear: "听见父亲最后说的那句话",
    never: ["不会为了钱放下接来的灯", "不会当众哭"],
    speech: "句子短，不爱解释，问一句答半句。",
  },
  {
    id: "char-zhu-xiaoman",
    name: "祝小满",
    isWoman: true,
    aliases: ["小满", "祝掌柜"],
    age: "二十一",
    occupation: "灯行账房",
    summary: "灯行的账房，算盘打得比谁都快，嘴上从不饶人。",
    traits: ["精明", "护短", "嘴硬"],
    desire: "把父亲欠下的债一笔一笔还清",
    fear: "有一天灯行关了门，自己又没有地方可去",
    never: ["不会算错账", "不会丢下同伴先走"],
    speech: "快，爱反问，急了会报数字。",
  },
  {
    id: "char-luo-ying",
    name: "罗英",
    isWoman: true,
    aliases: ["罗老大"],
    age: "三十四",
    occupation: "船老大",
    summary: "跑了二十年雾江的船老大，认得每一处暗礁。",
    traits: ["豪爽", "急躁", "重诺"],
    desire: "造一条不怕雾的船",
    fear: "再有人死在自己的船上",
    never: ["不会在船上喝酒", "不会骗水手"],
    speech: "嗓门大，爱用船上的话打比方。",
  },
  {
    id: "char-a-man",
    name: "阿蛮",
    isWoman: false,
    aliases: ["小猴子"],
    age: "十三",
    occupation: "跑腿的",
    summary: "码头上长大的孩子，没有他钻不过去的墙洞。",
    traits: ["机灵", "贪吃", "倔"],
    desire: "有一盏写着自己名字的灯",
    fear: "被送回原来的人家",
    never: ["不会出卖宋闻"],
    speech: "说话带比画，讲到一半就讲别的。",
  },
  {
    id: "char-cheng-banxia",
    name: "程半夏",
    isWoman: true,
    aliases: ["程大夫"],
    age: "二十八",
    occupation: "大夫",
    summary: "药铺的大夫，给活人看病，也替义庄验伤。",
    traits: ["冷静", "刻薄", "守信"],
    desire: "弄清雾病的来历",
    fear: "自己开的方子害过人",
    never: ["不会对病人说谎"],
    speech: "不紧不慢，先说最坏的。",
  },
  {
    id: "char-gu-liancheng",
    name: "顾连城",
    isWoman: false,
    aliases: ["顾捕头"],
    age: "三十",
    occupation: "捕头",
    summary: "江务司的捕头，规矩比刀还硬，和灯行的人互相看不顺眼。",
    traits: ["刻板", "公道", "孤僻"],
    desire: "办成一件没有人能压下来的案子",
    fear: "发现上头的人都不干净",
    never: ["不会收银子", "不会动私刑"],
    speech: "先报时辰地点，再说事情。",
  },
] as const satisfies readonly (Person & Record<string, unknown>)[];

/** They stand behind many cases and are spoken of more than seen. */
export const backgroundCast = [
  {
    id: "char-nie-jiu",
    name: "聂九",
    isWoman: false,
    summary: "宋闻的师父，灯行最老的灯工，三年前封了灯，再没有下过水。",
  },
  {
    id: "char-pei-wujiu",
    name: "裴无咎",
    isWoman: false,
    summary: "四海船行的东家，每一桩案子的银子最后都流到他那里。",
  },
] as const;

export const organizations = [
  { id: "org-qingjiang", name: "青桨会", type: "帮派", belief: "江上的事江上了", hidden: "私下替四海船行收保银" },
  { id: "org-sihai", name: "四海船行", type: "商业", belief: "有水的地方就有四海的船", hidden: "靠沉船的赔银发的家" },
  {
    id: "org-jiangwu",
    name: "江务司",
    type: "国家",
    belief: "凡船必登记，凡灯必有名",
    hidden: "二十年前的沉船案卷缺了一册",
  },
  { id: "org-tongfu", name: "同福会馆", type: "商业", belief: "同乡不欺同乡", hidden: "会馆的地契早就押出去了" },
  { id: "org-yidu", name: "义渡局", type: "秘密结社", belief: "穷人过江不要钱", hidden: "夜里渡的不全是活人" },
] as const;

/**
 * Spreading the text gives one entry per character, so a family name of two characters would fall
 * apart here.
 */
const surnames = [
  ..."赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦许何吕张孔曹严华金魏陶姜谢邹苏潘葛范彭鲁韦马方俞任袁柳鲍史唐薛雷贺倪汤滕殷罗毕郝邬安常乐于傅皮卞齐康伍余元卜顾孟平黄",
];
const menNames = [
  "大有",
  "长根",
  "守义",
  "广林",
  "福生",
  "春来",
  "天佑",
  "有田",
  "得水",
  "金宝",
  "志远",
  "茂才",
  "永昌",
  "文达",
  "松年",
  "庆余",
  "水生",
  "铁柱",
  "来顺",
  "望山",
  "三槐",
  "伯安",
  "季明",
  "正清",
];
const womenNames = [
  "秀兰",
  "春桃",
  "巧云",
  "月娥",
  "玉珍",
  "桂香",
  "素贞",
  "银花",
  "小莲",
  "翠姑",
  "凤英",
  "喜妹",
  "兰芝",
  "冬梅",
  "采萍",
  "三娘",
  "锦书",
  "阿秀",
  "青禾",
  "巧巧",
  "如意",
  "四喜",
  "红药",
  "婉贞",
];

/** The `index`th person of the town, each with a name of their own. */
export function townsperson(index: number): Person {
  // Remainders 0 and 1 are women, two in every five people.
  const isWoman = index % 5 < 2;
  const given = isWoman ? womenNames : menNames;
  // Stepping through both lists at once repeats a pair only after all of them.
  const surname = surnames[index % surnames.length]!;
  // After each full pass through the surnames the given names move one step further. Index 0 is
  // 赵秀兰; index 76 comes back to 赵 but takes entry (76 + 1) % 24 = 5, 桂香. The first 1,824 names
  // differ because 76 + 1 and 24 share no divisor: with 71 surnames, each would meet the same
  // entry on every pass.
  const name = given[(index + Math.floor(index / surnames.length)) % given.length]!;
  return { id: `char-${String(index + 1).padStart(4, "0")}`, name: surname + name, isWoman };
}

const placeNames = [
  "白水",
  "槐安",
  "青石",
  "老鸦",
  "三汊",
  "望潮",
  "石佛",
  "芦花",
  "杏子",
  "铁锁",
  "磨盘",
  "雁回",
  "双井",
  "黄泥",
  "柳条",
  "半月",
  "落梅",
  "乌桥",
  "南浦",
  "鱼嘴",
  "枯荷",
  "鹤鸣",
  "断碑",
  "晒网",
];
const placeTypes: readonly [ending: string, kind: PlaceKind][] = [
  ["渡", "water"],
  ["巷", "street"],
  ["茶楼", "shop"],
  ["船坞", "yard"],
  ["庵", "quiet"],
  ["码头", "water"],
  ["当铺", "shop"],
  ["染坊", "yard"],
  ["桥头", "street"],
  ["义庄", "quiet"],
  ["客栈", "shop"],
  ["货场", "yard"],
];
/**
 * From here on names come back under new ids: index 288 is 白水渡 again, as index 0 is.
 */
export const PLACE_COUNT_LIMIT = placeNames.length * placeTypes.length;

export function townPlace(index: number): Place {
  const [ending, kind] = placeTypes[index % placeTypes.length]!;
  // The step added after each round of endings is needed because 12 divides 24: without it 白水
  // would meet no ending but 渡. Index 12 takes entry 12 + 1 = 13 and gives 黄泥渡.
  const name = placeNames[(index + Math.floor(index / placeTypes.length)) % placeNames.length]!;
  return { id: `place-${String(index + 1).padStart(3, "0")}`, name: name + ending, kind };
}

const makes = [
  "黄铜",
  "乌木",
  "描金",
  "缺角",
  "双鱼",
  "白瓷",
  "老银",
  "莲花",
  "红漆",
  "八角",
  "紫檀",
  "青玉",
  "牛骨",
  "錾花",
  "锡皮",
  "琉璃",
];
const wares = ["铃", "匣", "盏", "锁", "瓶", "盒", "壶", "哨", "筒"];
export const THING_COUNT_LIMIT = makes.length * wares.length;

/**
 * Makes a new object on each call. The cards find the case of a thing by the object itself, so the
 * plan's list and its cases have to hold the same one.
 */
export function oldThing(index: number): Thing {
  const make = makes[index % makes.length]!;
  const ware = wares[(index + Math.floor(index / makes.length)) % wares.length]!;
  return { id: `prop-${String(index + 1).padStart(3, "0")}`, name: make + ware };
}
