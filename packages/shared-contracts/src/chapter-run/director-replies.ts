import { z } from "zod";
import {
  filledList,
  findInReply,
  lastObjectsHolding,
  objectAroundLastKey,
  parseBracketedJson,
} from "../model-replies/reply-json";
import { nonEmptyText } from "../record-rules/field-rules";
import { validItems } from "../record-rules/valid-items";
import { type EmotionPoint, emotionPointSchema } from "../story-ledgers/emotion-curve";
import { manipulationDirectiveSchema } from "../story-ledgers/information-release";
import { type StoryDecisionDraft, storyDecisionDraftSchema } from "../story-ledgers/story-decisions";
import { recordOf } from "../text/record";
import { type BriefEmotionTarget, briefEmotionTargetSchema } from "./chapter-brief";

// The director answers several questions about the chapter in one reply. Each reader takes its own part of it and
// passes over the rest; one bad item never costs the others.

/** How one scene is to steer what the reader knows. */
export const directorInfoReleaseEntrySchema = z.object({
  sceneRef: nonEmptyText,
  directive: manipulationDirectiveSchema,
});
export type DirectorInfoReleaseEntry = z.infer<typeof directorInfoReleaseEntrySchema>;

export function parseDirectorInfoRelease(content: string): DirectorInfoReleaseEntry[] {
  const read = (candidate: string) => filledList(tryExtractDirectorEntries(candidate));
  return findInReply(content, extractLastEntriesObject, read) ?? [];
}

/** The valid entries, possibly none; undefined where the text holds no list of them. */
export function tryExtractDirectorEntries(candidate: string): DirectorInfoReleaseEntry[] | undefined {
  const entries = listIn(parseBracketedJson(candidate), "entries");
  return entries && validItems(directorInfoReleaseEntrySchema, entries);
}

export function extractLastEntriesObject(content: string): string | undefined {
  return objectAroundLastKey(content, "entries");
}

export interface DirectorEmotion {
  emotionPoints: EmotionPoint[];
  emotionTarget?: BriefEmotionTarget;
}

export function parseDirectorEmotion(content: string): DirectorEmotion {
  return findInReply(content, extractLastEmotionObject, tryExtractDirectorEmotion) ?? { emotionPoints: [] };
}

export function tryExtractDirectorEmotion(candidate: string): DirectorEmotion | undefined {
  const payload = parseBracketedJson(candidate);
  const emotionPoints = validItems(emotionPointSchema, listIn(payload, "emotionPoints"));
  const emotionTarget = briefEmotionTargetSchema.safeParse(recordOf(payload)?.emotionTarget).data;
  if (emotionTarget) return { emotionPoints, emotionTarget };
  return emotionPoints.length > 0 ? { emotionPoints } : undefined;
}

export function extractLastEmotionObject(content: string): string | undefined {
  return objectAroundLastKey(content, "emotionPoints");
}

/** The decisions that the project does not know yet, always in the director's name and for the whole story. */
export function parseDirectorStoryDecisions(content: string, existingIds: ReadonlySet<string>): StoryDecisionDraft[] {
  const locate = (reply: string) => lastObjectsHolding(reply, "storyDecisions");
  return findInReply(content, locate, (candidate) => tryExtractDirectorStoryDecisions(candidate, existingIds)) ?? [];
}

export function tryExtractDirectorStoryDecisions(
  candidate: string,
  existingIds: ReadonlySet<string>,
): StoryDecisionDraft[] | undefined {
  const drafts = validItems(storyDecisionDraftSchema, listIn(parseBracketedJson(candidate), "storyDecisions"));
  const decisions = new Map<string, StoryDecisionDraft>();
  for (const { relatedEpisodeId, ...draft } of drafts) {
    if (existingIds.has(draft.id) || decisions.has(draft.id)) continue;
    decisions.set(draft.id, { ...draft, source: "director" });
  }
  return filledList([...decisions.values()]);
}

/** The payload itself where it is a bare list, else the list that it names `key`. */
function listIn(payload: unknown, key: string): unknown[] | undefined {
  const list = recordOf(payload)?.[key] ?? payload;
  return Array.isArray(list) ? list : undefined;
}
