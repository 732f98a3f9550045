import {
  applyEdits,
  type BrimelDesktop,
  type CreativeFieldKey,
  carryOverWriting,
  editsBringingBack,
  editsWithFormer,
  errorMessage,
  isFilledText,
  type PatchField,
  recordOf,
  type ValueEdit,
} from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { GetState } from "../create-slice";
import { flushPendingEditorContent } from "../file-tabs/editor-flush";
import { nextTurn } from "../next-turn";
import { knownVersionOf } from "../project/known-version";
import { registerProjectReset } from "../project-reset";
import { createQueue, type Queue } from "../queue";
import { tellAuthor } from "../tell-author";
import type { FieldValues } from "./field-values";
import { keepUnchanged } from "./keep-unchanged";
import { createKeptEdits, editsToKeep, type KeptEdit } from "./kept-edits";

/** Sends fields to the project document, and knows which of them a document may hold older than the window does. */
export interface FieldSaves {
  /**
   * False, with a word to the author, while the open project's document has not been read: the window does not know the
   * stored fields yet, and would replace them.
   */
  areAllowed(field: PatchField): boolean;
  /** Nothing is sent while no project is open. */
  sync(field: CreativeFieldKey, data: unknown): Promise<boolean> | undefined;
  toggleLock(field: CreativeFieldKey, projectPath: string): Promise<boolean>;
  /**
   * Waits for the saves under way. The answer tells from then on whether the window holds a field otherwise than the
   * document did at that time.
   */
  onceAnswered(): Promise<(field: CreativeFieldKey) => boolean>;
  /** For saves that go another way. Answers whether it succeeded; a failure is told to the author. */
  follow(field: PatchField, save: Promise<unknown>): Promise<boolean>;
  /** The fields whose last edit did not reach the disk, although the document would take it: it is full, or read-only. */
  unwritten(): CreativeFieldKey[];
  /** Those of them that come back at the next opening of the project, whatever happens to the window. */
  kept(): Promise<CreativeFieldKey[]>;
  /** Hands over the edits that an earlier stay in the project could not write. What `make` refuses stays kept. */
  makeKept(make: (field: CreativeFieldKey, edits: readonly KeptEdit[]) => boolean): Promise<void>;
  /** Sends such a field again. The author has been told already. */
  sendAgain(field: CreativeFieldKey, data: unknown): Promise<boolean> | undefined;
  /** Whether what was asked for at that time may hold the field older than the window does. */
  isNewerThan(askedAt: number, field: CreativeFieldKey): boolean;
  /** The window holds these fields as the document does. From now on, saves are allowed. */
  documentTakenOver(values: FieldValues["creativeFields"], fields: readonly CreativeFieldKey[]): void;
  whenFieldsSaved(): Promise<CreativeFieldKey[]>;
  whenSavedIn(projectPath: string): Promise<void>;
}

/** One stay in a project. Answers that come after it find their own, and not that of the next project. */
interface Visit {
  isDocumentRead: boolean;
  unanswered: FieldSave[];
  /** What the window's value of a field was made of: the field as it last knew it on the disk. */
  lastKnown: Map<CreativeFieldKey, unknown>;
  /** One after another, because each save builds on what the one before has stored. */
  saves: Map<CreativeFieldKey, Queue>;
  /** How often a field was sent. */
  sent: Map<CreativeFieldKey, number>;
  /** When a field was last sent or its request answered, by `performance.now()`: nobody sets that clock back. */
  changedAt: Map<CreativeFieldKey, number>;
  refused: Set<CreativeFieldKey>;
  /** Those of them that the disk refused, with the value that it did not take. */
  unwritten: Map<CreativeFieldKey, unknown>;
  keptEdits?: ReturnType<typeof createKeptEdits>;
}

interface FieldSave {
  field: CreativeFieldKey;
  /** The value that the window wants to have stored. A lock has none. */
  data?: unknown;
}

const newVisit = (): Visit => ({
  isDocumentRead: false,
  unanswered: [],
  lastKnown: new Map(),
  saves: new Map(),
  sent: new Map(),
  changedAt: new Map(),
  refused: new Set(),
  unwritten: new Map(),
});

/** Errors of the system begin with their code, as "ENOSPC: no space left on device". */
const isFromDisk = (error: unknown): boolean => /\bE[A-Z]{3,}: /.test(errorMessage(error));

const isFromLock = (error: unknown): boolean => /^Field \w+ is locked/.test(errorMessage(error));

const nameOf = (item: unknown): string | undefined => [recordOf(item)?.name, recordOf(item)?.title].find(isFilledText);

interface FieldsShown {
  /** Gets the changed value of a field that others have written while the author did. */
  show(field: CreativeFieldKey, change: (value: unknown) => unknown): void;
  /** Somebody else has locked the field, and the window did not know it yet. */
  takeBack(field: CreativeFieldKey, refused: unknown): void;
}

export function createFieldSaves(get: GetState, desktop: BrimelDesktop, { show, takeBack }: FieldsShown): FieldSaves {
  const { ownWrite } = knownVersionOf(desktop);
  /** With the project that was open when they were sent. */
  const underWay = new Map<Promise<boolean>, string | undefined>();
  let visit = newVisit();
  registerProjectReset(() => {
    visit = newVisit();
  });

  const reportSyncFailure = (field: PatchField, reason: string) => {
    const name = translate(get().resolvedLocale, `creative.tabs.${field}`);
    tellAuthor({ getState: get }, "error", "creative.field.syncFailed", { field: name, reason });
  };

  function follow(
    field: PatchField,
    save: Promise<unknown>,
    report: (error: unknown) => void = (error) => reportSyncFailure(field, errorMessage(error)),
  ): Promise<boolean> {
    const ended = save.then(
      () => true,
      (error: unknown) => {
        report(error);
        return false;
      },
    );
    underWay.set(ended, get().currentProject?.path);
    void ended.then(() => underWay.delete(ended));
    return ended;
  }

  async function send({ unanswered, sent, changedAt }: Visit, save: FieldSave, request: () => Promise<void>) {
    unanswered.push(save);
    sent.set(save.field, (sent.get(save.field) ?? 0) + 1);
    changedAt.set(save.field, performance.now());
    try {
      await request();
    } finally {
      unanswered.splice(unanswered.indexOf(save), 1);
      changedAt.set(save.field, performance.now());
    }
  }

  async function write(sentIn: Visit, projectPath: string, save: FieldSave) {
    const { lastKnown, unanswered } = sentIn;
    const { field, data: sent } = save;
    const edits = editsWithFormer(lastKnown.get(field), sent);
    const answer = await ownWrite(projectPath, async () => {
      const given = await desktop.syncField(projectPath, field, undefined, edits);
      // Within the write: a document that is read meanwhile would pass this field over, and count as known.
      if (given) await nextTurn();
      return given;
    });
    lastKnown.set(field, answer ? answer.stored : sent);
    if (!answer) return;
    const stored = keepUnchanged(sent, await bringBack(projectPath, field, sent, answer));
    lastKnown.set(field, stored);
    // What the author has changed meanwhile was changed without the words of others.
    flushPendingEditorContent();
    const join = (later: unknown) => carryOverWriting(sent, later, stored);
    for (const waiting of unanswered) if (waiting.field === field) waiting.data = join(waiting.data).value;
    if (sentIn !== visit) return;
    let broughtBack: unknown[] = [];
    show(field, (later) => {
      const joined = join(later);
      broughtBack = joined.broughtBack;
      return joined.value;
    });
    tellOfBroughtBack(field, broughtBack);
  }

  /** What others have removed while the author wrote in it is stored again, with their words. Answers the field as it is then. */
  async function bringBack(
    projectPath: string,
    field: CreativeFieldKey,
    sent: unknown,
    { stored, unfit }: { stored: unknown; unfit: readonly ValueEdit[] },
  ): Promise<unknown> {
    const edits = editsBringingBack(unfit, sent, stored);
    if (edits.length === 0) return stored;
    const answer = await ownWrite(projectPath, () => desktop.syncField(projectPath, field, undefined, edits));
    tellOfBroughtBack(
      field,
      edits.map(({ value }) => value),
    );
    return answer?.stored ?? applyEdits(stored, edits).value;
  }

  function tellOfBroughtBack(field: CreativeFieldKey, items: readonly unknown[]) {
    if (items.length === 0) return;
    const names = items.flatMap((item) => nameOf(item) ?? []);
    const name = [translate(get().resolvedLocale, `creative.tabs.${field}`), ...names].join(" · ");
    tellAuthor({ getState: get }, "warning", "creative.field.broughtBack", { name });
  }

  async function saveField(sentIn: Visit, projectPath: string, field: CreativeFieldKey, data: unknown) {
    const enqueue = sentIn.saves.get(field) ?? createQueue();
    sentIn.saves.set(field, enqueue);
    const save: FieldSave = { field, data };
    try {
      await send(sentIn, save, () => enqueue(() => write(sentIn, projectPath, save)));
      sentIn.refused.delete(field);
      sentIn.unwritten.delete(field);
    } catch (error) {
      sentIn.refused.add(field);
      if (isFromDisk(error)) sentIn.unwritten.set(field, save.data);
      else sentIn.unwritten.delete(field);
      throw error;
    } finally {
      keepUnwritten(sentIn, projectPath);
    }
  }

  const keptIn = (stay: Visit, projectPath: string) => (stay.keptEdits ??= createKeptEdits(desktop, projectPath));

  /** Also for a project that the author has left while the disk had not answered yet. */
  function keepUnwritten(stay: Visit, projectPath: string) {
    const { unwritten, lastKnown } = stay;
    if (unwritten.size === 0 && !stay.keptEdits) return;
    const edits = [...unwritten].map(([field, data]) => [field, editsToKeep(lastKnown.get(field), data)]);
    keptIn(stay, projectPath).keep(Object.fromEntries(edits));
  }

  return {
    follow,
    areAllowed(field) {
      const { currentProject, projectDocumentHydrated } = get();
      if (!currentProject?.path || visit.isDocumentRead || projectDocumentHydrated) return true;
      reportSyncFailure(field, translate(get().resolvedLocale, "lint.errorProjectNotFound"));
      return false;
    },
    async onceAnswered() {
      const stay = visit;
      await Promise.all(underWay.keys());
      const sent = new Map(stay.sent);
      return (field) => stay !== visit || stay.unwritten.has(field) || stay.sent.get(field) !== sent.get(field);
    },
    sync(field, data) {
      const projectPath = get().currentProject?.path;
      if (!projectPath || !desktop.syncField) return undefined;
      const sentIn = visit;
      return follow(field, saveField(visit, projectPath, field, data), (error) => {
        if (sentIn === visit && isFromLock(error)) takeBack(field, data);
        else reportSyncFailure(field, errorMessage(error));
      });
    },
    unwritten: () => [...visit.unwritten.keys()],
    async kept() {
      const { unwritten, keptEdits } = visit;
      return (await keptEdits?.isKept()) ? [...unwritten.keys()] : [];
    },
    async makeKept(make) {
      const projectPath = get().currentProject?.path;
      const stay = visit;
      if (!projectPath || !stay.isDocumentRead) return;
      const kept = keptIn(stay, projectPath);
      const edits = Object.entries(await kept.read()) as [CreativeFieldKey, readonly KeptEdit[]][];
      for (const [field, made] of edits) if (stay === visit && make(field, made)) kept.take(field);
    },
    sendAgain(field, data) {
      const projectPath = get().currentProject?.path;
      if (!projectPath) return undefined;
      return follow(field, saveField(visit, projectPath, field, data), (error) =>
        console.warn(`[creativeFields] "${field}" is still not saved:`, errorMessage(error)),
      );
    },
    toggleLock(field, projectPath) {
      const toggle = () => desktop.toggleFieldLock(projectPath, field);
      // A lock leaves the document's version as it is.
      return follow(
        field,
        send(visit, { field }, () => ownWrite(projectPath, toggle, () => false)),
      );
    },
    isNewerThan: (askedAt, field) =>
      visit.unanswered.some((save) => save.field === field) ||
      visit.unwritten.has(field) ||
      (visit.changedAt.get(field) ?? 0) >= askedAt,
    documentTakenOver(values, fields) {
      visit.isDocumentRead = true;
      for (const field of fields) {
        visit.lastKnown.set(field, values[field]);
        visit.refused.delete(field);
      }
    },
    async whenFieldsSaved() {
      while (underWay.size > 0) await Promise.all(underWay.keys());
      return [...visit.refused];
    },
    async whenSavedIn(projectPath) {
      await Promise.all([...underWay].map(([save, path]) => path === projectPath && save));
    },
  };
}
