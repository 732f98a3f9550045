/*
 * Stores accepted patches and brings the outcome back to the window. One set goes three ways: the
 * planning fields travel together in one request whose answer replaces the window's values,
 * chapter candidates and story decisions take one request per field, and overview texts are saved
 * with the project. `sendPatches` returns at once with a promise for each field it sends, which
 * `saves` follows. Patches that are skipped, or whose request fails, go back through `onRefused`
 * with a reason.
 */
import {
  type AppliedPatches,
  type CreativeFieldKey,
  creativeFieldKeys,
  errorMessage,
  FIELD_TO_KEY,
  type FieldPatchEntry,
  type FieldPatchSet,
  type PatchField,
  recordOf,
  type SkippedPatch,
} from "@tessary/shared-contracts";
import { translate } from "../../locales/translate";
import type { CreateSlice } from "../create-slice";
import { knownVersionOf } from "../project/known-version";
import type { ProjectRecord } from "../project/project-record";
import { diffAddedNodeIds } from "./added-scenes";
import type { FieldSaves } from "./field-saves";
import { type FieldValues, writeField } from "./field-values";
import { keepUnchanged } from "./keep-unchanged";
import type { RefusedPatch } from "./staged-patches";
import { type FieldUndoEntry, withNewEntries } from "./undo";

/**
 * Several patches of one field share one promise.
 */
export type SavesByField = ReadonlyMap<PatchField, Promise<boolean>>;

export interface PatchRequests {
  /** Stores the patches of one set without waiting. What `onRefused` gets is stored nowhere. */
  sendPatches(
    set: FieldPatchSet,
    onRefused: (patches: FieldPatchSet & { patches: RefusedPatch[] }) => void,
  ): SavesByField;
}

export const createPatchRequests =
  (saves: FieldSaves): CreateSlice<PatchRequests> =>
  (set, get, desktop) => {
    const { ownWrite } = knownVersionOf(desktop);

    /** Only the main process knows the stored values that the patches change: the window takes over its answer. */
    async function changePlan(patchSet: FieldPatchSet, fields: readonly CreativeFieldKey[]): Promise<SkippedPatch[]> {
      const projectPath = openProjectPath();
      // Awaited before the request goes out. The function it gives is asked only once the answer
      // is here: by the check below and for the list of fields.
      const isOvertaken = await saves.onceAnswered();
      const answer = await ownWrite(
        projectPath,
        () => desktop.applyAgentFieldPatch(projectPath, patchSet),
        // Otherwise the document is read again, and brings what is not taken over here.
        ({ skipped }) => skipped.length < patchSet.patches.length && !fields.some(isOvertaken),
      );
      const present = fields.filter((field) => !isOvertaken(field));
      if (present.length > 0) takeOver(answer, present);
      // Returned even if no field was taken over, since the caller has refusals to report either
      // way.
      return answer.skipped;
    }

    /** One change, so that no page ever sees a half of it. */
    function takeOver({ applied }: AppliedPatches, fields: readonly CreativeFieldKey[]) {
      const state = get();
      let values: FieldValues = state;
      const steps: FieldUndoEntry[] = [];
      for (const field of fields) {
        const before = state.creativeFields[field];
        // A deleted field is missing from the answer, so `after` is undefined here.
        const after = keepUnchanged(before, applied[FIELD_TO_KEY[field]]);
        // Equal content comes back as the very same object, so this comparison is enough: no undo
        // step, no new version.
        if (after === before) continue;
        const { version = 0, source = "agent" } = applied.field_metadata?.[field] ?? {};
        values = writeField(values, field, after, { version, source });
        steps.push({ field, before, after });
      }
      const { creativeFields, fieldMetadata } = values;
      // Comes before the early return, so `saves` hears of these fields even when no value
      // changed.
      saves.documentTakenOver(creativeFields, fields);
      if (steps.length === 0) return;
      const shown = state.pendingStructureHighlight;
      // Scenes still waiting to be pointed out stay in the list: shown ["a"] and added ["b"] give
      // ["a", "b"].
      const added = diffAddedNodeIds(state.creativeFields.scene_graph, creativeFields.scene_graph);
      set({
        creativeFields,
        fieldMetadata,
        ...withNewEntries(state, steps),
        pendingStructureHighlight: added.length > 0 ? [...new Set([...shown, ...added])] : shown,
      });
    }

    function openProjectPath(): string {
      const projectPath = get().currentProject?.path;
      if (!projectPath) throw new Error("No project is open");
      return projectPath;
    }

    // Being async, it turns the throw for a closed project into a rejection, which `orPutBack` can
    // catch. A plain throw would break off `sendPatches` halfway.
    async function request(patchSet: FieldPatchSet): Promise<AppliedPatches> {
      return desktop.applyAgentFieldPatch(openProjectPath(), patchSet);
    }

    function refusalOf({ reason, name }: SkippedPatch): string {
      const key = reason === "unfit" && !name ? "gone" : reason;
      return translate(get().resolvedLocale, `creative.patch.${key}`, { name: name ?? "" });
    }

    function saveOverview(data: Record<string, unknown>): Promise<void> {
      get().updateProjectMeta(overviewDetails(data));
      return get().saveProject();
    }

    return {
      sendPatches(patchSet, onRefused) {
        const sent = new Map<PatchField, Promise<boolean>>();
        const follow = (field: PatchField, save: Promise<unknown>) => sent.set(field, saves.follow(field, save));
        const patchesOf = (...fields: PatchField[]) => patchSet.patches.filter(({ field }) => fields.includes(field));
        const putBack = (patches: RefusedPatch[]) => patches.length > 0 && onRefused({ ...patchSet, patches });
        // The error is thrown on after the patches are put back, so that the field's save still
        // counts as failed.
        const orPutBack = <Answer>(patches: FieldPatchEntry[], save: Promise<Answer>) =>
          save.catch((error) => {
            putBack(patches.map((patch) => ({ ...patch, refusal: errorMessage(error) })));
            throw error;
          });

        const plan = patchesOf(...creativeFieldKeys);
        const fields = creativeFieldKeys.filter((field) => patchesOf(field).length > 0);
        if (fields.length > 0) {
          const changed = orPutBack(plan, changePlan({ ...patchSet, patches: plan }, fields)).then((skipped) => {
            putBack(
              plan.flatMap((patch) => {
                // Without the check for undefined, a skipped patch that has no id would match
                // every patch without one.
                const refused = skipped.find(({ id }) => id !== undefined && id === patch.id);
                return refused ? { ...patch, refusal: refusalOf(refused) } : [];
              }),
            );
            return skipped;
          });
          for (const key of fields) {
            // `changed` succeeds even when patches were skipped, so each field looks for its own
            // refusal: if only outline was skipped, outline fails and world_setting does not.
            const saved = changed.then((skipped) => {
              const refused = skipped.find(({ field }) => field === key);
              if (refused) throw new Error(refusalOf(refused));
            });
            follow(key, saved);
          }
        }
        for (const field of ["chapter_candidate", "story_decisions"] as const) {
          const patches = patchesOf(field);
          if (patches.length > 0) follow(field, orPutBack(patches, request({ ...patchSet, patches })));
        }
        const overview = patchesOf("overview");
        const details = overview.flatMap(({ data }) => recordOf(data) ?? []);
        if (details.length > 0 && get().currentProject) {
          // Later patches win: loglines "x" and then "y" are saved once, as "y".
          follow("overview", orPutBack(overview, saveOverview(Object.assign({}, ...details))));
        }
        return sent;
      },
    };
  };

/** The project's details as agents name them. What is no text stays as it is. */
function overviewDetails(data: Record<string, unknown>): Partial<ProjectRecord> {
  const { name, logline, synopsis, genre, theme, writing_style: writingStyle, tone } = data;
  const given = Object.entries({ name, logline, synopsis, genre, theme, writingStyle, tone });
  // Names that are missing are undefined and fall out too: { logline: "x", tone: 7 } leaves {
  // logline: "x" }.
  return Object.fromEntries(given.filter(([, value]) => typeof value === "string"));
}
