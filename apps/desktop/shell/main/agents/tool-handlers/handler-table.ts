/*
 * Builds the one map from tool id to handler that calls are looked up in. The four file tools get
 * their dependencies one by one, and the other factories each receive the whole needs object and
 * return pairs that are spread into the map. The finished map then passes through withSeenTexts,
 * so that the tools which read or write whole texts share one memory of what an agent has seen.
 */
import type { ToolEvents } from "../../ground/channels/tool-events";
import type { TextThreads } from "../../ground/text-thread/text-threads";
import { type CraftToolsNeeds, createCraftTools } from "../../library/craft/craft-tools";
import { createResearchTools, type ResearchToolsNeeds } from "../../library/research/research-tools";
import {
  type AuthorProfileToolsNeeds,
  createAuthorProfileTools,
} from "../../story/author-profile/author-profile-tools";
import { createSummaryTools, type SummaryToolsNeeds } from "../../story/chapter-summaries/summary-tools";
import { type ChapterToolsNeeds, createChapterTools } from "../../story/chapters/chapter-tools";
import { createFieldUpdateTools, type FieldUpdateToolsNeeds } from "../../story/field-updates/field-update-tools";
import { createImageTools, type ImageToolsNeeds } from "../../story/image-tools/image-tools";
import { createMentionTools, type MentionToolsNeeds } from "../../story/mentions/mention-tools";
import { createOverviewTools, type OverviewToolsNeeds } from "../../story/overview-tools/overview-tools";
import type { SettingSaveNeeds } from "../../story/setting-documents/save-setting";
import { createSettingTools } from "../../story/setting-documents/setting-tools";
import { createLedgerTools, type LedgerToolsNeeds } from "../../story/story-ledgers/ledger-tools";
import { createMemoryTools, type MemoryToolsNeeds } from "../../story/story-memory/memory-tools";
import { createStorySearchTools, type StorySearchToolsNeeds } from "../../story/story-search/search-tools";
import { createStorySyncTools, type StorySyncToolsNeeds } from "../../story/story-sync/sync-tools";
import { createWorldTools, type WorldToolsNeeds } from "../../story/world-state/world-tools";
import { createVersionTools, type VersionToolsNeeds } from "../../workspace/git-versioning/version-tools";
import type { UnsavedTexts } from "../../workspace/project-files/unsaved-texts";
import type { ToolHandlers } from "../../workspace/tool-calls/checked-handler";
import { listFilesHandler } from "../agent-file-tools/list-files";
import { createReadFileHandler } from "../agent-file-tools/read-file";
import { createSearchHandler } from "../agent-file-tools/search";
import { createWriteFileHandler } from "../agent-file-tools/write-file";
import { withSeenTexts } from "./seen-texts";

/**
 * One object has to satisfy every factory, so a factory with a new dependency widens this type
 * through its own Needs. A member named by several of the joined types must fit all of them:
 * unsavedTexts promises only typedTexts here, and the typedInto that withSeenTexts asks for has to
 * come from one of the types below.
 */
export type ToolHandlerNeeds = {
  toolEvents: Pick<ToolEvents, "notifyUI">;
  textThreads: TextThreads;
  unsavedTexts: Pick<UnsavedTexts, "typedTexts">;
} & VersionToolsNeeds &
  WorldToolsNeeds &
  FieldUpdateToolsNeeds &
  ChapterToolsNeeds &
  SettingSaveNeeds &
  OverviewToolsNeeds &
  ImageToolsNeeds &
  MemoryToolsNeeds &
  AuthorProfileToolsNeeds &
  SummaryToolsNeeds &
  MentionToolsNeeds &
  LedgerToolsNeeds &
  StorySearchToolsNeeds &
  StorySyncToolsNeeds &
  ResearchToolsNeeds &
  CraftToolsNeeds;

/** Every tool that the main process runs for an agent, by its id. */
export function createToolHandlers(needs: ToolHandlerNeeds): ToolHandlers {
  // Of two pairs with the same id, Map keeps the later one without a word, so ids must be unique
  // across the factories.
  const handlers: ToolHandlers = new Map([
    ["read_file", createReadFileHandler(needs.unsavedTexts)],
    ["write_file", createWriteFileHandler(needs.toolEvents, needs.degradeMentionLedgerForChapterFile)],
    ["list_files", listFilesHandler],
    ["search", createSearchHandler(needs.textThreads, needs.unsavedTexts)],
    ...createVersionTools(needs),
    ...createWorldTools(needs),
    ...createFieldUpdateTools(needs),
    ...createChapterTools(needs),
    ...createSettingTools(needs),
    ...createOverviewTools(needs),
    ...createImageTools(needs),
    ...createMemoryTools(needs),
    ...createAuthorProfileTools(needs),
    ...createSummaryTools(needs),
    ...createMentionTools(needs),
    ...createLedgerTools(needs),
    ...createStorySearchTools(needs),
    ...createStorySyncTools(needs),
    ...createResearchTools(needs),
    ...createCraftTools(needs),
  ]);
  // Wrapping comes last because readers and writers come from different factories: a text read by
  // chapter_read has to be known when write_file replaces it. A handler added after this would not
  // be watched. Each call of createToolHandlers starts with an empty memory.
  return withSeenTexts(handlers, needs.unsavedTexts);
}
