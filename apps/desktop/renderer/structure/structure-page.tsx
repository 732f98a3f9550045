/*
 * Chooses between the empty state and the two-part structure page, and runs what belongs to the
 * page as a whole: zoom, wheel, line hover and the brief highlight of added scenes. The graph
 * decides whether there is anything to draw, and the layout derived from it sets the shared
 * columns and whether the work counts as large. The page element is held in state and handed to
 * the zoom bar, the minimap and the hooks that need it. Highlights go through the store: pending
 * ids become highlighted ids, and a timer or leaving the page clears them.
 */
import { type CSSProperties, type ReactNode, type Ref, useDeferredValue, useEffect, useMemo, useState } from "react";
import { Button } from "../kit/button";
import { classNames } from "../kit/class-names";
import { EmptyState } from "../kit/empty-state";
import { useI18n } from "../locales/use-i18n";
import { PageSkeleton } from "../shell/page-skeleton";
import { useAppStore } from "../store/use-app-store";
import { AssocLayer } from "./association-layer";
import { NarrativeTimelinePanel } from "./causal-timeline/timeline-panel";
import { chapterWidths } from "./chapter-widths";
import { sharedColumnTracks } from "./grid-geometry";
import { StructureLegend } from "./legend";
import { useLineHover } from "./line-hover";
import { PageMinimap } from "./minimap";
import { SceneEditPopover } from "./scene-popover/popover";
import { usePageLayout, useSceneGraph } from "./stored-structure";
import styles from "./structure-page.module.css";
import { isTooLargeToDraw, isUnreadableAt } from "./tracks-in-view";
import { ChapterWorkbench } from "./workbench/workbench";
import { answerWheel, ZoomBar } from "./zoom-bar";

/** How long scenes that the agent has added stand out. */
const HIGHLIGHT_TTL_MS = 3000;

/** The plan of the story, twice in one grid: above what leads to what, below what is read when. */
export function StructurePage() {
  // Called before the choice below, so that its effects and timer outlive a switch between the
  // empty state and the plan.
  useAddedScenes();
  const graph = useSceneGraph();
  // A line without scenes is enough: no nodes and one line make 1, and the plan is drawn.
  return graph && graph.nodes.length + graph.lines.length > 0 ? <Structure /> : <TimelineEmptyState />;
}

function Structure() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const layout = usePageLayout();
  // In a long work it lies far below what the page shows first.
  const isLarge = isTooLargeToDraw(layout);
  // A large work starts with false, and React then draws the lower half in a deferred render of
  // its own. A small one starts with true and has both halves at once.
  const showsWorkbench = useDeferredValue(true, !isLarge);
  // State and not a ref object: it is null in the first render, and setting it renders again, so
  // that everything given `page` receives the element.
  const [page, setPage] = useState<HTMLDivElement | null>(null);
  useLineHover(page);
  useWheel(page);
  const columns = useMemo(() => sharedColumnTracks(layout.chapterTrackCount, chapterWidths(layout)), [layout]);

  return (
    <ZoomedPage ref={setPage}>
      <ZoomBar page={page} />
      <PageMinimap page={page} />
      <StructureLegend />
      <ZoomedCanvas columns={columns} isLarge={isLarge}>
        <section className={classNames("structure-skeleton", styles.skeleton)} data-skeleton="causal">
          <h2 className={styles.title}>{t("structure.skeleton.causal")}</h2>
          <NarrativeTimelinePanel />
        </section>
        <section className={classNames("structure-skeleton", styles.skeleton)} data-skeleton="workbench">
          <h2 className={styles.title}>{t("structure.workbench.title")}</h2>
          {showsWorkbench && <ChapterWorkbench />}
        </section>
        <AssocLayer />
      </ZoomedCanvas>
      <SceneEditPopover />
    </ZoomedPage>
  );
}

// Another zoom changes these two elements, and draws nothing of what is in them.

function ZoomedPage({ ref, children }: { ref: Ref<HTMLDivElement>; children: ReactNode }) {
  // Zoom is read here and not in `Structure`. The children then remain the same elements, and
  // React passes over them when only the zoom changes.
  const zoom = useAppStore((state) => state.canvasZoom);
  return (
    <div
      ref={ref}
      className={classNames("structure-page", styles.page)}
      style={{ "--canvas-zoom": zoom } as CSSProperties}
    >
      {children}
    </div>
  );
}

interface ZoomedCanvasProps {
  columns: string;
  isLarge: boolean;
  children: ReactNode;
}

function ZoomedCanvas({ columns, isLarge, children }: ZoomedCanvasProps) {
  // The bar, the minimap and the legend are outside this element, so its `zoom` does not scale
  // them. A large work is marked unreadable at 0.25 but not at 0.3, a small one at no zoom.
  const zoom = useAppStore((state) => state.canvasZoom);
  return (
    <div
      className={classNames("structure-canvas", styles.canvas)}
      style={{ gridTemplateColumns: columns, zoom }}
      data-unreadable={isLarge && isUnreadableAt(zoom)}
    >
      {children}
    </div>
  );
}

function useWheel(page: HTMLElement | null) {
  useEffect(() => (page ? answerWheel(page) : undefined), [page]);
}

/** Scenes that the agent added since the page was last shown stand out for a moment. */
function useAddedScenes() {
  const added = useAppStore((state) => state.pendingStructureHighlight);
  const highlighted = useAppStore((state) => state.highlightNodeIds);
  useEffect(() => {
    const { consumePendingStructureHighlight, setHighlightNodeIds } = useAppStore.getState();
    // Without the check, a run with nothing pending would still write to the highlight.
    if (added.length > 0) setHighlightNodeIds([...consumePendingStructureHighlight()]);
  }, [added]);
  useEffect(() => {
    if (highlighted.length === 0) return;
    // Each new list starts the time again. If a second one arrives after 2000 ms, the first timer
    // is cancelled and the highlight ends at 5000 ms.
    const timer = setTimeout(clearHighlight, HIGHLIGHT_TTL_MS);
    return () => clearTimeout(timer);
  }, [highlighted]);
  // Runs as cleanup when the page goes. The timer is cancelled then too, so without this the ids
  // would stay highlighted in the store.
  useEffect(() => clearHighlight, []);
}

function clearHighlight() {
  // Read at the time of the call, because a timer or an unmount calls this long after the render.
  // An empty list is left alone, as a new empty array would count as a change.
  const { highlightNodeIds, setHighlightNodeIds } = useAppStore.getState();
  if (highlightNodeIds.length > 0) setHighlightNodeIds([]);
}

function TimelineEmptyState() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Until the document has been read, an empty graph does not mean an empty project, so the
  // skeleton is shown and not the invitation to begin.
  const isRead = useAppStore((state) => state.projectDocumentHydrated);
  if (!isRead) return <PageSkeleton />;
  return (
    <EmptyState
      title={t("structure.emptyTitle")}
      text={t("structure.emptyDesc")}
      actions={
        <Button primary icon="smart_toy" onClick={() => useAppStore.getState().turnToAgent()}>
          {t("structure.emptyCta")}
        </Button>
      }
    />
  );
}
