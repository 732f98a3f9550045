/*
 * Supplies the questions that three dimensions ask of the book as a whole. The builder looks up a
 * sheet by dimension id, adds the id and the book's face, and leaves the layout to
 * assembleQuestionnaire. A dimension without a sheet is an error, not an empty questionnaire.
 */
import { assembleQuestionnaire, type QuestionSheet } from "./questionnaire";
import { VOCABULARY_TABLES as tables } from "./vocabulary-tables";

/**
 * The usage line is required of each sheet, since the three read different inputs and share no
 * default. The Partial record makes a lookup possibly undefined, which forces the check in the
 * builder.
 */
const SHEETS: Readonly<Partial<Record<string, QuestionSheet & { usage: string }>>> = {
  huoke: {
    purpose: "看什么：整本书拉读者、留读者的设计，从书名简介一路看到开篇的留存。",
    usage: "怎么用输入：读弧级概要、开篇几章的材料和材料信息。材料信息里带着书名、简介时才拿来对照，没有的那一样不猜。",
    questions: [
      "整条漏斗过一遍：书名和简介答应了读者什么，开篇怎么接住这个承诺，头几章怎么留人？读者可能弃书的每一处，作者各放了什么：小爽点、悬念、钩子，还是一个讨人喜欢的人？",
      "题材的边界，分三栏写：这个题材必须有什么（类型特点），绝不碰什么（类型禁忌），惯常怎么走（惯用套路）。这是给以后写同类书的人看的底子，写到能照着避坑、照着搭架子的程度。",
      "受众画像：追这本书的人爱看什么，吃哪一类爽点，看到什么会退书？大概在什么情形下读：通勤路上翻几页，还是夜里一口气追？从书的写法往回推，推不出的不写。",
    ],
    vocabTables: [tables.funnelAxes],
  },
  jiegou: {
    purpose: "看什么：给全书的骨架下判断，把核心节奏公式单独拿出来，再把全书的换地图清点一遍。",
    usage: "怎么用输入：读弧级概要和全书统计（章字数、剧情段的切分、各弧的统计）。数字照统计写，不自己估。",
    questions: [
      "整体结构：全书走的是整体结构三式里的哪一式？混着用的，各占几成，在哪里接上，怎么接的？",
      "全书骨架：从哪里起、到哪里止，中间靠什么撑着？前半和后半的节奏各是什么样，大约在哪一章换挡？有哪些固定调度从头用到尾（比如每到大战前必有一顿饭）？",
      "核心节奏公式，单列一小节：把全书反复走的标准循环写成一条公式，例如「危机→试错→重来→布局→收网」。每一步通常占几章，全书一共走了几轮？",
      "换地图清单：全书换了几次地图，每次是主动走的，还是被逼走的？资源枯竭、战力崩坏、追杀这三件前兆各是怎么露出来的？到了新地图，规则是怎么重新立起来的？",
      "剧情线全景：主线属于剧情线 5 族里的哪一族，跟别的线怎么搭，用的是线路组织 3 法里的哪一法？为什么这个组合撑得住这么长的书？",
    ],
    vocabTables: [
      tables.overallStructures,
      tables.plotLineFamilies,
      tables.lineOrganizationMethods,
      tables.mapChangePrecursors,
    ],
  },
  shijieguan: {
    purpose: "看什么：这本书把世界铺开到什么程度，又留了多少往外扩的余地。",
    usage: "怎么用输入：读弧级概要和全书统计（设定说明段的分布、各层世界占了多少篇幅的证据）。数字照统计写，不自己估。",
    questions: [
      "八件套全景：世界 8 件套在全书里各展开到什么程度，哪几件是主力，哪几件一笔带过？展开的先后跟剧情的阶段是怎么咬合的，为什么先给这一件？",
      "分层的容量：这个世界一共有几层（比如村镇、州府、天外）？从设定说明段的统计看，每一层各写了多少篇幅？照现在的架子，还能往外添几层而不推翻前面写的？",
      "换壳测试：换一批人物，或者让主角换个行当，这个世界还转得动吗？骨架里哪些部件放到哪本书里都能用，哪些离了这个故事就散？",
      "留白清单：全书有意不说的是什么？哪些空处是留给后续和续作的口子，哪些只是没有展开？各说一句凭什么这样判断。",
    ],
    vocabTables: [tables.worldComponents],
  },
};

export function buildDeconP4BookQuestionnaire(dimensionId: string): string {
  // The id is any string, so qingxu, for instance, gets this far and finds nothing.
  const sheet = SHEETS[dimensionId];
  if (!sheet) throw new Error(`decon p4: 维度 ${dimensionId} 没有书级问题单（书级面只有 维1/3/5）`);
  // The spread comes last, so a sheet with a face of its own would replace this one; none of the
  // three has one.
  return assembleQuestionnaire({ dim: dimensionId, face: "书级（读法注入）", ...sheet });
}
