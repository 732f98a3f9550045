import { type BriefPromiseTask, givenFields, type PromiseRegistry } from "@tessary/shared-contracts";

/** What a ledger's entry says of where it belongs. */
interface ChapterReference {
  episodeId?: string;
  sceneRef: string;
}

/** The entry names the episode, or a scene that the chapter stages. */
export function belongsToChapter(
  entry: ChapterReference,
  episodeId: string | undefined,
  sceneIds: ReadonlySet<string>,
): boolean {
  return (!!episodeId && entry.episodeId === episodeId) || sceneIds.has(entry.sceneRef);
}

/** The beats that fall into the chapter, with their promises. Promises that were given up have none. */
export function filterPromiseRegistryForChapter(
  registry: PromiseRegistry | undefined,
  episodeId: string | undefined,
  sceneIds: ReadonlySet<string>,
): Pick<PromiseRegistry, "promises" | "beats"> {
  const kept = (registry?.promises ?? []).filter(({ status }) => status !== "abandoned");
  const keptIds = new Set(kept.map(({ id }) => id));
  const beats = (registry?.beats ?? []).filter(
    (beat) => keptIds.has(beat.promiseId) && belongsToChapter(beat, episodeId, sceneIds),
  );
  const movedIds = new Set(beats.map(({ promiseId }) => promiseId));
  return { promises: kept.filter(({ id }) => movedIds.has(id)), beats };
}

/** One task for each beat. */
export function compilePromiseTasks(
  registry: PromiseRegistry | undefined,
  episodeId: string | undefined,
  sceneIds: ReadonlySet<string>,
): BriefPromiseTask[] {
  const { promises, beats } = filterPromiseRegistryForChapter(registry, episodeId, sceneIds);
  const promiseById = new Map(promises.map((promise) => [promise.id, promise]));
  return beats.flatMap(({ promiseId, kind, note, sceneRef }) => {
    const promise = promiseById.get(promiseId);
    if (!promise) return [];
    const { title, summary, category, payoffExpectation } = promise;
    return givenFields({
      promiseId,
      title,
      summary,
      category: category || undefined,
      beatKind: kind,
      note: note || undefined,
      sceneRef,
      payoffExpectation: payoffExpectation || undefined,
    });
  });
}
