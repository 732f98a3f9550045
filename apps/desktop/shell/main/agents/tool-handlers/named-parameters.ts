import {
  cardAliases,
  errorMessage,
  findNamed,
  isFilledText,
  isRecord,
  type Named,
  notFoundText,
  type ProjectDocument,
  withoutChapterPath,
  worldSubjectSlug,
} from "@tessary/shared-contracts";
import type { Logger } from "../../ground/logging/process-logger";
import { listChapterIds } from "../../story/story-index/chapter-source";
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
  log: Logger;
}

/** What the parameters of one name can mean. */
interface Meaning {
  /** Most calls name an id already, and need no project document. */
  listIds(needs: NamedParameterNeeds, projectDir: string): readonly string[];
  list(needs: NamedParameterNeeds, projectDir: string, document: ProjectDocument | null): readonly Named[];
  isNumbered?: boolean;
  /** The tools that make what is not there, and the id that it gets. */
  makers?: { toolIds: readonly string[]; newId(name: string): string };
}

const CHAPTER: Meaning = {
  listIds: (_, projectDir) => listChapterIds(projectDir),
  list: (_, projectDir, document) => chaptersOf(projectDir, document),
  isNumbered: true,
  makers: { toolIds: ["chapter_write"], newId: withoutChapterPath },
};
const SUBJECT: Meaning = {
  listIds: (needs, projectDir) => storedSubjects(needs, projectDir).map(({ id }) => id),
  list: subjectsOf,
};
const MEANINGS: Readonly<Record<string, Meaning>> = {
  chapterId: CHAPTER,
  subjectId: SUBJECT,
  subjectIds: SUBJECT,
  characterSubjectId: SUBJECT,
};

/** Models call things by their names, handlers know only ids. What cannot be found out is refused. */
export async function withIds(
  needs: NamedParameterNeeds,
  projectDir: string,
  toolId: string,
  params: unknown,
): Promise<{ params: unknown } | { refused: ToolReply }> {
  if (!isRecord(params)) return { params };
  const identified = { ...params };
  for (const [parameter, meaning] of Object.entries(MEANINGS)) {
    const given = params[parameter];
    const known = new Set(given === undefined ? [] : meaning.listIds(needs, projectDir));
    const names = [given].flat().filter(isFilledText);
    if (names.every((name) => known.has(name))) continue;

    const things = meaning.list(needs, projectDir, await readDocument(needs, projectDir));
    const ids = new Map<unknown, string>();
    for (const name of names) {
      const { found, nearest } = findNamed(things, name, meaning);
      const made = meaning.makers?.toolIds.includes(toolId) ? meaning.makers.newId(name) : undefined;
      const id = found?.id ?? made;
      if (id === undefined) return { refused: refusal(toolId, notFoundText(name, nearest), "not_found") };
      ids.set(name, id);
    }
    const idOf = (name: unknown) => ids.get(name) ?? name;
    identified[parameter] = Array.isArray(given) ? given.map(idOf) : idOf(given);
  }
  return { params: identified };
}

/** Those on disk, in the order of the book. */
function chaptersOf(projectDir: string, document: ProjectDocument | null): Named[] {
  const registered = new Map(document?.novel?.chapters.map((chapter) => [chapter.id, chapter]));
  return listChapterIds(projectDir)
    .map((id) => ({ id, title: registered.get(id)?.title, place: registered.get(id)?.sort_order ?? registered.size }))
    .sort((one, other) => one.place - other.place)
    .map(({ id, title }) => ({ id, names: [title ?? id] }));
}

/** Also the cards of which the world state knows nothing yet: they become subjects under their own id. */
function subjectsOf(needs: NamedParameterNeeds, projectDir: string, document: ProjectDocument | null): Named[] {
  const cards = new Map(document?.asset_cards?.map((card) => [card.id, card]));
  const subjects = storedSubjects(needs, projectDir).map(({ id, name, sourceCardId = id }) => {
    const card = cards.get(sourceCardId);
    cards.delete(sourceCardId);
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
async function readDocument(
  { projectDocuments, log }: NamedParameterNeeds,
  projectDir: string,
): Promise<ProjectDocument | null> {
  try {
    await projectDocuments.readAhead(projectDir);
    return projectDocuments.loadProject(projectDir);
  } catch (error) {
    log.warn({ projectDir, err: errorMessage(error) }, "names are looked up without the project document");
    return null;
  }
}
