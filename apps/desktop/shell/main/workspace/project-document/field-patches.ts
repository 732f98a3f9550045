import { listWaitingChapters, settleWaitingChapter } from "@tessary/desktop-agent";
import {
  type AppliedPatches,
  applyDecisionActions,
  type CreativeFieldKey,
  chapterCandidatePatchDataSchema,
  creativeFieldKeySchema,
  FIELD_TO_KEY,
  type FieldPatchEntry,
  type FieldPatchSet,
  givenFields,
  isFilledText,
  markStaleFields,
  type PatchedField,
  type PathStep,
  type ProjectDocument,
  patchField,
  projectDocumentSchema,
  recordOf,
  type SkippedPatch,
  storyDecisionActionSchema,
  valuesAlong,
} from "@tessary/shared-contracts";
import { z } from "zod";
import { assertProjectFolder } from "../../ground/path-safety/project-paths";
import { acceptCandidate, describeMissingChapter } from "./chapter-acceptance";
import { describeField, withStaleFields } from "./describe-fields";
import type { DocumentStore } from "./document-store";
import { bootstrapProjectFromMeta } from "./legacy-meta";
import { nextVersion } from "./new-document";
import type { FileText } from "./write-together";

/** What one set of patches has come to so far. Nothing of it is on disk before the set's end. */
interface Progress {
  projectDir: string;
  runId: string;
  document: ProjectDocument;
  chapterFiles: Map<string, FileText>;
  acceptedChapters: { chapterId: string; episodeId?: string }[];
  written: CreativeFieldKey[];
  skipped: SkippedPatch[];
  chapterFaults: string[];
  decisionFaults: string[];
}

export function createFieldPatches({ loadProject, saveProject }: DocumentStore) {
  /** Applies what an agent proposes, in one change of the document. The caller holds the project's lock. */
  const applyFieldPatchesWithSkipped = (projectDir: string, { runId, patches }: FieldPatchSet): AppliedPatches => {
    assertProjectFolder(projectDir);
    const document = loadProject(projectDir) ?? bootstrapProjectFromMeta(projectDir);
    const progress: Progress = {
      projectDir,
      runId,
      document,
      chapterFiles: new Map(),
      acceptedChapters: [],
      written: [],
      skipped: [],
      chapterFaults: [],
      decisionFaults: [],
    };
    for (const patch of patches) applyPatch(progress, patch);
    const { skipped, chapterFaults, decisionFaults } = progress;
    const faults = chapterFaults.length > 0 ? chapterFaults : decisionFaults;
    const refusal = faults.length > 0 ? new Error(faults.join("; ")) : undefined;
    if (progress.document === document) {
      if (refusal) throw refusal;
      return { applied: document, skipped };
    }

    markStale(progress);
    const applied = saveProject(projectDir, nextVersion(progress.document), [...progress.chapterFiles.values()]);
    for (const chapter of progress.acceptedChapters) settleWaitingChapter(projectDir, chapter);
    // What succeeded stays saved.
    if (refusal) throw refusal;
    return { applied, skipped };
  };

  return {
    applyFieldPatchesWithSkipped,
    applyFieldPatches: (projectDir: string, patchSet: FieldPatchSet): ProjectDocument =>
      applyFieldPatchesWithSkipped(projectDir, patchSet).applied,
  };
}

function applyPatch(progress: Progress, patch: FieldPatchEntry): void {
  if (patch.field === "chapter_candidate") acceptChapter(progress, patch.data);
  else if (patch.field === "story_decisions") decide(progress, patch.data);
  else {
    const field = creativeFieldKeySchema.safeParse(patch.field).data;
    if (field) writeField(progress, field, patch);
  }
}

const orNothing = <Value>(schema: z.ZodType<Value>) => schema.nullish().transform((value) => value ?? undefined);

/** Titles and counts come from a model's reply: what of them is of no use is left out when the chapter is accepted. */
const chapterDataSchema = chapterCandidatePatchDataSchema.extend({
  runId: z.string().optional(),
  candidate: z.object({
    content: z.string(),
    title: orNothing(z.string()),
    summary: orNothing(z.string()),
    wordCount: orNothing(z.number()),
  }),
});

function acceptChapter(progress: Progress, data: unknown): void {
  const given = recordOf(data);
  if (!given?.chapterId || !given.candidate) return;
  const { projectDir, document: project, chapterFiles } = progress;
  const { runId = progress.runId } = chapterDataSchema.parse(given);
  const waiting = listWaitingChapters(projectDir).find(({ sessionId, data }) => (data.runId ?? sessionId) === runId);
  // The window may not know yet what the author has done on another computer that shares the project.
  const chapter = chapterDataSchema.parse(waiting?.isCorrected ? waiting.data : given);
  const accepted = acceptCandidate(projectDir, { ...chapter, project, runId, nowISO: new Date().toISOString() });
  if (!accepted) {
    progress.chapterFaults.push(describeMissingChapter(projectDir, chapter));
    return;
  }
  const former = project.novel?.chapters.find(({ id }) => id === accepted.chapterId);
  if (!waiting && former?.last_run_id === runId) {
    settleWaitingChapter(projectDir, chapter);
    return;
  }
  progress.document = accepted.document;
  chapterFiles.set(accepted.file.path, accepted.file);
  progress.acceptedChapters.push(chapter);
}

function decide(progress: Progress, data: unknown): void {
  const { actions, force } = recordOf(data) ?? {};
  if (!Array.isArray(actions) || actions.length === 0) return;
  const checked = z.array(storyDecisionActionSchema).safeParse(actions);
  if (!checked.success) {
    progress.decisionFaults.push(`story_decisions actions schema 校验失败: ${z.prettifyError(checked.error)}`);
    return;
  }
  const { novel = { chapters: [] } } = progress.document;
  const nowISO = new Date().toISOString();
  const result = applyDecisionActions(novel.story_decisions, checked.data, { nowISO, force: force === true });
  if (result.ok) progress.document = { ...progress.document, novel: { ...novel, story_decisions: result.next } };
  else progress.decisionFaults.push(result.error);
}

function writeField(progress: Progress, field: CreativeFieldKey, patch: FieldPatchEntry): void {
  const { document } = progress;
  const { id, action, data, fieldVersion } = patch;
  const { version: storedVersion = 0, locked = false, dependsOn = [] } = document.field_metadata?.[field] ?? {};
  // Only "delete" may take away what the author planned.
  if (action === "set" && data === undefined) throw new Error(`There is nothing to write into ${field}`);

  const { [FIELD_TO_KEY[field]]: current, ...others } = document;
  const patched = patchField(field, current, patch);
  const isOutdated = action !== "edit" && fieldVersion < storedVersion;
  const refusal = locked ? LOCKED : isOutdated ? OUTDATED : misfitOf(field, current, patch, patched);
  if (refusal) {
    progress.skipped.push(givenFields({ id, field, ...refusal }));
    return;
  }
  const { value } = patched;
  // The whole document is checked before it is saved.
  const changed = (value === undefined ? others : { ...others, [FIELD_TO_KEY[field]]: value }) as ProjectDocument;
  const version = action === "edit" ? storedVersion + 1 : fieldVersion;
  progress.document = describeField(changed, field, { version, source: "agent", locked, dependsOn, stale: false });
  progress.written.push(field);
}

type Refusal = Pick<SkippedPatch, "reason" | "name">;

const LOCKED: Refusal = { reason: "locked" };
const OUTDATED: Refusal = { reason: "outdated" };

function misfitOf(
  field: CreativeFieldKey,
  current: unknown,
  { action }: FieldPatchEntry,
  { value, unfit: [misplaced] }: PatchedField,
): Refusal | undefined {
  if (misplaced) return { reason: "unfit", name: nameOnPath(misplaced.path, current) };
  // Two sound changes can make an unsound field, such as a span without its end. The others of the set do not suffer.
  const isSound = action !== "edit" || projectDocumentSchema.shape[FIELD_TO_KEY[field]].safeParse(value).success;
  return isSound ? undefined : { reason: "unfit" };
}

/** What the author calls the last thing on the path that is there and has a name. */
function nameOnPath(path: readonly PathStep[], current: unknown): string | undefined {
  const names = valuesAlong(path, current).map((value) => recordOf(value)?.name ?? recordOf(value)?.title);
  return names.filter(isFilledText).at(-1);
}

/** Whatever builds on a written field may no longer fit it, unless it was written along with it. */
function markStale(progress: Progress): void {
  const { written } = progress;
  const affected = written.reduce<CreativeFieldKey[]>((stale, field) => markStaleFields(stale, field), []);
  const unwritten = affected.filter((field) => !written.includes(field));
  progress.document = withStaleFields(progress.document, unwritten);
}
