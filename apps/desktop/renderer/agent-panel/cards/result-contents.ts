/*
 * Turns the untyped metadata of tool results into typed contents for the cards. The extractors
 * check the fields they need and return undefined for metadata of another kind or shape, so they
 * can be tried on any result. An optional field of the wrong type is left out and does not spoil
 * the rest. Answers are remembered by metadata object, so such an object must not be changed after
 * it has been read.
 */
import type { ProfileProposal, SettingProposal } from "@tessary/shared-contracts";
import { isFilledText, isRecord, recordOf, recordsIn, settingMdActionSchema } from "@tessary/shared-contracts";
import { type ToolResultView, toolIdOf } from "../labels/tool-summary";

/** Reads each object once: a result never changes, and the conversation is looked through again and again. */
function once<Content>(read: (metadata: Record<string, unknown>) => Content | undefined) {
  const known = new WeakMap<object, Content | undefined>();
  return (metadata: unknown): Content | undefined => {
    // Keeps out what could not be a key of the WeakMap, and lets the readers destructure without a
    // check of their own.
    if (!isRecord(metadata)) return undefined;
    // Asks with has and not by the value, because undefined is a remembered answer too: metadata
    // without such content is not read twice.
    if (!known.has(metadata)) known.set(metadata, read(metadata));
    return known.get(metadata);
  };
}

const DRAFT_BADGE_KEYS: ReadonlyMap<string, string> = new Map([
  ["dispatch_story_planner", "agent.draftBadgeOutline"],
  ["dispatch_episode_planner", "agent.draftBadgeEpisode"],
  ["dispatch_researcher", "agent.draftBadgeResearch"],
]);

/** None for the tools that send nobody out, and for those that could not. */
export const dispatchDraftBadgeKey = (result: ToolResultView): string | undefined =>
  recordOf(result.metadata)?.ok === true ? DRAFT_BADGE_KEYS.get(toolIdOf(result)) : undefined;

export interface ReaderAuditFindings {
  source: "reader-audit";
  /** What the run does about them. */
  route: string;
  /**
   * Findings without it belong to no chapter and are not marked stale by later ones.
   */
  chapterId?: string;
  items: ReaderAuditFinding[];
}

export interface ReaderAuditFinding {
  subClass?: string;
  /**
   * The review's own word, such as "block"; toInsightSeverity translates it when the finding is
   * drawn.
   */
  severity?: string;
  quote: string;
  location: string;
  explanation: string;
}

export const extractReaderAuditFindings = once<ReaderAuditFindings>(({ findings }) => {
  const { source, route, chapterId, items } = recordOf(findings) ?? {};
  if (source !== "reader-audit" || !Array.isArray(items)) return undefined;
  return {
    source,
    route: typeof route === "string" ? route : "",
    ...(typeof chapterId === "string" && { chapterId }),
    items: recordsIn(items).flatMap(({ subClass, severity, quote, location, explanation }) => {
      // The explanation becomes the title of the finding's card, so an entry without one is
      // dropped. A missing quote or location merely becomes empty.
      if (!isFilledText(explanation)) return [];
      return {
        ...(typeof subClass === "string" && { subClass }),
        ...(typeof severity === "string" && { severity }),
        quote: typeof quote === "string" ? quote : "",
        location: typeof location === "string" ? location : "",
        explanation,
      };
    }),
  };
});

/** A change of a setting document that the author has to accept. */
export type SettingMdPatch = Omit<SettingProposal, "kind" | "id" | "origin">;

export const extractSettingMdPatch = once<SettingMdPatch>((metadata) => {
  const { type, settingId, before, after, summary } = metadata;
  if (type !== "setting_md_patch" || !isFilledText(settingId)) return undefined;
  // Tests the type and not the content, because an empty text is valid: a new document has nothing
  // before.
  if (typeof before !== "string" || typeof after !== "string") return undefined;
  // One malformed action, or an empty list, makes the whole patch unreadable, and it is then not
  // offered as pending.
  const actions = settingMdActionSchema.array().min(1).safeParse(metadata.actions);
  if (!actions.success) return undefined;
  return {
    settingId,
    actions: actions.data,
    before,
    after,
    ...(typeof summary === "string" && { summary }),
  };
});

/** An observation about the author that an agent would like to keep. */
export type AuthorProfilePatch = Omit<ProfileProposal, "kind" | "id" | "origin">;

export const extractAuthorProfilePatch = once<AuthorProfilePatch>(({ type, note, before, after, filePath }) => {
  // A note of blanks counts as none, but an accepted note is kept with its blanks, untrimmed.
  if (type !== "author_profile_patch" || typeof note !== "string" || !note.trim()) return undefined;
  if (typeof before !== "string" || typeof after !== "string") return undefined;
  return { note, before, after, ...(typeof filePath === "string" && { filePath }) };
});
