import {
  applyEdits,
  type CreativeFieldKey,
  creativeFieldKeys,
  FIELD_TO_KEY,
  type FieldMetadata,
  type ProjectDocument,
  type ValueEdit,
} from "@tessary/shared-contracts";
import { getSessionProject } from "../../agent-panel/events/session-memory";
import { translate } from "../../locales/translate";
import type { CreateSlice } from "../create-slice";
import { flushPendingEditorContent } from "../file-tabs/editor-flush";
import { filterKeyed } from "../keyed-records";
import { DOCUMENT_FILE } from "../project/read-document";
import { refreshProjectDocument } from "../project/refresh-document";
import { stillOpen } from "../project/still-open";
import { registerProjectReset } from "../project-reset";
import { createFieldSaves } from "./field-saves";
import { DEFAULT_METADATA, editField, type FieldValues } from "./field-values";
import { keepUnchanged } from "./keep-unchanged";
import { makeAgain } from "./kept-edits";
import { createPendingPatches, type PendingPatches } from "./pending-patches";
import { tellOfLock } from "./tell-of-lock";
import { offerToPutBack } from "./tell-of-lost-steps";
import { EMPTY_HISTORY, type FieldHistory, redoLast, undoLast, withNewEntries, withStepToRedo } from "./undo";

/** The place that the outline's editor is to show. */
export type OutlineFocusTarget = { section: "phase"; id: string } | { section: "core" | "turningPoints" };

/**
 * The fields in which the open project is planned. Every change shows at once and is then sent to the project document;
 * a failure is told to the author, and the window keeps the value.
 */
export interface CreativeFieldsSlice extends FieldValues, FieldHistory, PendingPatches {
  activeCreativeTab: CreativeFieldKey;
  outlineFocusTarget: OutlineFocusTarget | null;
  /** Scenes that the structure page has yet to point out. */
  pendingStructureHighlight: readonly string[];

  setActiveCreativeTab(field: CreativeFieldKey): void;
  /**
   * `askedAt`: when the document was asked for, by `performance.now()`. Fields that the author changed since, or
   * whose save is unanswered or did not reach the disk, keep their values.
   */
  loadCreativeFields(document: ProjectDocument, askedAt: number): void;
  /**
   * False when the field refuses the change: it is locked, or has not been read yet. What shares a `gesture` is undone at
   * once.
   */
  updateField(field: CreativeFieldKey, data: unknown, gesture?: object): boolean;
  /** Takes back the last change, whichever field it was in. */
  undoField(): void;
  redoField(): void;
  canUndoField(): boolean;
  canRedoField(): boolean;
  /**
   * Before the author goes to another version of the work: its plan was not made by these steps. What it answers brings them
   * back, should the plan stay after all.
   */
  forgetFieldSteps(): () => void;
  /** A locked field refuses edits and patches: here, with a word to the author, and in the document. */
  toggleFieldLock(field: CreativeFieldKey): void;
  /** Resolves once no save of fields or patches is under way, to the fields whose last edit could not be saved. */
  whenFieldsSaved(): Promise<CreativeFieldKey[]>;
  /** Resolves once what was sent for the project before is answered, also in an earlier stay there. */
  whenSavedIn(projectPath: string): Promise<void>;
  /** The fields whose last edit did not reach the disk, because it is full or read-only. */
  unwrittenFields(): CreativeFieldKey[];
  /** Those of them that come back at the next opening of the project. */
  keptFields(): Promise<CreativeFieldKey[]>;
  /** Makes the edits again that the disk did not take when the project was last open. */
  bringBackKeptEdits(): Promise<void>;
  /** Sends them again. Resolves to those that still could not be written. */
  saveUnwrittenFields(): Promise<CreativeFieldKey[]>;
  setOutlineFocusTarget(target: OutlineFocusTarget): void;
  clearOutlineFocusTarget(): void;
  consumePendingStructureHighlight(): readonly string[];
}

const NOTHING_PLANNED = {
  creativeFields: {},
  fieldMetadata: {},
  ...EMPTY_HISTORY,
  pendingStructureHighlight: [],
  outlineFocusTarget: null,
};

export const createCreativeFieldsSlice: CreateSlice<CreativeFieldsSlice> = (set, get, desktop) => {
  const saves = createFieldSaves(get, desktop, {
    show: (field, change) =>
      set((state) => {
        const { [field]: value, ...others } = state.creativeFields;
        const changed = change(value);
        if (changed === value) return state;
        return { creativeFields: changed === undefined ? others : { ...state.creativeFields, [field]: changed } };
      }),
    takeBack(field, refused) {
      tellOfRefusal(field);
      set((state) => withStepToRedo(state, refused));
      const path = get().currentProject?.path ?? "";
      // A document that is asked for before the last answer does not replace the field.
      void saves
        .onceAnswered()
        .then(() => refreshProjectDocument({ getState: get, setState: set, desktop }, path, { hydrate: false }));
    },
  });
  // Other conversations' patches show again when their project is open.
  registerProjectReset(() =>
    set(({ pendingPatchBySession }) => ({
      ...NOTHING_PLANNED,
      pendingPatchBySession: filterKeyed(pendingPatchBySession, (sessionId) => Boolean(getSessionProject(sessionId))),
    })),
  );

  function tellOfRefusal(field: CreativeFieldKey) {
    const name = translate(get().resolvedLocale, `creative.tabs.${field}`);
    tellOfLock({ getState: get }, [field], "creative.field.refusedByLock", { field: name });
  }

  function edit(field: CreativeFieldKey, data: unknown, history: FieldHistory): boolean {
    if (get().fieldMetadata[field]?.locked) {
      tellOfRefusal(field);
      return false;
    }
    set((state) => ({ ...editField(state, field, data), ...history }));
    void saves.sync(field, data);
    return true;
  }

  /** A gesture that has written several fields is taken back or made again as a whole, or not at all. */
  function takeStep(last: typeof undoLast) {
    const step = last(get(), get().creativeFields);
    const locked = step?.fields.find((field) => get().fieldMetadata[field]?.locked);
    if (locked) tellOfRefusal(locked);
    else if (step && edit(step.field, step.data, step.history) && step.fields.length > 1) takeStep(last);
  }

  const setLock = (field: CreativeFieldKey, locked: boolean) =>
    set(({ fieldMetadata }) => ({
      fieldMetadata: { ...fieldMetadata, [field]: { ...(fieldMetadata[field] ?? DEFAULT_METADATA), locked } },
    }));

  return {
    ...NOTHING_PLANNED,
    ...createPendingPatches(saves)(set, get, desktop),
    activeCreativeTab: "world_setting",

    setActiveCreativeTab: (activeCreativeTab) => set({ activeCreativeTab }),

    loadCreativeFields(document, askedAt) {
      // What is still being typed would lose its place, where somebody else has removed the card that it belongs to.
      flushPendingEditorContent();
      const { creativeFields, fieldMetadata } = get();
      const taken = creativeFieldKeys.filter((field) => !saves.isNewerThan(askedAt, field));
      const values = { ...creativeFields };
      const metadata = { ...document.field_metadata };
      for (const field of creativeFieldKeys) {
        if (taken.includes(field)) values[field] = document[FIELD_TO_KEY[field]];
        else metadata[field] = fieldMetadata[field];
        if (values[field] === undefined) delete values[field];
      }
      const kept = keepUnchanged(creativeFields, values) as FieldValues["creativeFields"];
      saves.documentTakenOver(kept, taken);
      set({
        creativeFields: kept,
        fieldMetadata: keepUnchanged(fieldMetadata, metadata) as Partial<Record<CreativeFieldKey, FieldMetadata>>,
      });
    },

    updateField(field, data, gesture) {
      if (!saves.areAllowed(field)) return false;
      const step = { field, before: get().creativeFields[field], after: data, gesture };
      return edit(field, data, withNewEntries(get(), [step]));
    },
    undoField() {
      // What was typed last is the last step. Stored later, it would end all that can be made again.
      flushPendingEditorContent();
      takeStep(undoLast);
    },
    redoField() {
      flushPendingEditorContent();
      takeStep(redoLast);
    },
    canUndoField: () => get().fieldUndoStack.length > 0,
    canRedoField: () => get().fieldRedoStack.length > 0,
    forgetFieldSteps() {
      const { fieldUndoStack, fieldRedoStack } = get();
      set(EMPTY_HISTORY);
      return () =>
        set((since) =>
          since.fieldUndoStack.length > 0
            ? withNewEntries({ fieldUndoStack, fieldRedoStack }, since.fieldUndoStack)
            : { fieldUndoStack, fieldRedoStack },
        );
    },

    toggleFieldLock(field) {
      const projectPath = get().currentProject?.path;
      if (!projectPath || !desktop.toggleFieldLock || !saves.areAllowed(field)) return;
      const isStillOpen = stillOpen(get);
      const wasLocked = get().fieldMetadata[field]?.locked ?? false;
      setLock(field, !wasLocked);
      void saves.toggleLock(field, projectPath).then((isSaved) => {
        if (!isStillOpen()) return;
        if (!isSaved) setLock(field, wasLocked);
        // They have waited for it, and must not come after anything newer.
        else if (wasLocked) return get().bringBackKeptEdits();
      });
    },
    whenFieldsSaved: saves.whenFieldsSaved,
    whenSavedIn: saves.whenSavedIn,
    unwrittenFields: saves.unwritten,
    keptFields: saves.kept,
    async bringBackKeptEdits() {
      const replacing: Partial<Record<CreativeFieldKey, readonly ValueEdit[]>> = {};
      await saves.makeKept((field, edits) => {
        const present = get().creativeFields[field];
        const again = makeAgain(present, edits);
        if (again.value !== present && !get().updateField(field, again.value)) return false;
        if (again.replacing.length > 0) replacing[field] = again.replacing;
        return true;
      });
      const fields = creativeFieldKeys.filter((field) => replacing[field]);
      if (fields.length === 0) return;
      // They also stay where the author finds them another day.
      const document = `${get().currentProject?.path}/${DOCUMENT_FILE}`;
      await desktop.keepFormerText(document, JSON.stringify(replacing, null, 2), true);
      offerToPutBack({ getState: get }, fields, (field, present) => applyEdits(present, replacing[field] ?? []).value);
    },
    async saveUnwrittenFields() {
      await Promise.all(saves.unwritten().map((field) => saves.sendAgain(field, get().creativeFields[field])));
      return saves.unwritten();
    },

    setOutlineFocusTarget: (outlineFocusTarget) => set({ outlineFocusTarget }),
    clearOutlineFocusTarget() {
      if (get().outlineFocusTarget) set({ outlineFocusTarget: null });
    },
    consumePendingStructureHighlight() {
      const { pendingStructureHighlight } = get();
      if (pendingStructureHighlight.length > 0) set({ pendingStructureHighlight: [] });
      return pendingStructureHighlight;
    },
  };
};
