import { z } from "zod";
import { countFromZero, nonEmptyText, unitInterval, utcDateTime } from "../record-rules/field-rules";
import { structuredTagSchema } from "./tag-registry";

/** From the highest to the lowest. */
export const memoryImportanceSchema = z.enum(["critical", "high", "medium", "low"]);
export type MemoryImportance = z.infer<typeof memoryImportanceSchema>;

/** A short note about what an earlier chapter established, recalled for a later one. */
export const storyMemoryEntrySchema = z.object({
  id: nonEmptyText,
  novelId: nonEmptyText,
  chapterId: nonEmptyText,
  chapterNumber: countFromZero,
  memoryType: nonEmptyText,
  title: nonEmptyText,
  content: nonEmptyText,
  importanceScore: unitInterval.default(0.5),
  relatedCharacters: z.array(z.string()).default([]),
  tags: z.array(z.string()).default([]),
  isForeshadow: z.boolean().default(false),
  /** The passage of the chapter that the memory rests on. */
  sourceExcerpt: z.string().optional(),
  embeddingModel: z.string().optional(),
  embedding: z.array(z.number()).optional(),
  embeddingDim: z.number().int().positive().optional(),
  createdAt: utcDateTime.optional(),
  updatedAt: utcDateTime.optional(),
  /** What recall matches against: an entry without them is never recalled. */
  structuredTags: z.array(structuredTagSchema).optional(),
  importance: memoryImportanceSchema.optional(),
  /** Tokens that the entry counts for in a recall, in place of an estimate; 0 counts as absent. */
  recallBudget: countFromZero.optional(),
});
export type StoryMemoryEntry = z.infer<typeof storyMemoryEntrySchema>;

export const storyMemoryIndexSchema = z.object({
  novelId: nonEmptyText,
  entries: z.array(storyMemoryEntrySchema).default([]),
  version: countFromZero.default(0),
  updatedAt: utcDateTime.optional(),
});
export type StoryMemoryIndex = z.infer<typeof storyMemoryIndexSchema>;
