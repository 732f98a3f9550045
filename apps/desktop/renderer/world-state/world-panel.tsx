/*
 * Draws the side panel for the open project's world data, or a blank notice when no project is
 * open. The store's worldView chooses the level below the subject picker: the whole story, one
 * moment or one subject. Effects ask the store to load what that level needs, and the levels read
 * the results back from the store. A detail is kept there beside the moment or subject it belongs
 * to, and a level hands it on only when that key matches the current choice. Navigation, retry and
 * filter handlers are store actions passed down as props.
 */
import type { WorldAnchorRow, WorldSubjectRow } from "@tessary/shared-contracts";
import { useEffect, useMemo, useState } from "react";
import { Dots } from "../kit/dots";
import { IconButton } from "../kit/icon-button";
import { SidePanel } from "../kit/side-panel";
import { TextInput } from "../kit/text-input";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { formatCount } from "../shell/format-count";
import { useAppStore } from "../store/use-app-store";
import { openWriting } from "../writing/open-chapter";
import { useFreshMoment } from "./fresh-moment";
import { MomentSpine } from "./moment-spine";
import { WorldBlank, WorldFailure, WorldLoading } from "./parts";
import { makeSceneJumpResolver, makeSceneTitleResolver } from "./scene-chapter";
import { WorldSliceView } from "./slice-view";
import { pickActiveSubjects } from "./subject-groups";
import { SubjectPicker } from "./subject-picker";
import { WorldSubjectView } from "./subject-view";
import { toldIn } from "./told-in";
import type { WorldFunctions } from "./world-functions";
import { layerLabel, subjectDisplayName } from "./world-labels";
import styles from "./world-panel.module.css";

/**
 * One shared array, so that the fallback keeps its identity between renders. A new empty array
 * each time would make the memos that depend on subjects run again on every render.
 */
const NO_SUBJECTS: readonly WorldSubjectRow[] = [];
/**
 * Shared for the same reason: while there is no overview, newestFirst is not sorted again when the
 * episodes or the language change.
 */
const NO_ANCHORS: readonly WorldAnchorRow[] = [];
const LOADING_BARS = ["70%", "90%", "55%", "85%"];

/** What the story has settled about its people and things, and when. */
export function WorldStatePanel() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Only the path is selected, so other changes to the project do not redraw the panel.
  const projectPath = useAppStore((state) => state.currentProject?.path);
  if (projectPath) return <ProjectWorld projectPath={projectPath} t={t} />;
  return (
    <SidePanel aria-label={t("worldState.title")}>
      <WorldBlank icon="public" title={t("worldState.noProject")} />
    </SidePanel>
  );
}

function ProjectWorld({ projectPath, t }: { projectPath: string; t: Lookup }) {
  const overview = useAppStore((state) => state.worldOverview);
  const { view, selectedSubjectId } = useAppStore((state) => state.worldView);
  // The search text lives here because the head edits it and the picker filters by it. It also
  // outlasts a change of level, since this component stays mounted.
  const [search, setSearch] = useState("");
  useWorldLoads(projectPath);
  // Until an overview has arrived, the picker and the levels work with no subjects.
  const subjects = overview?.subjects ?? NO_SUBJECTS;
  return (
    <SidePanel aria-label={t("worldState.title")}>
      <PanelHead search={search} onSearch={setSearch} t={t} />
      {overview?.extracting && (
        <p className={styles.live}>
          <Dots label={t("worldState.extracting")} />
          {t("worldState.extracting")}
        </p>
      )}
      <SubjectPicker
        subjects={subjects}
        search={search}
        selectedId={view === "subject" ? selectedSubjectId : null}
        onEnterSubject={useAppStore.getState().goWorldSubject}
        t={t}
      />
      <div className={styles.level}>
        <Level projectPath={projectPath} subjects={subjects} t={t} />
      </div>
    </SidePanel>
  );
}

/** The store answers at once for what it holds already. */
function useWorldLoads(projectPath: string): void {
  const { view, viewT, selectedSubjectId } = useAppStore((state) => state.worldView);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another project has a world of its own
  useEffect(() => useAppStore.getState().loadWorldDataForView(), [projectPath]);
  // Moment 0 is a moment like the others, so viewT is compared with null; a plain truth test would
  // never load it.
  useEffect(() => {
    if (view === "slice" && viewT !== null) void useAppStore.getState().loadWorldSliceDetail(viewT);
  }, [view, viewT]);
  // Runs again when either the view or the subject changes, so returning to the subject view asks
  // the store again even for the same subject.
  useEffect(() => {
    if (view === "subject" && selectedSubjectId) void useAppStore.getState().loadWorldSubjectDetail(selectedSubjectId);
  }, [view, selectedSubjectId]);
}

interface PanelHeadProps {
  search: string;
  onSearch: (search: string) => void;
  t: Lookup;
}

function PanelHead({ search, onSearch, t }: PanelHeadProps) {
  const overview = useAppStore((state) => state.worldOverview);
  const isLoading = useAppStore((state) => state.worldOverviewLoading);
  // The three totals read 0 until the first overview is there.
  const totals = t("worldState.totalCounts", {
    subjects: formatCount(overview?.subjects.length ?? 0),
    patches: formatCount(overview?.patchTotal ?? 0),
    anchors: formatCount(overview?.anchors.length ?? 0),
  });
  return (
    <div className={styles.head}>
      <h2>{t("worldState.title")}</h2>
      <p title={totals}>{totals}</p>
      <IconButton
        icon="refresh"
        label={t("worldState.refresh")}
        disabled={isLoading}
        onClick={() => void useAppStore.getState().loadWorldOverview(true)}
      />
      <TextInput
        icon="search"
        aria-label={t("worldState.searchPlaceholder")}
        placeholder={t("worldState.searchPlaceholder")}
        value={search}
        onValueChange={onSearch}
      />
    </div>
  );
}

interface LevelProps {
  projectPath: string;
  subjects: readonly WorldSubjectRow[];
  t: Lookup;
}

/** The whole story, one moment of it, or one of its subjects. */
function Level({ projectPath, subjects, t }: LevelProps) {
  const overview = useAppStore((state) => state.worldOverview);
  const worldView = useAppStore((state) => state.worldView);
  const episodes = useAppStore((state) => state.creativeFields.episode_outlines);
  // Replaces each anchor's episode range by what toldIn makes of it with the current outlines and
  // language; an absent range stays as it is. The rows are copied by the spread, because they
  // belong to the store and must not be changed in place.
  const anchors = useMemo(
    () =>
      overview?.anchors.map(({ epRange, ...anchor }) => ({
        ...anchor,
        epRange: epRange && toldIn(epRange, episodes, t),
      })) ?? NO_ANCHORS,
    [overview, episodes, t],
  );
  // toSorted leaves anchors as they are: moments 3, 12, 7 become 12, 7, 3 in a new array. The
  // slice level takes the unsorted one, as it only looks up a single anchor.
  const newestFirst = useMemo(() => anchors.toSorted((a, b) => b.t - a.t), [anchors]);
  const freshT = useFreshMoment(anchors, projectPath);
  const functions = useWorldFunctions(subjects, t);

  // The returns stand below the hooks, which React needs in the same order on each render whatever
  // the view is.
  if (worldView.view === "slice") return <SliceLevel anchors={anchors} {...functions} />;
  if (worldView.view === "subject") return <SubjectLevel anchors={newestFirst} {...functions} />;
  return <OverviewLevel anchors={newestFirst} subjects={subjects} freshT={freshT} t={t} />;
}

/**
 * Gathers the callbacks that the slice and subject levels share. The object is rebuilt only when
 * the language, the subjects, the scene graph, the outlines or the chapters change, so its members
 * keep their identity across other renders.
 */
function useWorldFunctions(subjects: readonly WorldSubjectRow[], t: Lookup): WorldFunctions {
  const sceneGraph = useAppStore((state) => state.creativeFields.scene_graph);
  const episodeOutlines = useAppStore((state) => state.creativeFields.episode_outlines);
  const chapters = useAppStore((state) => state.novelChapters);
  // Built once per list of subjects, so that a name is found without a search through the list. A
  // subject without a name is entered under its id's remainder: "item:lamp" gives "lamp".
  const names = useMemo(
    () => new Map(subjects.map((subject) => [subject.id, subjectDisplayName(subject)])),
    [subjects],
  );
  return useMemo(
    () => ({
      t,
      // The call inside goes to the imported function, not to this property, and fills in the
      // current language.
      layerLabel: (key) => layerLabel(key, t),
      // An id that is not in the list gives undefined, and the caller chooses the fallback, as
      // SubjectLevel does with the id itself.
      resolveSubjectName: (subjectId) => names.get(subjectId),
      resolveSceneTitle: makeSceneTitleResolver(sceneGraph),
      resolveSceneChapter: makeSceneJumpResolver({ sceneGraph, episodeOutlines, chapters }),
      onEnterSubject: useAppStore.getState().goWorldSubject,
      // Only the chapter of the target is used. The promise is dropped on purpose, since the
      // caller expects no result.
      onJumpScene: ({ chapter }) => void openWriting(chapter),
    }),
    [t, names, sceneGraph, episodeOutlines, chapters],
  );
}

interface OverviewLevelProps {
  anchors: readonly WorldAnchorRow[];
  subjects: readonly WorldSubjectRow[];
  freshT: number | null;
  t: Lookup;
}

function OverviewLevel({ anchors, subjects, freshT, t }: OverviewLevelProps) {
  const overview = useAppStore((state) => state.worldOverview);
  const isLoading = useAppStore((state) => state.worldOverviewLoading);
  const error = useAppStore((state) => state.worldOverviewError);
  // Null both without an overview and for an overview that has no latest moment; the checks below
  // tell these cases apart.
  const latestT = overview?.latestT ?? null;
  // Must stay above the early returns, as it is a hook.
  const activeSubjects = useMemo(() => pickActiveSubjects(subjects, latestT), [subjects, latestT]);
  const { loadWorldOverview, goWorldSlice, goWorldSubject } = useAppStore.getState();
  // Loading and failure take the whole level only while there is no overview. During a refresh, or
  // after one that failed, the overview already held stays on screen.
  if (!overview && isLoading) return <WorldLoading widths={LOADING_BARS} t={t} />;
  if (!overview && error) return <WorldFailure error={error} onRetry={() => void loadWorldOverview(true)} t={t} />;
  // Reached too before the first load has begun. A latest moment of 0 is not empty and goes on to
  // the spine.
  if (latestT === null) {
    return (
      <WorldBlank icon="public" title={t("worldState.emptyTitle")}>
        <p>{t("worldState.emptyDescription")}</p>
      </WorldBlank>
    );
  }
  return (
    <MomentSpine
      anchors={anchors}
      activeSubjects={activeSubjects}
      freshT={freshT}
      onEnterSlice={goWorldSlice}
      onEnterSubject={goWorldSubject}
      t={t}
    />
  );
}

interface DeeperLevelProps extends WorldFunctions {
  anchors: readonly WorldAnchorRow[];
}

/**
 * The rest of the props is the set of shared functions, passed on whole. The t in the anchor
 * search below is an anchor's moment and hides nothing, as the translator travels inside that set.
 */
function SliceLevel({ anchors, ...functions }: DeeperLevelProps) {
  const { viewT, axisOn } = useAppStore((state) => state.worldView);
  const detail = useAppStore((state) => state.worldSliceDetail);
  // The moment that the held detail describes. With viewT at 12 and a detail still of 7, the view
  // gets null instead of the wrong moment's data.
  const detailT = useAppStore((state) => state.worldSliceDetailT);
  const error = useAppStore((state) => state.worldSliceDetailError);
  const { toggleWorldAxis, goWorldOverview, loadWorldSliceDetail } = useAppStore.getState();
  return (
    <WorldSliceView
      {...functions}
      viewT={viewT ?? 0}
      anchor={anchors.find(({ t }) => t === viewT) ?? null}
      detail={detailT === viewT ? detail : null}
      error={error}
      axisOn={axisOn}
      onToggleAxis={toggleWorldAxis}
      onBack={goWorldOverview}
      onRetry={() => viewT !== null && void loadWorldSliceDetail(viewT, true)}
    />
  );
}

/**
 * Shows the subject's id as its name when the list does not know it, for instance before the
 * overview has arrived.
 */
function SubjectLevel({ anchors, ...functions }: DeeperLevelProps) {
  const { selectedSubjectId, asOfT, pathFilter, axisOn } = useAppStore((state) => state.worldView);
  const detail = useAppStore((state) => state.worldSubjectDetail);
  // The subject that the held detail describes; while it differs from the selected one, the detail
  // is withheld.
  const detailId = useAppStore((state) => state.worldSubjectDetailSubjectId);
  const error = useAppStore((state) => state.worldSubjectDetailError);
  const store = useAppStore.getState();
  const subjectId = selectedSubjectId ?? "";
  return (
    <WorldSubjectView
      {...functions}
      subjectId={subjectId}
      subjectName={functions.resolveSubjectName(subjectId) ?? subjectId}
      detail={detailId === selectedSubjectId ? detail : null}
      error={error}
      asOfT={asOfT}
      pathFilter={pathFilter}
      axisOn={axisOn}
      anchors={anchors}
      onToggleAxis={store.toggleWorldAxis}
      onEnterSlice={store.goWorldSlice}
      onBack={store.goWorldOverview}
      onRetry={() => subjectId && void store.loadWorldSubjectDetail(subjectId, true)}
      onSetAsOf={store.setWorldAsOf}
      onSetPathFilter={store.setWorldPathFilter}
    />
  );
}
