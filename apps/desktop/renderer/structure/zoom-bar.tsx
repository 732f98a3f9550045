import { flushSync } from "react-dom";
import { Button } from "../kit/button";
import { classNames } from "../kit/class-names";
import { IconButton } from "../kit/icon-button";
import { Tooltip } from "../kit/tooltip";
import { useI18n } from "../locales/use-i18n";
import { CANVAS_ZOOM_DEFAULT, fitCanvasZoom, stepCanvasZoom, zoomFromWheel } from "../store/scene-graph/canvas-zoom";
import { useAppStore } from "../store/use-app-store";
import styles from "./zoom-bar.module.css";

/** What is to stay in its place while the zoom changes, and how the page showed it before. In pixels of the window. */
interface Standpoint {
  x: number;
  y: number;
  canvas: { left: number; top: number };
  scrolled: { left: number; top: number };
}

function standpointOf(page: HTMLElement, anchor?: { x: number; y: number }): Standpoint | undefined {
  const canvas = page.querySelector(".structure-canvas")?.getBoundingClientRect();
  if (!canvas) return undefined;
  const view = page.getBoundingClientRect();
  const { x, y } = anchor ?? { x: view.left + view.width / 2, y: view.top + view.height / 2 };
  return { x, y, canvas, scrolled: { left: page.scrollLeft, top: page.scrollTop } };
}

/** Reads the present zoom itself, so that quick clicks and turns of the wheel add up. */
function changeZoom(page: HTMLElement | null, change: (zoom: number) => number, from = page && standpointOf(page)) {
  if (!page || !from) return;
  const { canvasZoom, setCanvasZoom } = useAppStore.getState();
  flushSync(() => setCanvasZoom(change(canvasZoom)));
  const growth = useAppStore.getState().canvasZoom / canvasZoom - 1;
  const { x, y, canvas, scrolled } = from;
  // Not by so much from where it is now: a smaller canvas can have moved the page.
  page.scrollTo(scrolled.left + (x - canvas.left) * growth, scrolled.top + Math.max(0, y - canvas.top) * growth);
}

export function ZoomBar({ page }: { page: HTMLElement | null }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const zoom = useAppStore((state) => state.canvasZoom);
  const fitWidth = () =>
    page && changeZoom(page, (present) => fitCanvasZoom(present, page.clientWidth, page.scrollWidth));
  return (
    // biome-ignore lint/a11y/useSemanticElements: a bar of buttons is no fieldset
    <div className={classNames("structure-zoombar", styles.bar)} role="group" aria-label={t("structure.zoom.group")}>
      <IconButton
        icon="remove"
        label={t("structure.zoom.out")}
        onClick={() => changeZoom(page, (present) => stepCanvasZoom(present, -1))}
      />
      <Tooltip label={t("structure.zoom.reset")}>
        <Button
          quiet
          small
          className={styles.percent}
          aria-label={t("structure.zoom.reset")}
          onClick={() => changeZoom(page, () => CANVAS_ZOOM_DEFAULT)}
        >
          {Math.round(zoom * 100)}%
        </Button>
      </Tooltip>
      <IconButton
        icon="add"
        label={t("structure.zoom.in")}
        onClick={() => changeZoom(page, (present) => stepCanvasZoom(present, 1))}
      />
      <Tooltip label={t("structure.zoom.fitTitle")}>
        <Button quiet small onClick={fitWidth}>
          {t("structure.zoom.fit")}
        </Button>
      </Tooltip>
    </div>
  );
}

const PIXELS_PER_LINE = 16;
/** After so long without a turn, in milliseconds, the wheel has come to rest. */
const WHEEL_REST = 150;

/** With Ctrl the wheel zooms, with Shift it scrolls sideways. Returns what ends it. */
export function answerWheel(page: HTMLElement): () => void {
  const zooming = zoomAsPicture(page);
  const hearWheel = (event: WheelEvent) => {
    const delta = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? event.deltaY * PIXELS_PER_LINE : event.deltaY;
    if (event.ctrlKey) {
      event.preventDefault();
      zooming.turn(delta, event);
      return;
    }
    // Settling later would take this scroll back.
    zooming.settle();
    if (event.shiftKey && delta !== 0) {
      event.preventDefault();
      page.scrollLeft += delta;
    }
  };
  // React listens passively, and could not keep the window from scrolling.
  page.addEventListener("wheel", hearWheel, { passive: false });
  return () => {
    page.removeEventListener("wheel", hearWheel);
    zooming.leave();
  };
}

/**
 * While the wheel turns, the canvas is stretched like a picture, around the place where the turning began. To lay out all
 * its texts in a new size takes longer than the time between two turns, so that waits until the wheel rests.
 */
function zoomAsPicture(page: HTMLElement) {
  let turning: { zoom: number; from: Standpoint } | undefined;
  let rest = 0;
  const canvas = () => page.querySelector<HTMLElement>(".structure-canvas");

  const settle = () => {
    clearTimeout(rest);
    const drawn = turning && canvas();
    if (!turning || !drawn) return;
    const { zoom, from } = turning;
    turning = undefined;
    drawn.style.transform = "";
    changeZoom(page, () => zoom, from);
  };
  return {
    settle,
    /** The page has gone from the screen: only its zoom is left to keep. */
    leave() {
      clearTimeout(rest);
      if (turning) useAppStore.getState().setCanvasZoom(turning.zoom);
      turning = undefined;
    },
    turn(delta: number, { clientX, clientY }: WheelEvent) {
      const drawn = canvas();
      if (!drawn) return;
      const { canvasZoom } = useAppStore.getState();
      if (!turning) {
        const from = standpointOf(page, { x: clientX, y: clientY });
        if (!from) return;
        turning = { zoom: canvasZoom, from };
        const { left, top } = from.canvas;
        drawn.style.transformOrigin = `${(clientX - left) / canvasZoom}px ${(clientY - top) / canvasZoom}px`;
      }
      turning.zoom = zoomFromWheel(turning.zoom, delta);
      drawn.style.transform = `scale(${turning.zoom / canvasZoom})`;
      clearTimeout(rest);
      rest = window.setTimeout(settle, WHEEL_REST);
    },
  };
}
