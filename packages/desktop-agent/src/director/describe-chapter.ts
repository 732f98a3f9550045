/*
 * Gathers what is known of one chapter and its story into the flat set of texts that fill the
 * director's prompt. The stored artifacts come in unchecked: a damaged release map or emotion
 * curve counts as one without entries, a damaged promise registry as none. The feedback on the
 * previous episode and the latest arc audit are read through the project path, one after the
 * other; the rest is worked out from the argument. Long plans and long decision lists are both cut
 * by the same limit, plans down to this chapter's scenes and decisions down to the newest.
 */
import {
  type ChapterBrief,
  compareCodeUnits,
  givenFields,
  recordsIn,
  type SceneNode,
  scenesForPrompt,
} from "@tessary/shared-contracts";
import { fetchLatestArcAuditFindings, formatArcFeedback } from "../arc-audit/read-ledger";
import { compilePromiseTasks } from "../chapter-chain/brief/promise-tasks";
import {
  episodePlanForPrompt,
  isValidEmotionCurve,
  isValidInfoReleaseMap,
  isValidPromiseRegistry,
} from "../chapter-chain/story-artifacts";
import {
  formatAuditFindingsFromReview,
  formatCompletenessFeedback,
  formatEmotionVerifyFeedback,
  resolvePrevEpisodeFeedback,
} from "./previous-chapter";

/** Of JSON. The plans of a long story would fill the director's context. */
const MOST_PLAN_CHARS = 20_000;

/**
 * The scene ids alone decide which plan items count as this chapter's, and nothing here compares
 * them with the scenes, so both have to describe the same chapter.
 */
export interface DirectedChapter {
  episodeId: string;
  projectPath: string;
  brief?: ChapterBrief;
  scenes: readonly SceneNode[];
  sceneIds: ReadonlySet<string>;
  artifacts: Readonly<Record<string, unknown>>;
  autoApply: boolean;
  episodeOutlines: unknown;
}

/** The variables of the director's prompt. An empty text means that there is nothing of the kind. */
export async function describeChapter(chapter: DirectedChapter): Promise<Record<string, string>> {
  const { episodeId, projectPath, brief = {}, scenes, sceneIds, artifacts, autoApply, episodeOutlines } = chapter;
  const { goal = "", doNotWrite = "", emotionTarget } = brief;
  const { info_release_map, emotion_curve, promise_registry, story_decisions } = artifacts;
  const feedback = await resolvePrevEpisodeFeedback(episodeId, episodeOutlines, projectPath);
  // Without a valid map the prompt gets "[]" for this plan, not an empty text, since an empty list
  // is serialized like any other. The curve below behaves the same.
  const entries = isValidInfoReleaseMap(info_release_map) ? info_release_map.entries : [];
  const points = isValidEmotionCurve(emotion_curve) ? emotion_curve.points : [];
  const registry = isValidPromiseRegistry(promise_registry) ? promise_registry : undefined;
  const promises = compilePromiseTasks(registry, episodeId, sceneIds);
  return {
    episodeId,
    chapterScenes: JSON.stringify(scenesForPrompt(scenes, artifacts.asset_cards)),
    existingInfoRelease: planForPrompt(entries, ({ sceneRef }) => sceneIds.has(sceneRef)),
    existingEmotionCurve: planForPrompt(points, ({ refId }) => sceneIds.has(refId)),
    episodePlan: episodePlanForPrompt({ episode_outlines: episodeOutlines, chapter_brief_input: { episodeId } }),
    promiseTasks: promises.length > 0 ? JSON.stringify(promises) : "",
    briefGoal: goal,
    briefParams: briefParams(brief),
    briefDoNotWrite: doNotWrite,
    briefEmotionTarget: emotionTarget ? JSON.stringify(emotionTarget) : "",
    autoApplyFlag: String(autoApply),
    emotionVerifyFeedback: formatEmotionVerifyFeedback(feedback?.emotionVerifyFeedback),
    completenessFeedback: formatCompletenessFeedback(feedback?.completenessFeedback),
    auditFindings: formatAuditFindingsFromReview(feedback?.auditFindings),
    arcFeedback: formatArcFeedback(await fetchLatestArcAuditFindings(projectPath)),
    existingDecisions: decisionsForPrompt(story_decisions),
  };
}

/**
 * Empty strings become undefined first, so that they count as not given. An empty pov with the
 * tone "dry" gives {"tone":"dry"}, and two empty ones give an empty text.
 */
function briefParams({ pov, tone }: ChapterBrief): string {
  const params = givenFields({ pov: pov || undefined, tone: tone || undefined });
  return Object.keys(params).length > 0 ? JSON.stringify(params) : "";
}

/** The whole plan, or of a long one this chapter's part. */
function planForPrompt<Item>(items: readonly Item[], isOfChapter: (item: Item) => boolean): string {
  // Measured on the serialized text, not on the number of items; exactly 20,000 characters still
  // go in whole. The narrowed part is not measured again.
  const whole = JSON.stringify(items);
  return whole.length <= MOST_PLAN_CHARS ? whole : JSON.stringify(items.filter(isOfChapter));
}

/** Those made last, where there are too many. They keep their order. */
function decisionsForPrompt(stored: unknown): string {
  const decisions = recordsIn(stored).map(({ id, summary, status, source, createdAt }) => ({
    createdAt: String(createdAt ?? ""),
    text: JSON.stringify({ id, summary, status, source }),
  }));
  // Counts down from the newest decision. A refused one uses up room too, so nothing older gets in
  // after it: texts of 12,000, 7,000 and 3,000 leave 7,999, then 998, then less than nothing, and
  // the third is dropped.
  let room = MOST_PLAN_CHARS;
  const kept = new Set(
    decisions
      .toSorted((one, other) => compareCodeUnits(other.createdAt, one.createdAt))
      .filter(({ text }) => {
        // The extra one pays for the comma. As some room must remain, the joined list with its
        // brackets stays within the limit.
        room -= text.length + 1;
        return room > 0;
      }),
  );
  // Filters the unsorted list, which toSorted left as it was; the set holds the objects
  // themselves, so equal texts are not confused.
  return `[${decisions
    .filter((decision) => kept.has(decision))
    .map(({ text }) => text)
    .join(",")}]`;
}
