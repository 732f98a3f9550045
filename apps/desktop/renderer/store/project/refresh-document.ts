import { type BrimelDesktop, errorMessage } from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { AppStore } from "../app-store";
import type { ChapterRecord } from "../chapter-files/chapter-record";
import { deriveChaptersFromDisk, storedNovelOf, withChapterRead } from "../chapter-files/derive-chapters";
import { storedChaptersOf } from "../chapter-files/stored-chapters";
import { tellOfLostSteps, tellOfReplacedPlan } from "../creative-fields/tell-of-lost-steps";
import { reconcileTab } from "../file-tabs/reconcile-tab";
import { tellOfReplacedTexts } from "../file-tabs/tell-of-replaced-texts";
import { pageDrawn } from "../page-drawn";
import { projectEpoch } from "../project-reset";
import { createQueue, type Queue } from "../queue";
import { useToastStore } from "../toasts";
import { knownVersionOf } from "./known-version";
import { normalizeRelativePath } from "./project-paths";
import { DOCUMENT_FILE, readDocument } from "./read-document";
import { stillOpen } from "./still-open";

/** The store itself, or what a slice was given of it. */
export type RefreshedStore = Pick<AppStore, "getState" | "setState" | "desktop">;
type ReadingStore = Pick<RefreshedStore, "getState" | "desktop">;

/** One opening of a project. Its refreshes run one after another, so that each builds on what the one before read. */
interface Visit {
  epoch: number;
  enqueue: Queue;
  /** A refresh that has not begun yet serves everybody who asks for one meanwhile. */
  waiting?: Promise<void>;
}

type StillOpen = () => boolean;

const visits = new WeakMap<BrimelDesktop, Visit>();

/**
 * Brings the project document into the slices, then the chapter list. `hydrate` is for a project that has just been
 * opened: it also restores the file tabs and then lets pages write. Resolves when all of it has ended; never rejects.
 */
export async function refreshProjectDocument(
  store: RefreshedStore,
  projectPath: string,
  { hydrate = true }: { hydrate?: boolean } = {},
): Promise<void> {
  const visit = visitOf(store.desktop);
  if (hydrate) return enqueue(store, projectPath, (isStillOpen) => hydrateProject(store, projectPath, isStillOpen));
  visit.waiting ??= enqueue(store, projectPath, (isStillOpen) => {
    visit.waiting = undefined;
    return readForeignChanges(store, projectPath, isStillOpen);
  });
  return visit.waiting;
}

/**
 * Derives the chapter list anew. `changedPaths` are the files that an event named, inside the project folder: if the
 * document is among them, it is read first.
 */
export async function refreshChapterList(
  store: ReadingStore,
  projectPath: string,
  changedPaths: readonly string[] = [],
): Promise<void> {
  return enqueue(store, projectPath, async (isStillOpen) => {
    const isDocumentNamed = changedPaths.some((path) => normalizeRelativePath(path) === DOCUMENT_FILE);
    if (isDocumentNamed && !(await knownVersionOf(store.desktop).holds(projectPath))) {
      await takeOverDocument(store, projectPath, isStillOpen);
    }
    await takeOverChapters(store, projectPath, isStillOpen);
  });
}

/** After this window saved the chapter: of a long book, working out all others as well would hold the author up. */
export async function refreshChapter(store: ReadingStore, projectPath: string, contentFile: string): Promise<void> {
  const { getState, desktop } = store;
  return enqueue(store, projectPath, async (isStillOpen) => {
    const current = () => ({
      stored: storedChaptersOf(desktop).of(projectPath),
      chapters: getState().novelChapters,
    });
    const chapters = await withChapterRead(desktop, projectPath, contentFile, current);
    if (!isStillOpen()) return;
    if (chapters) getState().setNovelChapters(chapters);
    else await takeOverChapters(store, projectPath, isStillOpen);
  });
}

function visitOf(desktop: BrimelDesktop): Visit {
  const epoch = projectEpoch();
  const existing = visits.get(desktop);
  if (existing?.epoch === epoch) return existing;
  const visit: Visit = { epoch, enqueue: createQueue() };
  visits.set(desktop, visit);
  return visit;
}

async function enqueue(
  { getState, desktop }: ReadingStore,
  projectPath: string,
  refresh: (isStillOpen: StillOpen) => Promise<void>,
): Promise<void> {
  if (getState().currentProject?.path !== projectPath) return;
  const isStillOpen = stillOpen(getState);
  await visitOf(desktop).enqueue(async () => {
    if (!isStillOpen()) return;
    await refresh(isStillOpen).catch((error) => console.warn("[refreshProjectDocument]", errorMessage(error)));
  });
}

async function hydrateProject(store: RefreshedStore, projectPath: string, isStillOpen: StillOpen): Promise<void> {
  const { getState, setState } = store;
  try {
    await showChaptersAhead(store, projectPath, isStillOpen).catch((error) =>
      console.warn("[refreshProjectDocument]", errorMessage(error)),
    );
    // An author who comes back at once would write over what they have just planned.
    await getState().whenSavedIn(projectPath);
    await showFormerTabs(store, projectPath, isStillOpen);
    await followFolder(store, projectPath, isStillOpen);
    await takeOverDocument(store, projectPath, isStillOpen);
    // As the document has them, until the files of a long book have been read.
    if (isStillOpen()) getState().setNovelChapters(storedChaptersOf(store.desktop).of(projectPath).chapters);
    // Before the author can write anything newer.
    await getState()
      .bringBackKeptEdits()
      .catch((error) => console.warn("[refreshProjectDocument] unsaved edits:", errorMessage(error)));
    await takeOverChapters(store, projectPath, isStillOpen);
  } finally {
    // Also after a failure: pages would wait for ever.
    if (isStillOpen()) setState({ projectDocumentHydrated: true });
  }
  if (!isStillOpen()) return;
  tellOfReplacedPlan(store, projectPath).catch((error) =>
    console.warn("[refreshProjectDocument] the former plan:", errorMessage(error)),
  );
  tellOfReplacedTexts(store, projectPath).catch((error) =>
    console.warn("[refreshProjectDocument] the former texts:", errorMessage(error)),
  );
  getState()
    .refreshWordCount()
    .catch((error) => console.warn("[refreshWordCount]", errorMessage(error)));
}

/** The plan of a long work takes a while to arrive, would hold up their drawing, and the author comes for the chapters. */
async function showChaptersAhead({ getState, desktop }: ReadingStore, projectPath: string, isStillOpen: StillOpen) {
  const stored = await desktop.loadStoredChapters(projectPath);
  if (!stored || !isStillOpen()) return;
  const novel = storedNovelOf(stored);
  storedChaptersOf(desktop).remember(projectPath, novel);
  getState().setNovelChapters(novel.chapters);
  await pageDrawn();
}

/** The text that the author comes back to need not wait for the plan either. */
async function showFormerTabs({ getState }: ReadingStore, projectPath: string, isStillOpen: StillOpen) {
  if (!isStillOpen()) return;
  try {
    await getState().restoreProjectTabs(projectPath);
    if (getState().openFiles.length > 0) await pageDrawn();
  } catch (error) {
    console.warn("[refreshProjectDocument] former tabs:", errorMessage(error));
  }
}

/**
 * The workspace asks for it too, but perhaps only after all has been read: what a program for synchronising brings in between
 * would be noticed by nobody.
 */
async function followFolder({ getState, desktop }: ReadingStore, projectPath: string, isStillOpen: StillOpen) {
  if (!isStillOpen()) return;
  await desktop
    .watchProject(projectPath)
    .catch((error) => console.warn("[refreshProjectDocument] the folder is not followed:", errorMessage(error)));
  if (isStillOpen()) for (const { path } of getState().openFiles) void reconcileTab({ getState, desktop }, path);
}

/** An agent or another program wrote the document. What the window itself saved brings nothing new. */
async function readForeignChanges(store: RefreshedStore, projectPath: string, isStillOpen: StillOpen) {
  if (await knownVersionOf(store.desktop).holds(projectPath)) return;
  await takeOverDocument(store, projectPath, isStillOpen);
  await takeOverChapters(store, projectPath, isStillOpen);
}

async function takeOverDocument({ getState, desktop }: ReadingStore, projectPath: string, isStillOpen: StillOpen) {
  let askedAt = 0;
  let takeOverDetails = getState().beginDetailsRead();
  const document = await readDocument(desktop, projectPath, {
    isStillOpen,
    onAsk() {
      askedAt = performance.now();
      takeOverDetails = getState().beginDetailsRead();
    },
    onUnreadable() {
      const text = translate(getState().resolvedLocale, "lint.errorProjectNotFound");
      useToastStore.getState().showToast(text, "error");
    },
  });
  if (document === undefined || !isStillOpen()) return;
  storedChaptersOf(desktop).remember(projectPath, storedNovelOf(document ?? {}));
  if (!document) return;
  takeOverDetails(document.meta);
  const { creativeFields } = getState();
  getState().loadCreativeFields(document, askedAt);
  if (knownVersionOf(desktop).hasOutsideWrite()) tellOfLostSteps({ getState }, creativeFields);
}

async function takeOverChapters(store: ReadingStore, projectPath: string, isStillOpen: StillOpen) {
  if (!isStillOpen()) return;
  const { getState, desktop } = store;
  const storedChapters = storedChaptersOf(desktop);
  const derive = () =>
    deriveChaptersFromDisk(
      desktop,
      projectPath,
      storedChapters.of(projectPath),
      getState().creativeFields.episode_outlines,
    );
  let derived = await derive();
  if (
    mayBeRenamed(storedChapters.of(projectPath).chapters, derived.chapters) &&
    isStillOpen() &&
    (await desktop.followRenamedChapters(projectPath))
  ) {
    await takeOverDocument(store, projectPath, isStillOpen);
    derived = await derive();
  }
  const { chapters, episodeChapters } = derived;
  if (!isStillOpen()) return;
  storedChapters.remember(projectPath, { episodeChapters });
  getState().setNovelChapters(chapters);
}

/** Chapters are gone, or several have another text: files that are numbered anew have each other's names. */
function mayBeRenamed(stored: readonly ChapterRecord[], onDisk: readonly ChapterRecord[]): boolean {
  if (stored.length === 0 || onDisk.length === 0) return false;
  const lengths = new Map(stored.map(({ id, sections }) => [id, sections[0]?.wordCount]));
  let changed = 0;
  for (const { id, sections } of onDisk) {
    if (!lengths.has(id) || lengths.get(id) !== sections[0]?.wordCount) changed++;
    lengths.delete(id);
  }
  return lengths.size > 0 || changed > 1;
}
