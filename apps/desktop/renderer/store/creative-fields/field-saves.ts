import {
  type BrimelDesktop,
  type CreativeFieldKey,
  creativeFieldKeySchema,
  errorMessage,
  FIELD_TO_KEY,
  type FieldPatchEntry,
  type PatchField,
  type ProjectDocument,
} from "@tessary/shared-contracts";
import { FALLBACK_LOCALE, translate } from "../../locales/translate";
import type { GetState } from "../create-slice";
import { knownVersionOf } from "../project/known-version";
import { registerProjectReset } from "../project-reset";
import { createQueue, type Queue } from "../queue";
import { useToastStore } from "../toasts";

/** Sends fields to the project document, and knows which of them a document may hold older than the window does. */
export interface FieldSaves {
  /**
   * False, with a word to the author, while the open project's document has not been read: the window does not know the
   * stored fields yet, and would replace them.
   */
  areAllowed(field: PatchField): boolean;
  /** False, with a word to the author, when the field was written after the patch had been proposed. */
  isUpToDate(patch: FieldPatchEntry): boolean;
  /** Nothing is sent while no project is open. */
  sync(field: CreativeFieldKey, data: unknown): Promise<boolean> | undefined;
  toggleLock(field: CreativeFieldKey, projectPath: string): Promise<boolean>;
  /** For saves that go another way. Answers whether it succeeded; a failure is told to the author. */
  follow(field: PatchField, save: Promise<unknown>): Promise<boolean>;
  /** The fields whose last edit did not reach the disk, although the document would take it: it is full, or read-only. */
  unwritten(): CreativeFieldKey[];
  /** Sends such a field again. The author has been told already. */
  sendAgain(field: CreativeFieldKey, data: unknown): Promise<boolean> | undefined;
  /** Whether what was asked for at that time may hold the field older than the window does. */
  isNewerThan(askedAt: number, field: CreativeFieldKey): boolean;
  /** The window holds these fields as the document does. From now on, saves are allowed. */
  documentTakenOver(document: ProjectDocument, fields: readonly CreativeFieldKey[]): void;
  whenFieldsSaved(): Promise<CreativeFieldKey[]>;
}

/** One stay in a project. Answers that come after it find their own, and not that of the next project. */
interface Visit {
  isDocumentRead: boolean;
  unanswered: CreativeFieldKey[];
  /** What the window's value of a field was made of: the field as it last knew it on the disk. */
  lastKnown: Map<CreativeFieldKey, unknown>;
  /** One after another, because each save builds on what the one before has stored. */
  saves: Map<CreativeFieldKey, Queue>;
  /** When a field was last sent or its request answered. Milliseconds since the epoch. */
  changedAt: Map<CreativeFieldKey, number>;
  refused: Set<CreativeFieldKey>;
  /** Those of them that the disk refused. */
  unwritten: Set<CreativeFieldKey>;
  /** Fields whose version has run ahead of the document's, because it refused an edit. */
  aheadOfDocument: Set<CreativeFieldKey>;
}

const newVisit = (): Visit => ({
  isDocumentRead: false,
  unanswered: [],
  lastKnown: new Map(),
  saves: new Map(),
  changedAt: new Map(),
  refused: new Set(),
  unwritten: new Set(),
  aheadOfDocument: new Set(),
});

/** Errors of the system begin with their code, as "ENOSPC: no space left on device". */
const isFromDisk = (error: unknown): boolean => /\bE[A-Z]{3,}: /.test(errorMessage(error));

/** `showJoined` gets a field that others have changed while the author did, with the changes of both. */
export function createFieldSaves(
  get: GetState,
  desktop: BrimelDesktop,
  showJoined: (field: CreativeFieldKey, joined: unknown) => void,
): FieldSaves {
  const { ownWrite } = knownVersionOf(desktop);
  const underWay = new Set<Promise<boolean>>();
  let visit = newVisit();
  registerProjectReset(() => {
    visit = newVisit();
  });

  const locale = () => get().resolvedLocale || FALLBACK_LOCALE;
  const reportSyncFailure = (field: PatchField, reason: string) => {
    const text = translate(locale(), "creative.field.syncFailed", { field, reason });
    useToastStore.getState().showToast(text, "error");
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
    underWay.add(ended);
    void ended.then(() => underWay.delete(ended));
    return ended;
  }

  async function send({ unanswered, changedAt }: Visit, field: CreativeFieldKey, save: () => Promise<void>) {
    unanswered.push(field);
    changedAt.set(field, Date.now());
    try {
      await save();
    } finally {
      unanswered.splice(unanswered.indexOf(field), 1);
      changedAt.set(field, Date.now());
    }
  }

  async function write(sentIn: Visit, projectPath: string, field: CreativeFieldKey, data: unknown) {
    const { lastKnown, unanswered } = sentIn;
    const sync = () => desktop.syncField(projectPath, field, data, lastKnown.get(field));
    const answer = await ownWrite(projectPath, sync);
    lastKnown.set(field, data);
    // A later edit was made without the changes of others. Its own answer brings them.
    const isLatest = unanswered.filter((waiting) => waiting === field).length === 1;
    if (!answer || !isLatest || sentIn !== visit) return;
    lastKnown.set(field, answer.joined);
    showJoined(field, answer.joined);
  }

  async function saveField(sentIn: Visit, projectPath: string, field: CreativeFieldKey, data: unknown) {
    const enqueue = sentIn.saves.get(field) ?? createQueue();
    sentIn.saves.set(field, enqueue);
    try {
      await send(sentIn, field, () => enqueue(() => write(sentIn, projectPath, field, data)));
      sentIn.refused.delete(field);
      sentIn.unwritten.delete(field);
    } catch (error) {
      sentIn.refused.add(field);
      if (isFromDisk(error)) sentIn.unwritten.add(field);
      else sentIn.unwritten.delete(field);
      sentIn.aheadOfDocument.add(field);
      throw error;
    }
  }

  return {
    follow,
    areAllowed(field) {
      const { currentProject, projectDocumentHydrated } = get();
      if (!currentProject?.path || visit.isDocumentRead || projectDocumentHydrated) return true;
      reportSyncFailure(field, translate(locale(), "lint.errorProjectNotFound"));
      return false;
    },
    isUpToDate({ field, action, fieldVersion }) {
      const key = creativeFieldKeySchema.safeParse(field).data;
      const version = key && !visit.aheadOfDocument.has(key) ? (get().fieldMetadata[key]?.version ?? 0) : 0;
      // A merge builds on what the document holds, so it may also have been read from the version that it names.
      if (version === 0 || fieldVersion > version || (action === "merge" && fieldVersion === version)) return true;
      reportSyncFailure(field, translate(locale(), "creative.patch.outdated"));
      return false;
    },
    sync(field, data) {
      const projectPath = get().currentProject?.path;
      if (!projectPath || !desktop.syncField) return undefined;
      return follow(field, saveField(visit, projectPath, field, data));
    },
    unwritten: () => [...visit.unwritten],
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
        send(visit, field, () => ownWrite(projectPath, toggle, () => false)),
      );
    },
    isNewerThan: (askedAt, field) =>
      visit.unanswered.includes(field) || visit.unwritten.has(field) || (visit.changedAt.get(field) ?? 0) >= askedAt,
    documentTakenOver(document, fields) {
      visit.isDocumentRead = true;
      for (const field of fields) {
        visit.lastKnown.set(field, document[FIELD_TO_KEY[field]]);
        visit.refused.delete(field);
        visit.aheadOfDocument.delete(field);
      }
    },
    async whenFieldsSaved() {
      while (underWay.size > 0) await Promise.all(underWay);
      return [...visit.refused];
    },
  };
}
