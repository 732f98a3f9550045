/*
 * Keeps a project's memory entries and its registry of tag names in two YAML files, and turns them
 * into recalled text for a chapter. Adding an entry first puts its tags under canonical names, and
 * a recall resolves the names it is asked for in the same way, so the two meet whichever alias was
 * used. Nothing is held between calls: each one loads the files, works on them and writes them
 * back whole. That is why writers must take turns, since the later of two overlapping saves would
 * drop what the earlier one added.
 */
import { existsSync, mkdirSync } from "node:fs";
import { dirname, join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { atomicWriteFileSync, readRegularFileSync } from "@tessary/desktop-agent";
import {
  type StoryMemoryEntry,
  type StoryMemoryIndex,
  type StructuredTag,
  storyMemoryIndexSchema,
  type TagRegistry,
  tagRegistrySchema,
} from "@tessary/shared-contracts";
import type { z } from "zod";
import type { Quarantine } from "../../workspace/project-document/quarantine";
import { readYaml, writeYaml } from "../../workspace/project-document/yaml-text";
import { formatRecalledMemories, type Recall, type RecallQuery, selectMemories } from "./recall";
import { normalizeAndRegister, normalizeTag } from "./tag-names";

const REGISTRY_FILE = join("memory", "tag-registry.yaml");
const MEMORY_FILE = join("memory", "story-memory.yaml");

export interface RecallStep {
  projectPath: string;
  novelId: string;
  currentChapter?: number;
  /**
   * May hold aliases: `executeRecallStep` resolves them, whereas `recallMemories` takes its tags
   * as they are.
   */
  recallTags: readonly Pick<StructuredTag, "category" | "value">[];
  maxTokenBudget?: number;
}

/**
 * What a project's earlier chapters established, tagged so that a later chapter can recall it. Two writers of one
 * project's memory have to take turns.
 */
export function createStoryMemory(quarantine: Pick<Quarantine, "backupCorruptFile">) {
  /** A damaged file gives way to an empty record. */
  const load = <Schema extends z.ZodType>(file: string, schema: Schema, novelId: string): z.infer<Schema> => {
    if (existsSync(file)) {
      // Read outside the `try`, so a file that cannot be read raises its error and is not treated
      // as damaged.
      const text = readRegularFileSync(file).toString();
      try {
        return schema.parse(readYaml(text));
      } catch (error) {
        // Without a backup the next save would replace the only copy.
        if (quarantine.backupCorruptFile(file) === null) throw error;
      }
    }
    // The schema fills in the rest of an empty record. The `novelId` matters only here: a file
    // that loads keeps its own.
    return schema.parse({ novelId });
  };
  const save = (file: string, record: object) => {
    // Serialised first, so a record that cannot be written as YAML fails before the disk is
    // touched.
    const text = writeYaml(record);
    mkdirSync(dirname(file), { recursive: true });
    atomicWriteFileSync(file, text);
  };

  const loadTagRegistry = (projectDir: string, novelId: string): TagRegistry =>
    load(join(projectDir, REGISTRY_FILE), tagRegistrySchema, novelId);

  // Raises the version itself, so callers pass the registry with the version they loaded.
  const saveTagRegistry = (projectDir: string, registry: TagRegistry): void =>
    save(join(projectDir, REGISTRY_FILE), tagRegistrySchema.parse({ ...registry, version: registry.version + 1 }));

  const loadMemoryIndex = (projectDir: string, novelId: string): StoryMemoryIndex =>
    load(join(projectDir, MEMORY_FILE), storyMemoryIndexSchema, novelId);

  // Stamps the time but leaves the version to the caller. The result is the record as written, not
  // the one passed in.
  const saveMemoryIndex = (projectDir: string, index: StoryMemoryIndex): StoryMemoryIndex => {
    const stamped = storyMemoryIndexSchema.parse({ ...index, updatedAt: new Date().toISOString() });
    save(join(projectDir, MEMORY_FILE), stamped);
    return stamped;
  };

  /** The entry's tags under their canonical names, which the registry learns on the way. */
  const registerTags = (projectDir: string, entry: StoryMemoryEntry): StoryMemoryEntry => {
    const { structuredTags, novelId, chapterNumber } = entry;
    if (!structuredTags?.length) return entry;
    const registry = loadTagRegistry(projectDir, novelId);
    // `normalizeAndRegister` changes the registry in place, so the comparison below needs a copy
    // from before.
    const before = structuredClone(registry);
    const tags = structuredTags.map((tag) => ({
      ...tag,
      value: normalizeAndRegister(registry, tag.category, tag.value, chapterNumber).canonical,
    }));
    // Saves when the registry learned something or a tag was rewritten. A known name from a
    // chapter already noted changes neither, and the file stays untouched.
    if (!isDeepStrictEqual([registry, tags], [before, structuredTags])) saveTagRegistry(projectDir, registry);
    return { ...entry, structuredTags: tags };
  };

  const recallMemories = (projectDir: string, novelId: string, query: RecallQuery): Recall =>
    selectMemories(loadMemoryIndex(projectDir, novelId).entries, query);

  return {
    loadTagRegistry,
    saveTagRegistry,
    loadMemoryIndex,
    saveMemoryIndex,
    recallMemories,

    /** Replaces the entry with the same id, or appends it. */
    addMemoryEntry(projectDir: string, entry: StoryMemoryEntry): StoryMemoryIndex {
      // Loaded before the tags are registered, so an index that can be neither read nor backed up
      // stops the call while the registry is still unchanged.
      const index = loadMemoryIndex(projectDir, entry.novelId);
      // This may already save the registry. If saving the index then fails, the names it learned
      // remain.
      const tagged = registerTags(projectDir, entry);
      const at = index.entries.findIndex(({ id }) => id === entry.id);
      // Both branches build a new array, and a replaced entry keeps its position.
      const entries = at === -1 ? [...index.entries, tagged] : index.entries.with(at, tagged);
      return saveMemoryIndex(projectDir, { ...index, entries, version: index.version + 1 });
    },

    /** What a chapter run puts before its writer. */
    executeRecallStep({ projectPath, novelId, currentChapter, recallTags, maxTokenBudget }: RecallStep) {
      const registry = loadTagRegistry(projectPath, novelId);
      // Names are only looked up here, not registered: asking for a name does not make it known.
      // An unknown one stays as it is, trimmed.
      const tags = recallTags.map(({ category, value }) => ({
        category,
        value: normalizeTag(registry, category, value),
      }));
      // No importance floor is passed, so entries of every level can be recalled. Without a budget
      // the default of `selectMemories` applies.
      const { entries, totalTokens, truncated } = recallMemories(projectPath, novelId, {
        tags,
        currentChapter,
        maxTokenBudget,
      });
      return {
        recalledMemoriesText: formatRecalledMemories(entries),
        entryCount: entries.length,
        totalTokens,
        truncated,
      };
    },
  };
}
