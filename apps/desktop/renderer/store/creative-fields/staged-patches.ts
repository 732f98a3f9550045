import { type FieldPatchEntry, type FieldPatchSet, isFilledText, recordOf } from "@tessary/shared-contracts";

/** One proposal, until the author applies or rejects it. */
export interface WaitingPatch extends FieldPatchEntry {
  id: string;
  isSelected: boolean;
  /** Why it waits again, though the author had accepted it. */
  refusal?: string;
}

export type RefusedPatch = FieldPatchEntry & Pick<WaitingPatch, "refusal">;

/** What agents propose in one conversation, in the order in which it came. */
export interface PendingPatchEntry {
  patch: Omit<FieldPatchSet, "patches"> & { patches: WaitingPatch[] };
}

/** The chapter that the patch brings a text for, and the episode that it tells. */
export function draftedChapterOf({
  field,
  data,
}: FieldPatchEntry): { chapterId: string; episodeId?: string } | undefined {
  const { chapterId, episodeId } = (field === "chapter_candidate" && recordOf(data)) || {};
  if (!isFilledText(chapterId)) return undefined;
  return { chapterId, ...(isFilledText(episodeId) && { episodeId }) };
}

/** The same for all texts of a chapter, of which only the newest can wait. */
export function textKeyOf(patch: FieldPatchEntry): string | undefined {
  const drafted = draftedChapterOf(patch);
  return drafted?.episodeId ?? drafted?.chapterId;
}

/** All proposals stand side by side. Only a newer draft of the same chapter takes the place of an older one. */
export function stagePatches(existing: PendingPatchEntry | undefined, added: FieldPatchSet): PendingPatchEntry {
  const patches = [...(existing?.patch.patches ?? [])];
  for (const patch of added.patches.map(waiting)) {
    const place = patches.findIndex((other) => isSameDraft(other, patch));
    const former = patches[place];
    if (former) patches[place] = { ...patch, isSelected: former.isSelected };
    else patches.push(patch);
  }
  return { patch: { ...(existing?.patch ?? added), patches } };
}

/** What is left of an entry when the rest has been answered. */
export const keepPending = ({ patch }: PendingPatchEntry, patches: WaitingPatch[]): PendingPatchEntry | undefined =>
  patches.length === 0 ? undefined : { patch: { ...patch, patches } };

/**
 * Patches that could not be applied wait again, except drafts of which a newer one has come. All that waited together in
 * `former` keeps its order: one proposal can build on another.
 */
export function putBackPatches(
  existing: PendingPatchEntry | undefined,
  refused: FieldPatchSet & { patches: RefusedPatch[] },
  former: readonly WaitingPatch[] = [],
): PendingPatchEntry {
  const newer = existing?.patch.patches ?? [];
  const returned = refused.patches.filter((patch) => !newer.some((other) => isSameDraft(other, patch))).map(waiting);
  const places = new Map(former.map(({ id }, place) => [id, place]));
  const placeOf = ({ id }: WaitingPatch) => places.get(id) ?? former.length;
  const patches = [...returned, ...newer].toSorted((one, other) => placeOf(one) - placeOf(other));
  return { patch: { ...(existing?.patch ?? refused), patches } };
}

const waiting = (patch: FieldPatchEntry): WaitingPatch => ({
  ...patch,
  id: patch.id ?? crypto.randomUUID(),
  isSelected: true,
});

function isSameDraft(one: FieldPatchEntry, other: FieldPatchEntry): boolean {
  const key = textKeyOf(one);
  return key !== undefined && key === textKeyOf(other);
}
