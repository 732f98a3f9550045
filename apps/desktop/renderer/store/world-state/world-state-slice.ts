/*
 * Holds what the world panel shows: which view is open, and the overview, slice and subject loaded
 * for it. View changes go through `changeView`, which also keeps them for the project; loads go
 * through one request sequence per level, so that an outdated answer cannot replace a newer one.
 * Change events from the desktop are gathered into bursts and lead to forced reloads of what they
 * touch. The kept view has to be brought back before data is loaded, because the view decides
 * which detail is asked for. A project reset clears the data and the view together.
 */
import type {
  WorldChangedEvent,
  WorldOverview,
  WorldPatchAxis,
  WorldSliceDetail,
  WorldSubjectDetail,
} from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";
import { hear } from "../desktop-requests";
import { createLatestRequest, loading } from "../latest-request";
import { registerProjectReset } from "../project-reset";
import { createPushBurst } from "../push-burst";
import { worldRequests } from "./world-requests";
import { defaultWorldView, keepWorldView, loadWorldView, type WorldView } from "./world-view";

/** What the world panel shows. What was loaded stays on screen while it is loaded again. */
export interface WorldStateSlice {
  worldView: WorldView;
  /** The project whose kept view `worldView` is. */
  worldViewHydratedPath: string | null;

  worldOverview: WorldOverview | null;
  /**
   * Set together with the reply, and compared with the open project before the reply counts as
   * held.
   */
  worldOverviewProjectId: string | null;
  worldOverviewLoading: boolean;
  worldOverviewError: string | null;

  worldSliceDetail: WorldSliceDetail | null;
  /**
   * The slice that `worldSliceDetail` belongs to. It can differ from `worldView.viewT` while
   * another slice is loading.
   */
  worldSliceDetailT: number | null;
  worldSliceDetailProjectId: string | null;
  worldSliceDetailLoading: boolean;
  worldSliceDetailError: string | null;

  worldSubjectDetail: WorldSubjectDetail | null;
  worldSubjectDetailSubjectId: string | null;
  worldSubjectDetailProjectId: string | null;
  worldSubjectDetailLoading: boolean;
  worldSubjectDetailError: string | null;

  /**
   * Like `worldPanelVisible`, it outlasts a project reset: the subscription belongs to the window,
   * not to a project.
   */
  worldEventsSubscribed: boolean;
  worldPanelVisible: boolean;

  /** Keeps the slice and the subject, so that the way back down leads to the same place. */
  goWorldOverview(): void;
  /**
   * Starts without `asOfT` and `pathFilter`, which were set for the place left behind. It changes
   * the view and loads nothing.
   */
  goWorldSlice(t: number): void;
  goWorldSubject(subjectId: string): void;
  setWorldAsOf(t: number | null): void;
  setWorldPathFilter(path: string | null): void;
  toggleWorldAxis(axis: WorldPatchAxis): void;
  /** Brings back the view in which the author left the project. */
  hydrateWorldViewState(): void;

  /** Loads what is missing of the level that is shown. */
  loadWorldDataForView(): void;
  /**
   * Without `force`, held data or a request already running for the same thing will do. A failure
   * ends up in the error field, and the earlier data stays.
   */
  loadWorldOverview(force?: boolean): Promise<void>;
  loadWorldSliceDetail(t: number, force?: boolean): Promise<void>;
  /** The subject's whole history: `asOfT` and `pathFilter` need no other request. */
  loadWorldSubjectDetail(subjectId: string, force?: boolean): Promise<void>;

  subscribeWorldEvents(): void;
  handleWorldChanged(event: WorldChangedEvent): void;
  onWorldPanelVisibility(visible: boolean): void;
}

export const createWorldStateSlice: CreateSlice<WorldStateSlice> = (set, get, desktop) => {
  const { fetchWorldOverview, fetchWorldSliceDetail, fetchWorldSubjectDetail } = worldRequests(desktop);
  // One sequence for each level: a new slice request must not outdate an overview that is still
  // loading.
  const overviewLoads = createLatestRequest();
  const sliceLoads = createLatestRequest();
  const subjectLoads = createLatestRequest();

  // Running requests are given up before the data is cleared; otherwise a late answer would put
  // the old project's data back.
  registerProjectReset(() => {
    for (const loads of [overviewLoads, sliceLoads, subjectLoads]) loads.supersede();
    set(noWorldData());
  });

  const openProjectId = () => get().currentProject?.projectId;
  const isShown = () => get().activeSidebarPanel === "world";
  const isOfOpenProject = (ownerId: string | null) => ownerId === null || ownerId === openProjectId();

  // With no project open the change still shows, but is not kept anywhere.
  function changeView(change: Partial<WorldView>) {
    const worldView = { ...get().worldView, ...change };
    const path = get().currentProject?.path;
    if (path) keepWorldView(path, worldView);
    set({ worldView });
  }

  // The overview is loaded in every view, a detail only when its view is open and has something
  // selected.
  function refreshView(force: boolean) {
    const { view, viewT, selectedSubjectId } = get().worldView;
    void get().loadWorldOverview(force);
    if (view === "slice" && viewT !== null) void get().loadWorldSliceDetail(viewT, force);
    if (view === "subject" && selectedSubjectId) void get().loadWorldSubjectDetail(selectedSubjectId, force);
  }

  // Several writes in quick succession lead to one reload, which is given all the events of the
  // burst.
  const burst = createPushBurst<WorldChangedEvent>({
    isShown,
    reload(events) {
      const { view, viewT, selectedSubjectId } = get().worldView;
      void get().loadWorldOverview(true);
      // With slice 5 in view, events for 4, 5 and 9 reload it; an event for 4 alone does not. The
      // view is read when the burst ends, so it is the current one that counts.
      if (view === "slice" && viewT !== null && events.some(({ sliceT }) => sliceT === viewT)) {
        void get().loadWorldSliceDetail(viewT, true);
      }
      // An event that names no subjects leaves the subject's detail alone.
      if (
        view === "subject" &&
        selectedSubjectId &&
        events.some(({ subjectIds }) => subjectIds?.includes(selectedSubjectId))
      ) {
        void get().loadWorldSubjectDetail(selectedSubjectId, true);
      }
    },
  });

  return {
    ...noWorldData(),
    worldEventsSubscribed: false,
    worldPanelVisible: false,

    goWorldOverview: () => changeView({ view: "overview" }),
    goWorldSlice: (viewT) => changeView({ view: "slice", viewT, asOfT: null, pathFilter: null }),
    goWorldSubject: (selectedSubjectId) =>
      changeView({ view: "subject", selectedSubjectId, asOfT: null, pathFilter: null }),
    setWorldAsOf: (asOfT) => changeView({ asOfT }),
    setWorldPathFilter: (pathFilter) => changeView({ pathFilter }),
    toggleWorldAxis(axis) {
      const { axisOn } = get().worldView;
      // A new object, with the other axes as they were; the state's own one is not altered.
      changeView({ axisOn: { ...axisOn, [axis]: !axisOn[axis] } });
    },

    hydrateWorldViewState() {
      const path = get().currentProject?.path;
      // Once per project: a second call must not replace the view in hand. A project reset clears
      // the path, so coming back to a project reads its view again.
      if (!path || get().worldViewHydratedPath === path) return;
      set({ worldView: loadWorldView(path), worldViewHydratedPath: path });
    },

    loadWorldDataForView() {
      // Has to come first, since `refreshView` reads the view that this brings back.
      get().hydrateWorldViewState();
      refreshView(false);
    },

    async loadWorldOverview(force = false) {
      const projectId = openProjectId();
      if (!projectId) return;
      const { worldOverview, worldOverviewProjectId, worldOverviewLoading } = get();
      const isHeld = worldOverview && isOfOpenProject(worldOverviewProjectId);
      // While a request is running, `join` is still called, so that the caller waits for its end.
      if (!force && isHeld && !worldOverviewLoading) return;
      // `join` shares a running request that has the same key; `restart` asks anew and makes the
      // earlier one outdated.
      await (force ? overviewLoads.restart : overviewLoads.join)(
        projectId,
        loading({
          begin: () => set({ worldOverviewLoading: true, worldOverviewError: null }),
          ask: () => fetchWorldOverview(projectId),
          end: (reply) => set({ worldOverview: reply, worldOverviewProjectId: projectId, worldOverviewLoading: false }),
          // Leaves `worldOverview` untouched, so the panel can show the error beside the last good
          // data.
          fail: (worldOverviewError) => set({ worldOverviewError, worldOverviewLoading: false }),
        }),
      );
    },

    async loadWorldSliceDetail(t, force = false) {
      const projectId = openProjectId();
      if (!projectId) return;
      const { worldSliceDetail, worldSliceDetailT, worldSliceDetailProjectId, worldSliceDetailLoading } = get();
      const isHeld = worldSliceDetail && worldSliceDetailT === t && isOfOpenProject(worldSliceDetailProjectId);
      // Another slice may be on its way, and would replace this one.
      if (!force && isHeld && !worldSliceDetailLoading) return;
      await (force ? sliceLoads.restart : sliceLoads.join)(
        `${projectId}:${t}`,
        loading({
          begin: () => set({ worldSliceDetailLoading: true, worldSliceDetailError: null }),
          ask: () => fetchWorldSliceDetail(projectId, t),
          end: (reply) =>
            set({
              worldSliceDetail: reply,
              worldSliceDetailT: t,
              worldSliceDetailProjectId: projectId,
              worldSliceDetailLoading: false,
            }),
          fail: (worldSliceDetailError) => set({ worldSliceDetailError, worldSliceDetailLoading: false }),
        }),
      );
    },

    async loadWorldSubjectDetail(subjectId, force = false) {
      const projectId = openProjectId();
      if (!projectId) return;
      // Held means the same subject of the same project; a detail of another subject stays on
      // screen until the reply replaces it.
      const state = get();
      const isHeld =
        state.worldSubjectDetail &&
        state.worldSubjectDetailSubjectId === subjectId &&
        isOfOpenProject(state.worldSubjectDetailProjectId);
      if (!force && isHeld && !state.worldSubjectDetailLoading) return;
      await (force ? subjectLoads.restart : subjectLoads.join)(
        `${projectId}:${subjectId}`,
        loading({
          begin: () => set({ worldSubjectDetailLoading: true, worldSubjectDetailError: null }),
          ask: () => fetchWorldSubjectDetail(projectId, subjectId),
          end: (reply) =>
            set({
              worldSubjectDetail: reply,
              worldSubjectDetailSubjectId: subjectId,
              worldSubjectDetailProjectId: projectId,
              worldSubjectDetailLoading: false,
            }),
          fail: (worldSubjectDetailError) => set({ worldSubjectDetailError, worldSubjectDetailLoading: false }),
        }),
      );
    },

    subscribeWorldEvents() {
      if (get().worldEventsSubscribed) return;
      // Marked only when `hear` reports success, so that a later call can try again.
      if (hear(desktop.onWorldChanged, get().handleWorldChanged)) set({ worldEventsSubscribed: true });
    },

    handleWorldChanged(event) {
      // Events missed while another panel is active are not queued; the forced reload in
      // `onWorldPanelVisibility` fetches the current data.
      if (!isShown() || event.projectId !== openProjectId()) return;
      // These two kinds are not matched against slices or subjects: all that is shown is loaded
      // again at once. That covers the waiting burst too, which is therefore dropped.
      if (event.kind === "backfill" || event.kind === "reset") {
        burst.cancel();
        refreshView(true);
      } else {
        burst.add(event);
      }
    },

    onWorldPanelVisibility(visible) {
      // A repeated report of the same state must not start another reload.
      if (visible === get().worldPanelVisible) return;
      set({ worldPanelVisible: visible });
      if (!visible) return;
      get().hydrateWorldViewState();
      refreshView(true);
    },
  };
};

/**
 * Used for the first state and for every project reset. As a function it calls `defaultWorldView`
 * anew each time. The subscription and visibility flags are left out on purpose, so that a reset
 * does not touch them.
 */
const noWorldData = () => ({
  worldView: defaultWorldView(),
  worldViewHydratedPath: null,
  worldOverview: null,
  worldOverviewProjectId: null,
  worldOverviewLoading: false,
  worldOverviewError: null,
  worldSliceDetail: null,
  worldSliceDetailT: null,
  worldSliceDetailProjectId: null,
  worldSliceDetailLoading: false,
  worldSliceDetailError: null,
  worldSubjectDetail: null,
  worldSubjectDetailSubjectId: null,
  worldSubjectDetailProjectId: null,
  worldSubjectDetailLoading: false,
  worldSubjectDetailError: null,
});
