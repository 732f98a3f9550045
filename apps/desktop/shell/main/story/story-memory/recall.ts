/*
 * Ranks memory entries by how well their tags answer a query and picks those that fit a token
 * budget. Entries pass an importance floor, are scored and sorted, and are then split into
 * critical ones, which skip the budget, and the rest, which share it. The functions are pure: they
 * read no files and leave the given entries unchanged.
 */
import {
  type MemoryImportance,
  memoryImportanceSchema,
  type StoryMemoryEntry,
  type StructuredTag,
} from "@tessary/shared-contracts";

export interface RecallQuery {
  /**
   * Compared exactly with the tags of the entries, so aliases must be resolved to canonical names
   * beforehand.
   */
  tags: readonly Pick<StructuredTag, "category" | "value">[];
  currentChapter?: number;
  maxTokenBudget?: number;
  importanceFloor?: MemoryImportance;
}

export interface Recall {
  entries: StoryMemoryEntry[];
  totalTokens: number;
  /** Something that matched did not fit the budget. */
  truncated: boolean;
}

const DEFAULT_TOKEN_BUDGET = 2000;
const IMPORTANCE_WEIGHT: Record<MemoryImportance, number> = { critical: 10, high: 5, medium: 2, low: 1 };
const ROLE_WEIGHT: Record<StructuredTag["role"], number> = { subject: 3, object: 2, context: 1 };
/**
 * `meetsFloor` compares positions in this list, so it has to run from the most important level to
 * the least.
 */
const IMPORTANCE_FLOOR_ORDER = memoryImportanceSchema.options;
const DECAY_PER_CHAPTER = 0.01;

/** The memories that match best. Critical ones are always among them; the budget limits the others. */
export function selectMemories(entries: readonly StoryMemoryEntry[], query: RecallQuery): Recall {
  const { maxTokenBudget = DEFAULT_TOKEN_BUDGET, importanceFloor = "low" } = query;
  // The sort is stable: entries with equal scores keep the order in which they were given.
  const matches = entries
    .filter(({ importance }) => meetsFloor(importance, importanceFloor))
    .map((entry) => ({ entry, score: scoreEntry(entry, query) }))
    .filter(({ score }) => score > 0)
    .sort((a, b) => b.score - a.score)
    .map(({ entry }) => entry);

  const critical = matches.filter(({ importance }) => importance === "critical");
  const others: StoryMemoryEntry[] = [];
  let spent = 0;
  let truncated = false;
  for (const entry of matches) {
    if (entry.importance === "critical") continue;
    const tokens = tokensOf(entry);
    // An entry that does not fit is skipped, and smaller ones after it may still get in. With a
    // budget of 100 and costs of 80, 50 and 4, the first and third are taken, which spends 84.
    if (spent + tokens > maxTokenBudget) truncated = true;
    else {
      spent += tokens;
      others.push(entry);
    }
  }
  // Critical entries are added on top, so the total can exceed the budget: 300 critical and 84
  // others make 384.
  const totalTokens = critical.reduce((sum, entry) => sum + tokensOf(entry), spent);
  return { entries: [...critical, ...others], totalTokens, truncated };
}

/** 0 when no tag of the entry is asked for. Older chapters fade slowly. */
export function scoreEntry(entry: StoryMemoryEntry, { tags, currentChapter }: RecallQuery): number {
  let match = 0;
  for (const { category, value, role } of entry.structuredTags ?? []) {
    // A tag that is asked for twice counts twice.
    const asked = tags.filter((tag) => tag.category === category && tag.value === value).length;
    match += asked * ROLE_WEIGHT[role];
  }
  // An entry from a later chapter than the current one counts as distance 0, so it neither fades
  // nor gains.
  const distance = currentChapter === undefined ? 0 : Math.max(0, currentChapter - entry.chapterNumber);
  return (match * IMPORTANCE_WEIGHT[entry.importance ?? "medium"]) / (1 + DECAY_PER_CHAPTER * distance);
}

export function formatRecalledMemories(entries: readonly StoryMemoryEntry[]): string {
  return entries
    .map(({ title, chapterNumber, content }) => `【${title}】(第${chapterNumber}章) ${content}`)
    .join("\n\n");
}

/** For the memory alone: prompts as a whole are estimated with `estimateTextTokens`. */
export function estimateTokens(text: string): number {
  return Math.ceil(text.length / 2);
}

function tokensOf({ recallBudget, content }: StoryMemoryEntry): number {
  // A `recallBudget` of 0 is treated like a missing one, and the cost is estimated from the
  // content.
  return recallBudget || estimateTokens(content);
}

function meetsFloor(importance: MemoryImportance | undefined, floor: MemoryImportance): boolean {
  // An entry without importance passes only the lowest floor, although `scoreEntry` weighs it as
  // medium.
  if (importance === undefined) return floor === "low";
  return IMPORTANCE_FLOOR_ORDER.indexOf(importance) <= IMPORTANCE_FLOOR_ORDER.indexOf(floor);
}
