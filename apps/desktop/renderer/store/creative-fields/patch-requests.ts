import {
  type AppliedPatches,
  type CreativeFieldKey,
  FIELD_TO_KEY,
  type FieldPatchEntry,
  type FieldPatchSet,
  type PatchField,
  recordOf,
} from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import type { ProjectRecord } from "../project/project-record";
import { stillOpen } from "../project/still-open";
import type { FieldSaves } from "./field-saves";
import { writeField } from "./field-values";
import { withNewEntries } from "./undo";

export type SavesByField = ReadonlyMap<PatchField, Promise<boolean>>;

/** A patch that gives its field another value, whatever the old one is. */
export type WholeField = FieldPatchEntry & { field: CreativeFieldKey };

export const isWholeField = (patch: FieldPatchEntry): patch is WholeField =>
  isCreativeField(patch.field) && patch.action === "set" && patch.data !== undefined;

const isCreativeField = (field: PatchField): field is CreativeFieldKey => Object.hasOwn(FIELD_TO_KEY, field);

export interface PatchRequests {
  /** Stores the patches of one set without waiting. What `onRefused` gets is stored nowhere. */
  sendPatches(set: FieldPatchSet, onRefused: (patches: FieldPatchSet) => void): SavesByField;
}

export const createPatchRequests =
  (saves: FieldSaves): CreateSlice<PatchRequests> =>
  (set, get, desktop) => {
    async function request(patchSet: FieldPatchSet): Promise<AppliedPatches> {
      const projectPath = get().currentProject?.path;
      if (!projectPath) throw new Error("No project is open");
      return desktop.applyAgentFieldPatch(projectPath, patchSet);
    }

    /** Only the main process knows the stored value that the patch builds on: the window takes over its answer. */
    async function combine(field: CreativeFieldKey, patchSet: FieldPatchSet) {
      const isStillOpen = stillOpen(get);
      const askedAt = Date.now();
      const { applied, skipped } = await request(patchSet);
      if (skipped.length > 0) throw new Error(`Field ${field} is locked and cannot be edited`);
      if (!isStillOpen() || saves.isNewerThan(askedAt, field)) return;
      const stamp = applied.field_metadata?.[field] ?? { version: 0, source: "agent" };
      const after = applied[FIELD_TO_KEY[field]];
      saves.documentTakenOver({ [field]: after }, [field]);
      set((state) => ({
        ...writeField(state, field, after, stamp),
        ...withNewEntries(state, [{ field, before: state.creativeFields[field], after }]),
      }));
    }

    function saveOverview(data: Record<string, unknown>): Promise<void> {
      get().updateProjectMeta(overviewDetails(data));
      return get().saveProject();
    }

    return {
      sendPatches(patchSet, onRefused) {
        const sent = new Map<PatchField, Promise<boolean>>();
        const follow = (field: PatchField, save: Promise<unknown>) => sent.set(field, saves.follow(field, save));

        for (const patch of patchSet.patches) {
          const { field, data } = patch;
          if (isWholeField(patch)) {
            const saved = saves.sync(patch.field, data);
            if (saved) sent.set(field, saved);
          } else if (isCreativeField(field)) {
            follow(field, combine(field, { ...patchSet, patches: [patch] }));
          }
        }
        for (const field of ["chapter_candidate", "story_decisions"] as const) {
          const together = { ...patchSet, patches: patchSet.patches.filter((patch) => patch.field === field) };
          if (together.patches.length === 0) continue;
          const accepted = request(together).catch((error) => {
            onRefused(together);
            throw error;
          });
          follow(field, accepted);
        }
        const overview = patchSet.patches.findLast(({ field, action }) => field === "overview" && action !== "delete");
        const details = recordOf(overview?.data);
        if (details && get().currentProject) follow("overview", saveOverview(details));
        return sent;
      },
    };
  };

/** The project's details as agents name them. What is no text stays as it is. */
function overviewDetails(data: Record<string, unknown>): Partial<ProjectRecord> {
  const { name, logline, synopsis, genre, theme, writing_style: writingStyle, tone } = data;
  const given = Object.entries({ name, logline, synopsis, genre, theme, writingStyle, tone });
  return Object.fromEntries(given.filter(([, value]) => typeof value === "string"));
}
