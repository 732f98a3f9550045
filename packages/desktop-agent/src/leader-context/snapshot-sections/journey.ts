/*
 * Tells the leader where the book stands: the stage of planning, the author's way of working, the
 * progress of the manuscript, chapters that wait or broke off, and the author's profile. The
 * sections are independent functions of the same SessionState that return lines, and an empty
 * array leaves a section out. Unreadable stage data or profile is reported in words, so that it
 * isn't mistaken for an empty project or an absent profile.
 */
import { type CreativePreferences, cutText, formatIdList, type PipelineStageFacts } from "@tessary/shared-contracts";
import { paragraph } from "../paragraph";
import type { PipelineStage, SessionState } from "../session-state";

/**
 * The keys of these four tables are the values stored in the creative preferences; chosenAxes
 * looks them up directly, so a new stored value needs an entry here.
 */
export const OUTLINE_DEPTH_LABEL = { skeleton: "大纲骨架", volume: "大纲分卷", chapter: "大纲逐章" } as const;
export const ARC_TIMING_LABEL = { upfront: "弧写前列", as_you_go: "弧边写边列" } as const;
export const WORLD_DEPTH_LABEL = { shell: "世界空壳后填", upfront: "世界先铺" } as const;
export const CHARACTER_DEPTH_LABEL = { framework: "人物骨架", full: "人物全填" } as const;

/** How far the story has come, and how the author likes to work. */
export function journeySection({ pipelineStage, manuscript }: SessionState): string[] {
  if (!pipelineStage) return ["创作旅程现状：暂不可读（项目档案读不出），本轮不提供阶段信息。"];
  return [stageLine(pipelineStage.facts, manuscript !== undefined), ...preferenceLine(pipelineStage)];
}

/**
 * The order of the cases matters. A cold start with written text means planning is missing though
 * the book exists, so it must be caught before the plain cold start, which would send the leader
 * to the first question.
 */
function stageLine(facts: PipelineStageFacts, isWritten: boolean): string {
  if (facts.coldStart && isWritten) {
    return paragraph`创作旅程现状（纯代码盘点）：作者带来了写好的正文，设定、大纲和集纲还都没有。
      这不是新书，不问「第一问」：先读开头和最近几章，再和作者商量，把写过的人物和规矩记成卡，从下一章起排集纲和场景。`;
  }
  if (facts.coldStart) {
    return paragraph`创作旅程现状（纯代码盘点）：项目刚开始，作者手里可能只有一个灵感。
      先听作者想写什么（「创作管线」的「第一问」），还不要给选择题。`;
  }
  // The fallback covers facts in which no station is present although coldStart is not set.
  const stations = presentStations(facts).join(" · ") || "什么都还没有";
  const missing = missingStations(facts).join("、");
  return paragraph`创作旅程现状（每轮现查项目档案，纯代码计数）：${stations}。
    ${missing && `还没有的站：${missing}。`}
    ${facts.writeReadyLikely ? "看起来可以开写——写时仍会做逐章检查。" : ""}`;
}

/**
 * Each station carries its own test, a flag or a count, and a count of 0 drops it. Three cards and
 * no episodes give "角色 3" and nothing about 集纲.
 */
function presentStations(facts: PipelineStageFacts): string[] {
  const stations: [isThere: boolean | number, label: string][] = [
    [facts.hasInspirationRecorded, "灵感已记"],
    [facts.characterCardCount, `角色 ${facts.characterCardCount}`],
    [facts.worldEntryCount, `世界条目 ${facts.worldEntryCount}`],
    [facts.hasWorldSetting, "世界设定"],
    [facts.outlinePhaseCount, `大纲 ${facts.outlinePhaseCount} 卷`],
    [facts.sceneNodeCount, `场结构 ${facts.sceneNodeCount}`],
    [facts.growthCurveCount, `成长弧 ${facts.growthCurveCount}`],
    [facts.episodeCount, `集纲 ${facts.episodeCount} 集`],
  ];
  return stations.filter(([isThere]) => isThere).map(([, label]) => label);
}

/**
 * Not the exact reverse of presentStations: world setting and world entries can stand in for each
 * other, and absent growth curves are not named here.
 */
function missingStations(facts: PipelineStageFacts): string[] {
  // Joined into one station: if both are missing it reads "大纲与场结构", if only scenes are, "场结构".
  // With both present the join is empty and the last filter removes it.
  const outlineAndScenes = [facts.outlinePhaseCount ? "" : "大纲", facts.sceneNodeCount ? "" : "场结构"];
  return [
    facts.hasInspirationRecorded ? "" : "灵感",
    facts.characterCardCount ? "" : "角色卡",
    facts.hasWorldSetting || facts.worldEntryCount ? "" : "世界",
    outlineAndScenes.filter(Boolean).join("与"),
    facts.episodeCount ? "" : "集纲",
  ].filter(Boolean);
}

function preferenceLine({ facts, preferences, preferencesParseFailed }: PipelineStage): string[] {
  // Has to come first: damaged preferences would otherwise pass for unasked ones, and the author
  // would be asked again.
  if (preferencesParseFailed) {
    return ["作者工作方式：数据异常，本轮按标准档处理（修复 project.yaml 的 creative_preferences 后恢复）。"];
  }
  if (facts.preferencesSet && preferences) {
    const chosen = chosenAxes(preferences).join(" · ");
    // Asked and answered without a choice on any axis. This differs from never having been asked,
    // and the text tells the leader not to repeat the question.
    if (!chosen) return ["作者工作方式：已问过，作者没有选具体档位（引导按标准节奏即可，不必再问一遍）。"];
    return [
      paragraph`作者工作方式（作者自己选的）：${chosen}。按这个节奏引导；作者没选细的地方不催细化
        （选了大纲骨架，就不催逐章大纲），除非作者改主意。`,
    ];
  }
  // At a cold start stageLine already says whether to begin with the first question, so a second
  // hint on timing is left out.
  if (facts.coldStart) return [];
  return ["作者工作方式：还没问过。找个自然的时机（例如搭大纲之前）按「第一问」问一次，不催。"];
}

/**
 * An axis that the author left open gives undefined and is filtered out, so the line names chosen
 * axes alone.
 */
function chosenAxes({ outline_depth, arc_timing, world_depth, character_depth }: CreativePreferences): string[] {
  return [
    outline_depth && OUTLINE_DEPTH_LABEL[outline_depth],
    arc_timing && ARC_TIMING_LABEL[arc_timing],
    world_depth && WORLD_DEPTH_LABEL[world_depth],
    character_depth && CHARACTER_DEPTH_LABEL[character_depth],
  ].filter((label) => label !== undefined);
}

const LISTED_PROMISES = 5;
const LISTED_GAPS = 5;
/** In characters. */
const LONGEST_SUMMARY = 400;

/** A long book has too many chapters to list them for a single one. */
export function manuscriptSection({ manuscript }: SessionState): string[] {
  if (!manuscript) return [];
  const { chapterCount, last, next, skipped, duePromises } = manuscript;
  const gaps = formatIdList(
    skipped.map(({ name }) => `「${name}」`),
    LISTED_GAPS,
    "章",
  );
  const due = formatIdList(
    duePromises.map((title) => `「${title}」`),
    LISTED_PROMISES,
    "条",
  );
  // The summary loses one closing full stop after being cut, because the sentence around the
  // quotation sets its own; otherwise two would meet at its end.
  return [
    paragraph`正文进度：已有 ${chapterCount} 章，写到「${last}」。${gaps && `前面还没有写的：${gaps}。`}
      ${next ? `下一章是「${next.name}」（episodeId：${next.episodeId}）。` : "大纲里没有排下一章。"}
      ${next?.summary ? `大纲里它写的是“${cutText(next.summary, LONGEST_SUMMARY).replace(/[。.]$/, "")}”。` : ""}
      ${due && `写到这一章该兑现、却还没有安排的伏笔：${due}；动笔前和作者定好怎么还。`}
      工具里的章和集可以直接写章号，比如「第37章」，不用先列目录。`,
  ];
}

const LISTED_CHAPTERS = 10;

/** They are in no chapter file yet: a leader that goes by those would have them written, and paid for, once more. */
export function waitingChapterSection({ waitingChapters = [], isNextWaiting }: SessionState): string[] {
  // The isNextWaiting hint hangs on this list: it sends the leader to the chapter after the
  // waiting ones, which makes no sense when none waits.
  if (waitingChapters.length === 0) return [];
  return [
    paragraph`已经写好、在写作页等作者审的章：${formatIdList(waitingChapters, LISTED_CHAPTERS, "章")}。
      作者没说重写就不要再写这几章。${isNextWaiting ? "作者要写下一章，写它们后面的那一章。" : ""}`,
  ];
}

/** After a restart, no answer of a tool says so. */
export function brokenOffChapterSection({ brokenOffChapter }: SessionState): string[] {
  if (!brokenOffChapter) return [];
  return [
    paragraph`写到一半断了的章：${brokenOffChapter}。作者要接着写它，就只传 episodeId 再调 write_chapter：从断掉的地方继续，不重写。`,
  ];
}

export function authorProfileSection({ authorProfile }: SessionState): string[] {
  // Null is a failed read and gets a message. An undefined profile or one of mere white space has
  // nothing to tell and falls through to the empty result below.
  if (authorProfile === null) return ["作者档案：暂不可读（档案文件读不出），本轮不注入档案。"];
  if (!authorProfile?.content.trim()) return [];
  return [
    "作者档案摘录（跨项目沟通记忆，供你调整解释密度与问法；不得据此推断本项目的创作偏好）：",
    authorProfile.content,
  ];
}

/**
 * Fixed guidance that doesn't depend on the session state, unlike the sections above.
 */
export const genrePromiseGuide = paragraph`Genre 设定/承诺能力：作者想定或想改题材承诺时，先用 query_craft（craft 类型 playbook）查这个题材的套路，
  再提议三样：commitments，核心承诺，每条写类型和内容（HE、CP、爽点底线、题材的核心承诺）；
  world_constitution，世界规则的种子，写成不可能清单「绝不X」；genre_tags。
  作者选的标签和明说的设定是硬约束；playbook 摘录是半硬参考；你自己的解释和建议是软的，标明「LLM 建议，非用户决定」。
  用 genre_contract_update 出字段补丁给作者审，绝不直接生效。`;
