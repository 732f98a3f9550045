import { memo, type PointerEvent, useCallback, useDeferredValue, useEffect, useMemo, useRef, useState } from "react";
import { classNames } from "../kit/class-names";
import { useI18n } from "../locales/use-i18n";
import type { CausalCard } from "../store/scene-graph/workbench-layout";
import { useAppStore } from "../store/use-app-store";
import { nominalTimelineRegionWidth, sharedTrackCount } from "./grid-geometry";
import { lineHueClass } from "./line-colour";
import styles from "./minimap.module.css";
import {
  MINIMAP_TRACK_HEIGHT,
  minimapLanePaths,
  minimapLaneRow,
  minimapTrackWidth,
  minimapViewportBox,
  scrollLeftForMinimapX,
} from "./minimap-geometry";
import { usePageLayout, useSceneGraph, useVolumeBands } from "./stored-structure";
import { isTooLargeToDraw } from "./tracks-in-view";

/** Room for the strip's own edges, in pixels. */
const STRIP_MARGIN = 34;

/** The whole book in a strip. A press or drag on it leads there. */
export function PageMinimap({ page }: { page: HTMLElement | null }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const zoom = useAppStore((state) => state.canvasZoom);
  const layout = usePageLayout();
  const { chapterTrackCount } = layout;
  const columnCount = sharedTrackCount(chapterTrackCount);
  const { contentWidth, pageWidth } = usePageWidths(page, zoom, chapterTrackCount);
  // A long book is drawn narrower, or its end could not be reached.
  const trackWidth = Math.min(minimapTrackWidth(columnCount), Math.max(1, pageWidth - STRIP_MARGIN));

  // Nobody waits for them: the page comes first.
  const showsBlocks = useDeferredValue(true, false);
  const Blocks = isTooLargeToDraw(layout) ? BlocksByLane : BlockOfEachCard;

  const track = useRef<HTMLElement>(null);
  const isDragging = useRef(false);
  useEffect(() => {
    const stop = () => {
      isDragging.current = false;
    };
    window.addEventListener("pointerup", stop);
    window.addEventListener("pointercancel", stop);
    return () => {
      window.removeEventListener("pointerup", stop);
      window.removeEventListener("pointercancel", stop);
    };
  }, []);
  const seek = ({ clientX }: PointerEvent) => {
    if (!page || !track.current) return;
    const x = clientX - track.current.getBoundingClientRect().left;
    page.scrollLeft = Math.round(scrollLeftForMinimapX(x, trackWidth, contentWidth, page.clientWidth / zoom) * zoom);
  };

  return (
    <div className={classNames("timeline-minimap", styles.strip)} title={t("structure.minimap.title")}>
      <nav
        ref={track}
        className={styles.track}
        style={{ width: trackWidth }}
        aria-label={t("structure.minimap.label")}
        title={t("structure.minimap.seekHint")}
        data-minimap-track
        onPointerDown={(event) => {
          isDragging.current = true;
          capture(event);
          seek(event);
        }}
        onPointerMove={(event) => isDragging.current && seek(event)}
      >
        <Volumes columnCount={columnCount} />
        {showsBlocks && <Blocks columnCount={columnCount} />}
        <Viewport page={page} zoom={zoom} contentWidth={contentWidth} trackWidth={trackWidth} />
      </nav>
    </div>
  );
}

function capture({ currentTarget, pointerId }: PointerEvent) {
  try {
    currentTarget.setPointerCapture(pointerId);
  } catch {
    // The pointer has gone meanwhile; the window still hears it.
  }
}

/** In pixels: the content's as if unscaled, the page's as seen. */
function usePageWidths(page: HTMLElement | null, zoom: number, chapters: number) {
  const [measured, setMeasured] = useState(0);
  const [pageWidth, setPageWidth] = useState(Number.POSITIVE_INFINITY);
  useEffect(() => {
    const skeleton = page?.querySelector(".structure-skeleton");
    if (!page || !skeleton) return;
    const observer = new ResizeObserver(() => {
      const width = skeleton.getBoundingClientRect().width / zoom;
      setMeasured((known) => (Math.abs(known - width) < 0.5 ? known : width));
      setPageWidth(page.clientWidth);
    });
    observer.observe(skeleton);
    observer.observe(page);
    return () => observer.disconnect();
  }, [page, zoom]);
  return { contentWidth: measured || nominalTimelineRegionWidth(chapters), pageWidth };
}

/** A length on the track, which changes its width without drawing its blocks anew. */
const share = (columns: number, columnCount: number) => `${(columns / columnCount) * 100}%`;

function Volumes({ columnCount }: { columnCount: number }) {
  return useVolumeBands().map(({ fromCol }) => (
    <i key={fromCol} className={styles.volume} style={{ left: share(fromCol, columnCount) }} />
  ));
}

const BlockOfEachCard = memo(function BlockOfEachCard({ columnCount }: { columnCount: number }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { rows, causalSlots, causalPending, chapterTrackCount } = usePageLayout();
  const lines = useSceneGraph()?.lines;
  const nameOf = useMemo(() => new Map(lines?.map(({ id, name }) => [id, name])), [lines]);
  const laneOf = useMemo(() => new Map(rows.map(({ lineId }, lane) => [lineId, lane])), [rows]);
  const drawBlock = ({ nodeId, lineId, colValue, subIndex, title }: CausalCard) => (
    <i
      key={`${nodeId}|${lineId}|${subIndex}`}
      className={classNames(styles.block, lineHueClass(lineId))}
      style={{
        ...minimapLaneRow(laneOf.get(lineId) ?? 0, rows.length),
        left: share((colValue < 0 ? chapterTrackCount : colValue) + (subIndex > 0 ? 0.25 : 0), columnCount),
        width: share(0.75, columnCount),
      }}
      title={`${nameOf.get(lineId) ?? t("structure.lane.noLine")} · ${title || nodeId}`}
      data-mm-node={nodeId}
    />
  );
  // From the third card of a cell on, one lies on the other.
  return [...causalSlots.values(), ...causalPending.values()].flatMap((cards) => cards.slice(0, 2).map(drawBlock));
});

/** Thousands of elements would be slow at every step of scrolling and zooming, and each is narrower than a pixel. */
const BlocksByLane = memo(function BlocksByLane({ columnCount }: { columnCount: number }) {
  const layout = usePageLayout();
  const paths = useMemo(() => minimapLanePaths(layout), [layout]);
  return (
    <svg
      className={styles.lanes}
      viewBox={`0 0 ${columnCount} ${MINIMAP_TRACK_HEIGHT}`}
      preserveAspectRatio="none"
      aria-hidden="true"
    >
      {layout.rows.map(({ lineId }) => (
        <path key={lineId} className={lineHueClass(lineId)} d={paths.get(lineId)} />
      ))}
    </svg>
  );
});

interface ViewportProps {
  page: HTMLElement | null;
  zoom: number;
  contentWidth: number;
  trackWidth: number;
}

function Viewport({ page, zoom, contentWidth, trackWidth }: ViewportProps) {
  const [box, setBox] = useState({ left: 0, width: 0 });
  const update = useCallback(() => {
    if (page) setBox(minimapViewportBox(page.scrollLeft / zoom, page.clientWidth / zoom, contentWidth, trackWidth));
  }, [page, zoom, contentWidth, trackWidth]);
  useEffect(() => {
    // Once all others have measured and drawn: a change in between would make the page lay itself out again.
    let frame = 0;
    const updateSoon = () => {
      cancelAnimationFrame(frame);
      frame = requestAnimationFrame(update);
    };
    updateSoon();
    page?.addEventListener("scroll", updateSoon, { passive: true });
    return () => {
      cancelAnimationFrame(frame);
      page?.removeEventListener("scroll", updateSoon);
    };
  }, [page, update]);
  // To move it by its place would lay out all blocks anew.
  return <i className={styles.view} style={{ width: box.width, translate: box.left }} data-minimap-viewport />;
}
