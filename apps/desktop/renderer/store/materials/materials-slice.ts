/*
 * Keeps the state behind the materials page: the list of one lane, the open material with its
 * detail, and the actions that change materials. Loads go through two latest-request guards, so
 * that a project reset or a newer choice can put an older answer out of play. Changes made here
 * reload the list themselves, while events from the desktop are filtered by page and lane and then
 * gathered into a burst that reloads once. Events are not followed while the page is away, so its
 * return forces a fresh load.
 */
import type {
  MaterialChangedEvent,
  MaterialDeletionReply,
  MaterialDetail,
  MaterialLane,
  MaterialProvenancePatch,
  MaterialReingestReply,
  MaterialSummary,
  MaterialUpdateReply,
} from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { hear } from "../desktop-requests";
import { createLatestRequest, loading } from "../latest-request";
import { stillOpen } from "../project/still-open";
import { registerProjectReset } from "../project-reset";
import { createPushBurst } from "../push-burst";
import { tellAuthor } from "../tell-author";
import { keepUnchangedRows } from "../unchanged-rows";
import { createMaterialImport, type MaterialImport } from "./import-files";
import { createMaterialNames, type MaterialNames } from "./material-names";
import { materialRequests } from "./material-requests";
import { openLane } from "./open-lane";

/** What the materials page shows. */
export interface MaterialsSlice extends MaterialImport, MaterialNames {
  /** The open project's materials, or the library of all projects. */
  materialsScope: MaterialLane["scope"];
  /** Names the lane and project whose list is held. */
  materialsListLoadedFor: string | null;
  materialsList: MaterialSummary[];
  materialsListLoading: boolean;
  materialsListError: string | null;

  materialDetail: MaterialDetail | null;
  /** The material that is open; its detail may still be on its way. */
  materialDetailId: string | null;
  materialDetailLoading: boolean;
  materialDetailError: string | null;

  materialsEventsSubscribed: boolean;
  materialsPageVisible: boolean;

  setMaterialsScope(scope: MaterialLane["scope"]): void;
  loadMaterialsList(force?: boolean): Promise<void>;
  /** Opens the material at once. */
  loadMaterialDetail(materialId: string, force?: boolean): Promise<void>;
  clearMaterialDetail(): void;

  // These give the main process's answer, refusals included, and reject when the request fails.
  deleteMaterialById(materialId: string): Promise<MaterialDeletionReply>;
  reingestMaterialById(materialId: string): Promise<MaterialReingestReply>;
  patchMaterialProvenance(materialId: string, patch: MaterialProvenancePatch): Promise<MaterialUpdateReply>;
  updateMaterialName(materialId: string, name: string): Promise<MaterialUpdateReply>;

  subscribeMaterialEvents(): void;
  handleMaterialChanged(event: MaterialChangedEvent): void;
  onMaterialsPageVisibility(visible: boolean): void;
}

export const createMaterialsSlice: CreateSlice<MaterialsSlice> = (set, get, desktop) => {
  const requests = materialRequests(desktop);
  // List and detail have a guard each, so opening a material does not supersede a list that is on
  // its way.
  const listLoads = createLatestRequest();
  const detailLoads = createLatestRequest();

  const isShown = () => get().activePage === "materials";
  const burst = createPushBurst<MaterialChangedEvent>({
    isShown,
    // One reload serves all events of the burst. The open material is read again just when one of
    // them names it.
    reload(events) {
      void get().loadMaterialsList(true);
      void get().loadCraftDistillLedgers(true);
      const openId = get().materialDetailId;
      if (openId && events.some(({ materialId }) => materialId === openId)) void get().loadMaterialDetail(openId, true);
    },
  });

  // The pending burst and both loads are dropped before the state is emptied; otherwise an answer
  // for the former project could fill it again. The chosen scope is kept.
  registerProjectReset(() => {
    burst.cancel();
    listLoads.supersede();
    detailLoads.supersede();
    set({ ...noList(), ...noDetail });
  });

  // Shared by the provenance and name changes. The caller gets the reply in every case, but the
  // store is touched only after a success and while the project of the call is still open.
  async function update(materialId: string, request: () => Promise<MaterialUpdateReply>) {
    // Must be taken before the request, since it is the project at this moment that counts.
    const isStillOpen = stillOpen(get);
    const reply = await request();
    if (!reply.ok || !isStillOpen()) return reply;
    // Read after the wait, because the author may have opened another material meanwhile.
    const { materialDetail, materialDetailId } = get();
    // A field that has just been saved would show the old text until the detail is read again.
    if (materialDetail?.material.materialId === materialId)
      set({ materialDetail: { ...materialDetail, material: reply.material } });
    // An answer that comes late never opens a material again that the author has left.
    if (materialDetailId === materialId) void get().loadMaterialDetail(materialId, true);
    void get().loadMaterialsList(true);
    return reply;
  }

  return {
    ...createMaterialImport(set, get, desktop),
    ...createMaterialNames(set, get, desktop),
    ...noList(),
    ...noDetail,
    materialsScope: "project",
    materialsEventsSubscribed: false,
    materialsPageVisible: false,

    setMaterialsScope(materialsScope) {
      if (materialsScope === get().materialsScope) return;
      // Rows and key go in the same step as the scope changes, so the rows of one lane do not
      // stand under the other while the new list loads.
      set({ materialsScope, materialsListLoadedFor: null, materialsList: [], materialsListError: null });
      void get().loadMaterialsList();
    },

    async loadMaterialsList(force = false) {
      const lane = openLane(get());
      if (!lane) {
        // A load that began while there was a lane must not fill the list that is emptied here.
        listLoads.supersede();
        set(noList());
        return;
      }
      // Project 1 gives "project:1" and the library gives "global:", so lists of two projects are
      // not taken for each other.
      const key = lane.scope === "project" ? `project:${lane.projectId}` : "global:";
      // An empty list counts as loaded too, since the key is compared and not the number of rows.
      if (!force && get().materialsListLoadedFor === key) return;
      await (force ? listLoads.restart : listLoads.join)(
        key,
        loading({
          begin: () => set({ materialsListLoading: true, materialsListError: null }),
          ask: () => requests.listMaterials(lane),
          end: (materials) =>
            set({
              materialsList: keepUnchangedRows(get().materialsList, materials, (material) => material.materialId),
              materialsListLoadedFor: key,
              materialsListLoading: false,
            }),
          // The key is left alone: after a failed first load it is still null, so the next plain
          // call asks again. A failed reload keeps the rows it had.
          fail: (materialsListError) => set({ materialsListError, materialsListLoading: false }),
        }),
      );
    },

    async loadMaterialDetail(materialId, force = false) {
      // The id alone is not enough, since it is set when the load begins and the detail follows
      // later.
      if (!force && get().materialDetailId === materialId && get().materialDetail) return;
      await (force ? detailLoads.restart : detailLoads.join)(
        materialId,
        loading({
          // The id changes at once, while materialDetail holds the former material until the
          // answer comes. That is why update compares the two separately.
          begin: () => set({ materialDetailId: materialId, materialDetailLoading: true, materialDetailError: null }),
          ask: () => requests.getMaterialDetail(materialId),
          end: (materialDetail) => set({ materialDetail, materialDetailLoading: false }),
          fail: (materialDetailError) =>
            set({ materialDetail: null, materialDetailError, materialDetailLoading: false }),
        }),
      );
    },

    clearMaterialDetail() {
      // Without this, a detail still on its way would reappear after the material was closed.
      detailLoads.supersede();
      set(noDetail);
    },

    async deleteMaterialById(materialId) {
      const reply = await requests.deleteMaterial(materialId);
      // Looked up after the answer: if the author opened another material meanwhile, that one
      // stays open. The list is reloaded even after a refusal.
      if (reply.ok && get().materialDetailId === materialId) get().clearMaterialDetail();
      void get().loadMaterialsList(true);
      return reply;
    },

    async reingestMaterialById(materialId) {
      const reply = await requests.reingestMaterial(materialId);
      void get().loadMaterialsList(true);
      return reply;
    },

    patchMaterialProvenance: (materialId, patch) =>
      update(materialId, () => requests.updateMaterialProvenance({ materialId, patch })),
    updateMaterialName: (materialId, name) =>
      update(materialId, () => requests.updateMaterialName({ materialId, name })),

    subscribeMaterialEvents() {
      if (get().materialsEventsSubscribed) return;
      // The flag is set when hear reports success, so after a failure a later call can try again.
      if (hear(desktop.onMaterialChanged, get().handleMaterialChanged)) set({ materialsEventsSubscribed: true });
    },

    handleMaterialChanged(event) {
      if (event.unread) {
        // Told before the page is checked, so the author hears of an unreadable material on other
        // pages as well.
        const { name, error: reason } = event.unread;
        tellAuthor({ getState: get }, "warning", "materials.unread", { name, reason });
      }
      // What is skipped here is made up for by the forced loads in onMaterialsPageVisibility.
      if (!isShown()) return;
      // Comes before the lane checks, so an event of the other lane or of another project outdates
      // the craft lists too.
      get().outdateCraftLists();
      const { materialsScope, currentProject, materialsImportProgress: progress } = get();
      if (event.scope !== materialsScope) return;
      // An event of the project scope that carries no project id passes as one of the open
      // project.
      if (materialsScope === "project" && event.projectId && event.projectId !== currentProject?.projectId) return;
      if (event.reason === "imported" && progress) {
        const { done, total } = progress;
        // The cap holds when more events come than files were chosen: with a total of 2, a third
        // event leaves done at 2.
        set({ materialsImportProgress: { done: Math.min(done + 1, total), total } });
      }
      burst.add(event);
    },

    onMaterialsPageVisibility(visible) {
      // Repeated reports of the same visibility would otherwise each force a reload.
      if (visible === get().materialsPageVisible) return;
      set({ materialsPageVisible: visible });
      if (!visible) return;
      // Forced, because the held key still matches and a plain call would return without asking.
      void get().loadMaterialsList(true);
      const openId = get().materialDetailId;
      if (openId) void get().loadMaterialDetail(openId, true);
    },
  };
};

const noList = () => ({
  materialsListLoadedFor: null,
  materialsList: [],
  materialsListLoading: false,
  materialsListError: null,
});

const noDetail = {
  materialDetail: null,
  materialDetailId: null,
  materialDetailLoading: false,
  materialDetailError: null,
};
