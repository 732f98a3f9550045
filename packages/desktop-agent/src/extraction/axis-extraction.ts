import {
  givenFields,
  isRecord,
  type WorldPatchAxis,
  type WorldPatchInput,
  worldPatchInputSchema,
  worldSubjectId,
  worldSubjectSchema,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { extractJson } from "../model-calls/extract-json";

/** Both count valid entries, for one axis of one chapter. */
export const MAX_PATCHES_PER_AXIS = 100;
export const MAX_SUBJECTS_PER_AXIS = 50;

export const extractedSubjectSchema = worldSubjectSchema.omit({ firstSeenStoryTime: true });
/** In a reply the id is the model's own; after parsing it is the one under which the subject is stored. */
export type ExtractedSubject = z.infer<typeof extractedSubjectSchema>;

export const extractedPatchCoreSchema = worldPatchInputSchema.omit({ axis: true });
export interface ExtractedPatch extends WorldPatchInput {
  /** The passage that supports the change. It is for whoever reads the extraction, and is not stored. */
  grounding?: string;
}

/** What a chapter changes on one axis. */
export interface AxisExtraction {
  storyTime: number;
  title: string;
  subjects: ExtractedSubject[];
  patches: ExtractedPatch[];
  /** The model gave no reply that could be read. */
  unread?: true;
}

export const extractionRootSchema = z.object({
  storyTime: z.int(),
  title: z.string().min(1),
  subjects: z.array(z.unknown()).default([]),
  patches: z.array(z.unknown()).default([]),
});

const axisExtractionSchema = z.object({
  storyTime: z.int(),
  title: z.string().default(""),
  subjects: z.array(extractedSubjectSchema).default([]),
  patches: z.array(worldPatchInputSchema),
  unread: z.literal(true).optional(),
});

export const axisExtractionKey = (axis: WorldPatchAxis) => `world_events.${axis}`;

/** Leaves out single entries that are invalid. Throws when the reply as a whole is. */
export function parseAxisExtraction(content: string, axis: WorldPatchAxis): AxisExtraction {
  const { storyTime, title, ...entries } = extractionRootSchema.parse(JSON.parse(extractJson(content)));
  const subjects = firstOf(entries.subjects, MAX_SUBJECTS_PER_AXIS, readSubject);
  const patches = firstOf(entries.patches, MAX_PATCHES_PER_AXIS, (entry) => readPatch(entry, axis));

  // The first subject of an id has it.
  const storedIds = new Map(subjects.toReversed().map((subject) => [subject.id, storedIdOf(subject)]));
  return {
    storyTime,
    title,
    subjects: mergeSubjects(subjects.map((subject) => ({ ...subject, id: storedIdOf(subject) }))),
    patches: patches.map((patch) => ({ ...patch, subjectId: storedIds.get(patch.subjectId) ?? patch.subjectId })),
  };
}

/** One subject an id, in the order of appearance. The first one holds, and later ones fill in what it lacks. */
export function mergeSubjects(subjects: readonly ExtractedSubject[]): ExtractedSubject[] {
  const merged = new Map<string, ExtractedSubject>();
  for (const subject of subjects) {
    const first = merged.get(subject.id) ?? subject;
    const name = first.name || subject.name;
    const sourceCardId = first.sourceCardId || subject.sourceCardId;
    merged.set(subject.id, givenFields({ ...first, name, sourceCardId }));
  }
  return [...merged.values()];
}

/** From the artifact of a run, which nobody has checked. */
export function readAxisExtraction(artifact: unknown): AxisExtraction | undefined {
  return axisExtractionSchema.safeParse(artifact).data;
}

/** Stands in where the model gave no readable reply. */
export function failedExtraction(storyTime: number): AxisExtraction {
  return { storyTime, title: "", subjects: [], patches: [], unread: true };
}

const readSubject = (entry: unknown) => extractedSubjectSchema.safeParse(entry).data;

function readPatch(entry: unknown, axis: WorldPatchAxis): ExtractedPatch | undefined {
  const { data: patch } = extractedPatchCoreSchema.safeParse(entry);
  if (!patch) return undefined;
  const grounding = isRecord(entry) && typeof entry.grounding === "string" ? entry.grounding : undefined;
  return givenFields({ ...patch, axis, grounding });
}

const storedIdOf = ({ id, type, sourceCardId }: ExtractedSubject) => sourceCardId || worldSubjectId(type, id);

function firstOf<Entry>(
  entries: readonly unknown[],
  most: number,
  read: (entry: unknown) => Entry | undefined,
): Entry[] {
  const kept: Entry[] = [];
  for (const entry of entries) {
    if (kept.length === most) break;
    const valid = read(entry);
    if (valid !== undefined) kept.push(valid);
  }
  return kept;
}
