/*
 * Turns the names that a model writes in a tool call into the ids that handlers expect. A
 * parameter's name, and sometimes the tool or record around it, selects a Meaning, which lists the
 * things it can stand for. withIds walks the parameters, compares each text with the known ids
 * first and with the names second, and returns a changed copy, a list of names that belong to
 * nothing, or a refusal. The project document is read at most once per call, and only when ids
 * alone do not settle a name.
 */
import {
  cardAliases,
  episodeIdsByChapter,
  errorMessage,
  findNamed,
  isFilledText,
  isRecord,
  itemId,
  type Named,
  namedCards,
  namedEpisodes,
  namedLines,
  namedScenes,
  notFoundText,
  type ProjectDocument,
  recordsIn,
  withoutChapterPath,
  worldSubjectSlug,
} from "@tessary/shared-contracts";
import type { StoryDatabase } from "../../ground/database/connection";
import type { Logger } from "../../ground/logging/process-logger";
import { listChapterIds } from "../../story/story-index/chapter-source";
import { createEntityCatalog } from "../../story/story-search/entity-catalog";
import type { WorldStore } from "../../story/world-state/world-store";
import type { ProjectDocuments } from "../../workspace/project-document/project-documents";
import type { ProjectRepository } from "../../workspace/project-registry/project-repository";
import { registeredProjectId } from "../../workspace/tool-calls/registered-project";
import type { ToolReply } from "../../workspace/tool-calls/tool-handler";
import { refusal } from "../../workspace/tool-calls/tool-replies";

export interface NamedParameterNeeds {
  projectDocuments: Pick<ProjectDocuments, "readAhead" | "loadProject">;
  projectRepository: Pick<ProjectRepository, "getProject">;
  worldStore: Pick<WorldStore, "listWorldSubjects">;
  database: Pick<StoryDatabase, "getDb">;
  log: Logger;
}

/** What the parameters of one name can mean. */
interface Meaning {
  /** Where ids can be told without the project document, which most calls then need not read. */
  listIds?(needs: NamedParameterNeeds, projectDir: string): readonly string[];
  /**
   * The document is null where it could not be read, so a list has to manage without it.
   */
  list(needs: NamedParameterNeeds, projectDir: string, document: ProjectDocument | null): readonly Named[];
  /**
   * findNamed receives the whole meaning and with it this mark, which is set for chapters and
   * episodes, the things that are also called by number, such as 第2章.
   */
  isNumbered?: boolean;
  /** The tools that make what is not there, and the id that it gets. */
  makers?: { toolIds: readonly string[]; newId(name: string): string };
}

/**
 * File names are enough to recognise an exact id. Only chapter_write may name a chapter that does
 * not exist: chapters/番外.md then yields the new id 番外.
 */
const CHAPTER: Meaning = {
  listIds: (_, projectDir) => listChapterIds(projectDir),
  list: (_, projectDir, document) => chaptersOf(projectDir, document),
  isNumbered: true,
  makers: { toolIds: ["chapter_write"], newId: withoutChapterPath },
};
/**
 * listIds knows stored subjects only. The id of a card that is no subject yet misses there and is
 * found afterwards through subjectsOf, which adds the cards.
 */
const SUBJECT: Meaning = {
  listIds: (needs, projectDir) => storedSubjects(needs, projectDir).map(({ id }) => id),
  list: subjectsOf,
};
const EPISODE: Meaning = { list: (_needs, _dir, document) => namedEpisodes(document ?? {}), isNumbered: true };
const SCENE: Meaning = { list: (_needs, _dir, document) => namedScenes(document?.scene_graph ?? NO_SCENES) };
const LINE: Meaning = { list: (_needs, _dir, document) => namedLines(document?.scene_graph ?? NO_SCENES) };
const CARD: Meaning = { list: (_needs, _dir, document) => cardsOf(document) };
const ENTRY: Meaning = { list: entriesOf };
const PHASE: Meaning = { list: (_needs, _dir, document) => phasesOf(document) };
const ARC: Meaning = { list: (_needs, _dir, document) => arcsOf(document) };
const PROMISE: Meaning = {
  list: (_needs, _dir, document) =>
    (document?.promise_registry?.promises ?? []).map(({ id, title }) => ({ id, names: [title] })),
};
/**
 * Serves where the document is null or has no scene graph. The lists above read it only when they
 * are called, so it may be declared after them.
 */
const NO_SCENES = { nodes: [], lines: [] };

/**
 * Names that share a Meaning must share the same object, because withIds keeps its sets of ids by
 * object: subjectId and subjectIds then cost one lookup. The table holds at any depth of the
 * parameters, so a name belongs here only if it means the same in every tool.
 */
export const MEANINGS: Readonly<Record<string, Meaning>> = {
  chapterId: CHAPTER,
  subjectId: SUBJECT,
  subjectIds: SUBJECT,
  characterSubjectId: SUBJECT,
  episodeId: EPISODE,
  episode_id: EPISODE,
  episodeIds: EPISODE,
  linked_episode_ids: EPISODE,
  dependsOn: EPISODE,
  deadlineEpisodeId: EPISODE,
  relatedEpisodeId: EPISODE,
  sceneId: SCENE,
  sceneRef: SCENE,
  origin_ref: SCENE,
  convergence_target: SCENE,
  fork_from_scene_id: SCENE,
  evidenceSceneId: SCENE,
  lineTags: LINE,
  cardId: CARD,
  character_id: CARD,
  characterId: CARD,
  assetRefs: CARD,
  related_asset_ids: CARD,
  targetId: CARD,
  sourceCardId: CARD,
  thread_ref: CARD,
  entry_id: ENTRY,
  seed_entry_id: ENTRY,
  phase_ref: PHASE,
  arcRef: ARC,
  promiseId: PROMISE,
  related_promise_ids: PROMISE,
};

/** What a member means only where it stands: in this tool, or in this record. */
const MEANINGS_WITHIN: Readonly<Record<string, Readonly<Record<string, Meaning>>>> = {
  pacing_curve_update: { refId: EPISODE },
  emotion_curve_update: { refId: SCENE },
  edge: { from: SCENE, to: SCENE },
  update_scene: { id: SCENE },
  update_line: { id: LINE },
};

/** Chapter runs write with them, and bring ids, also of what nobody has planned. */
const TOOLS_OF_RUNS = /^(?:record|degrade)_|^(?:write_world_events|feedback_ledger_write|story_sync_apply)$/;

export interface IdentifiedCall {
  params: unknown;
  /** Names in records to be stored that belong to nothing yet. Plans are written in any order. */
  unknown: string[];
}

/** Models call things by their names, handlers know only ids. What has to be there and cannot be found is refused. */
export async function withIds(
  needs: NamedParameterNeeds,
  projectDir: string,
  toolId: string,
  params: unknown,
): Promise<IdentifiedCall | { refused: ToolReply }> {
  // A set, so that a name used in several places is reported once.
  const unknown = new Set<string>();
  // The tools of runs return before anything is looked up, so their ids pass as given, including
  // those of unplanned things.
  if (!isRecord(params) || TOOLS_OF_RUNS.test(toolId)) return { params, unknown: [] };
  // Collected before any lookup, so that an action may refer to something that a later action of
  // the same call adds. With add_scene for a scene `new`, an edge from `new` is accepted although
  // the document has no such scene.
  const added = new Set(recordsIn(params.actions).flatMap(idsAddedBy));
  const known = new Map<Meaning, ReadonlySet<string>>();
  // Holds the promise and not its result, so every lookup of this call waits for the same read.
  let document: Promise<ProjectDocument | null> | undefined;
  const things = async (meaning: Meaning) => {
    document ??= readDocument(needs, projectDir);
    return meaning.list(needs, projectDir, await document);
  };

  // The order of the steps decides: an exact id wins over any name, a found name over making
  // something new, and a refusal comes only when neither applies. Values that are no filled text,
  // such as null or an empty string, pass unchanged.
  async function idOf(meaning: Meaning, name: unknown, hasToExist: boolean): Promise<unknown> {
    if (!isFilledText(name)) return name;
    const ids =
      known.get(meaning) ??
      new Set(meaning.listIds?.(needs, projectDir) ?? (await things(meaning)).map(({ id }) => id));
    known.set(meaning, ids);
    if (ids.has(name) || added.has(name)) return name;
    const { found, nearest } = findNamed(await things(meaning), name, meaning);
    if (found) return found.id;
    // Reached only when nothing was found, so chapter_write with 第2章 writes into the existing
    // chapter 第02章 and does not start a second one.
    if (meaning.makers?.toolIds.includes(toolId)) return meaning.makers.newId(name);
    if (hasToExist) throw new NothingNamed(notFoundText(name, nearest));
    unknown.add(name);
    return name;
  }

  /** `within`: the names of the tool or the records around the member, the nearest last. */
  async function identify(record: Record<string, unknown>, within: readonly string[], hasToExist: boolean) {
    const identified: [member: string, value: unknown][] = [];
    for (const [member, value] of Object.entries(record)) {
      // For a scene inside an update_scene action, `within` is scene_graph_update, update_scene,
      // scene. The member `id` matches under update_scene and is looked up as a scene; inside
      // add_scene it has no meaning and stays as the model wrote it.
      const meaning = within.map((place) => MEANINGS_WITHIN[place]?.[member]).find(Boolean) ?? MEANINGS[member];
      // What an update is aimed at has to exist, even though other names inside nested records may
      // be unknown.
      const isOwnId = member === "id" && meaning !== undefined;
      const identifyItem = (item: unknown): Promise<unknown> | unknown => {
        if (meaning) return idOf(meaning, item, hasToExist || isOwnId);
        // Deeper records are walked with hasToExist off: a scene may name a character who has no
        // card yet, and that name is kept and reported.
        return isRecord(item) ? identify(item, [...within, member], false) : item;
      };
      identified.push([member, Array.isArray(value) ? await inTurn(value, identifyItem) : await identifyItem(value)]);
    }
    return Object.fromEntries(identified);
  }

  async function identifyAction(action: unknown): Promise<unknown> {
    const operation = isRecord(action) ? operationOf(action) : "";
    // Removals go through untouched, so an unknown target is left for the tool to answer and does
    // not refuse the whole call.
    if (!isRecord(action) || operation.startsWith("remove_")) return action;
    return identify(action, [toolId, operation], true);
  }

  try {
    // Actions are taken out first because each needs its own operation in `within`, and because
    // their direct members must exist. Walked with the rest, they would count as nested records,
    // where unknown names are let through.
    const { actions, ...others } = params;
    const identified = await identify(others, [toolId], true);
    if (actions === undefined) return { params: identified, unknown: [...unknown] };
    const identifiedActions = Array.isArray(actions) ? await inTurn(actions, identifyAction) : actions;
    return { params: { ...identified, actions: identifiedActions }, unknown: [...unknown] };
  } catch (error) {
    // Only a failed lookup becomes a reply that the model can read and act on; any other error
    // goes on to the caller.
    if (error instanceof NothingNamed) return { refused: refusal(toolId, error.message, "not_found") };
    throw error;
  }
}

class NothingNamed extends Error {}

/**
 * Some tools name the operation `op` and others `type`; the first filled one counts.
 */
const operationOf = ({ op, type }: Record<string, unknown>): string => [op, type].find(isFilledText) ?? "";

function idsAddedBy(action: Record<string, unknown>): string[] {
  if (!operationOf(action).startsWith("add_")) return [];
  return Object.values(action).map(itemId).filter(isFilledText);
}

/**
 * One after the other, so that the first item fills the set of ids for the rest, and so that
 * unknown names and the first refusal follow the order of the call.
 */
async function inTurn(items: readonly unknown[], change: (item: unknown) => unknown): Promise<unknown[]> {
  const changed: unknown[] = [];
  for (const item of items) changed.push(await change(item));
  return changed;
}

/** Those on disk, in the order of the book. The ledgers know them by their episodes. */
function chaptersOf(projectDir: string, document: ProjectDocument | null): Named[] {
  // A file that the document does not list gets its id as title and the number of registered
  // chapters as place. With six chapters at places 0 to 5 it gets 6 and comes last; several such
  // files keep their order, since the sort is stable.
  const registered = new Map(document?.novel?.chapters.map((chapter) => [chapter.id, chapter]));
  const episodeOf = episodeIdsByChapter(document ?? {});
  return listChapterIds(projectDir)
    .map((id) => ({ id, title: registered.get(id)?.title, place: registered.get(id)?.sort_order ?? registered.size }))
    .sort((one, other) => one.place - other.place)
    .map(({ id, title }) => ({ id, names: [title ?? id, episodeOf.get(id)].filter(isFilledText) }));
}

/** Also characters that have a growth arc and no card. */
function cardsOf(document: ProjectDocument | null): Named[] {
  const cards = namedCards(document?.asset_cards);
  const ids = new Set(cards.map(({ id }) => id));
  const others = (document?.growth_curve ?? []).filter(({ character_id }) => !ids.has(character_id));
  return [...cards, ...others.map(({ character_id }) => ({ id: character_id, names: [] }))];
}

const phasesOf = (document: ProjectDocument | null): Named[] =>
  (document?.outline_v2?.phases ?? []).map(({ id, title }) => ({ id, names: [title] }));

/** Volumes, lines and the growth of characters, also those that only the ledger still knows. */
function arcsOf(document: ProjectDocument | null): Named[] {
  // The prefix keeps a character's growth apart from the card: char-song-wen becomes
  // growth:char-song-wen, and both answer to the same names.
  const arcs: Named[] = [
    ...phasesOf(document),
    ...namedLines(document?.scene_graph ?? NO_SCENES),
    ...cardsOf(document).map(({ id, names }) => ({ id: `growth:${id}`, names })),
  ];
  const ids = new Set(arcs.map(({ id }) => id));
  // Many beats can point to one arc, so the set lists each arc that is gone once. It has no names
  // left and is found by its id alone.
  const gone = new Set((document?.arc_registry?.beats ?? []).map(({ arcRef }) => arcRef).filter((id) => !ids.has(id)));
  return [...arcs, ...[...gone].map((id) => ({ id, names: [] }))];
}

function entriesOf(
  { projectRepository, database }: NamedParameterNeeds,
  projectDir: string,
  document: ProjectDocument | null,
): Named[] {
  const projectId = registeredProjectId(projectRepository, projectDir);
  const { listCatalogEntries } = createEntityCatalog(database);
  const { rows } = projectId === undefined ? { rows: [] } : listCatalogEntries(projectId, {}, { offset: 0, limit: -1 });
  const cards = namedCards(document?.asset_cards);
  const ids = new Set(cards.map(({ id }) => id));
  // A card and a catalogue row can share an id. The card is kept, so that no id is listed twice.
  const others = rows.filter(({ entryId }) => !ids.has(entryId));
  return [...cards, ...others.map(({ entryId, name }) => ({ id: entryId, names: [name] }))];
}

/** Also the cards of which the world state knows nothing yet: they become subjects under their own id. */
function subjectsOf(needs: NamedParameterNeeds, projectDir: string, document: ProjectDocument | null): Named[] {
  // This map is used up on the way: a card that belongs to a stored subject is taken out, and what
  // remains are the cards without a subject.
  const cards = new Map(document?.asset_cards?.map((card) => [card.id, card]));
  const subjects = storedSubjects(needs, projectDir).map(({ id, name, sourceCardId = id }) => {
    const card = cards.get(sourceCardId);
    cards.delete(sourceCardId);
    // The card's id counts as a name of its subject, so a model that passes the card's id gets the
    // subject's id even where the two differ.
    return { id, names: [card?.name, name, ...(card ? cardAliases(card) : []), worldSubjectSlug(id), sourceCardId] };
  });
  const unmet = [...cards.values()].map((card) => ({ id: card.id, names: [card.name, ...cardAliases(card)] }));
  return [...subjects, ...unmet].map(({ id, names }) => ({ id, names: names.filter(isFilledText) }));
}

function storedSubjects({ projectRepository, worldStore }: NamedParameterNeeds, projectDir: string) {
  const projectId = registeredProjectId(projectRepository, projectDir);
  return projectId === undefined ? [] : worldStore.listWorldSubjects(projectId);
}

/** Without it, file names and stored subjects are still known. */
export async function readDocument(
  { projectDocuments, log }: NamedParameterNeeds,
  projectDir: string,
): Promise<ProjectDocument | null> {
  try {
    await projectDocuments.readAhead(projectDir);
    return projectDocuments.loadProject(projectDir);
  } catch (error) {
    // The failure is logged and not thrown, because a call that needs only chapters or stored
    // subjects can still be answered.
    log.warn({ projectDir, err: errorMessage(error) }, "names are looked up without the project document");
    return null;
  }
}
