/*
 * Builds the ledger rows of one episode from four sources: names found in the draft, cards the
 * plan foresaw, changes in the world state and the declaration of the writer. The cards of the
 * project are read first, because every source is matched against them; if they cannot be read,
 * nothing is written. The facts per card are then merged into rows and compared into signals, both
 * are stored in one call, and only afterwards is the synopsis handled. A failure in that last step
 * is reported in the result and does not undo the rows.
 */
import {
  buildCoarseScan,
  type CardIndexEntry,
  cardAliases,
  compareCodeUnits,
  computeMentionSignals,
  errorMessage,
  type MentionSignal,
  mergeMentionChannels,
  type RecordEpisodeMentionsRequest,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { WorldStore } from "../world-state/world-store";
import type { MentionStore } from "./mention-store";

export interface RecordMentionsNeeds {
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
  worldStore: Pick<
    WorldStore,
    "listWorldSlices" | "listWorldSubjects" | "listChapterSummaries" | "writeSynopsis" | "markSynopsisOutdated"
  >;
  mentionStore: Pick<MentionStore, "upsertEpisodeMentions">;
  log: Logger;
}

export interface RecordedMentions {
  rowCount: number;
  signals: MentionSignal[];
  synopsis: "applied" | "no_summary_row" | "no_declaration";
  /** What was missing on the way. */
  degradedReasons: string[];
}

/** Replaces what the ledger holds of the episode by what text, plan, world state and writer tell of it now. */
export async function recordEpisodeMentionsCore(
  needs: RecordMentionsNeeds,
  projectId: string,
  projectDir: string,
  { episodeId, declaration, draftText, plannedAssetRefs = [] }: RecordEpisodeMentionsRequest,
): Promise<RecordedMentions> {
  const { worldStore, mentionStore, log } = needs;
  const cardIndex = await readCardIndex(needs, projectDir);
  // Only an unreadable document stops the recording here, and the earlier rows and synopsis stay
  // as they were. A readable document without cards gives an empty list, which passes this check
  // and does replace the rows.
  if (!cardIndex) {
    log.warn(
      { projectDir, episodeId },
      "record_episode_mentions: asset_cards unavailable → skip ledger write this episode (DERIVED, re-collectable)",
    );
    return { rowCount: 0, signals: [], synopsis: "no_declaration", degradedReasons: ["asset_cards_unavailable"] };
  }

  const cardIds = new Set(cardIndex.map(({ entryId }) => entryId));
  const counts = buildCoarseScan(draftText, cardIndex);
  const { present, changed } = cardsInWorldState(worldStore, projectId, episodeId, cardIds);
  // A plan may still name a card that no longer exists. Such ids are dropped, so they can neither
  // make a row nor count as a deviation from the plan.
  const planned = new Set(plannedAssetRefs.filter((id) => cardIds.has(id)));
  const seen = new Set([...counts.keys(), ...present, ...changed, ...planned]);
  // The union gives one entry per card, however many channels saw it, and the sort makes the order
  // independent of which channel came first. A card that is planned and named twice becomes one
  // fact with coarseCount 2 and planLinked true. Cards known from the declaration alone are not in
  // this list; the merge gets the declaration itself.
  const channelFacts = [...seen].sort(compareCodeUnits).map((entryId) => ({
    entryId,
    coarseCount: counts.get(entryId) ?? 0,
    presenceShot: present.has(entryId),
    planLinked: planned.has(entryId),
    stateChanged: changed.has(entryId),
  }));
  const rows = mergeMentionChannels({ cardIndex, declaration, channelFacts });
  const signals = computeMentionSignals({ episodeId, cardIndex, declaration, channelFacts });
  mentionStore.upsertEpisodeMentions(projectId, episodeId, rows, signals);
  return { rowCount: rows.length, signals, ...keepSynopsis(needs, projectId, episodeId, declaration?.synopsis) };
}

/** Undefined when the document cannot be read. */
async function readCardIndex(
  { projectDocuments, log }: RecordMentionsNeeds,
  projectDir: string,
): Promise<CardIndexEntry[] | undefined> {
  try {
    // loadProject answers without waiting, so the reading that takes time has to be awaited before
    // it.
    await projectDocuments.readAhead(projectDir);
    const document = projectDocuments.loadProject(projectDir);
    return document
      ? (document.asset_cards ?? []).map((card) => ({ entryId: card.id, name: card.name, aliases: cardAliases(card) }))
      : undefined;
  } catch (err) {
    log.warn({ projectDir, err }, "record_episode_mentions: loadProject threw");
    return undefined;
  }
}

/** The cards that the episode's changes place in a scene, and all that they touch. */
function cardsInWorldState(
  worldStore: RecordMentionsNeeds["worldStore"],
  projectId: string,
  episodeId: string,
  cardIds: ReadonlySet<string>,
): { present: Set<string>; changed: Set<string> } {
  // Leads from subject to card by sourceCardId alone. A subject without one maps to undefined and
  // is skipped below, even if its own id equals that of a card.
  const cardOf = new Map(worldStore.listWorldSubjects(projectId).map(({ id, sourceCardId }) => [id, sourceCardId]));
  const patches = worldStore
    .listWorldSlices(projectId, { episodeId, withPatches: true })
    .flatMap(({ patches = [] }) => patches);
  const cardsOf = (changes: typeof patches) =>
    new Set(
      changes.flatMap(({ subjectId }) => {
        const cardId = cardOf.get(subjectId);
        return cardId !== undefined && cardIds.has(cardId) ? [cardId] : [];
      }),
    );
  // Both sets come from the same patches, so a card that is present is also changed. The path has
  // to match exactly. Several patches or subjects of one card collapse into one entry.
  return { present: cardsOf(patches.filter(({ path }) => path === "/presence_scene")), changed: cardsOf(patches) };
}

/** The ledger stands already, so whatever fails here is only told. A synopsis waits for a summary that comes later. */
function keepSynopsis(
  { worldStore, log }: RecordMentionsNeeds,
  projectId: string,
  episodeId: string,
  synopsis: string | undefined,
): Pick<RecordedMentions, "synopsis" | "degradedReasons"> {
  try {
    // Only a missing synopsis takes this way; an empty string would be written. The text was
    // recorded anew without a synopsis, so an older one may no longer fit it and is marked, not
    // deleted.
    if (synopsis === undefined) {
      worldStore.markSynopsisOutdated(projectId, episodeId);
      return { synopsis: "no_declaration", degradedReasons: [] };
    }
    worldStore.writeSynopsis(projectId, episodeId, synopsis);
    // The synopsis is written before this lookup, and the lookup decides only what is reported:
    // without a summary the outcome is "no_summary_row", although the synopsis has been stored.
    const [summary] = worldStore.listChapterSummaries(projectId, { episodeIds: [episodeId] });
    return summary
      ? { synopsis: "applied", degradedReasons: [] }
      : { synopsis: "no_summary_row", degradedReasons: ["summary_row_missing"] };
  } catch (err) {
    log.warn({ projectId, episodeId, err }, "record_episode_mentions: synopsis backfill failed");
    return { synopsis: "no_summary_row", degradedReasons: [`synopsis_backfill_failed: ${errorMessage(err)}`] };
  }
}
