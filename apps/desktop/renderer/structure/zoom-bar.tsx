import { flushSync } from "react-dom";
import { Button } from "../kit/button";
import { classNames } from "../kit/class-names";
import { IconButton } from "../kit/icon-button";
import { Tooltip } from "../kit/tooltip";
import { useI18n } from "../locales/use-i18n";
import { CANVAS_ZOOM_DEFAULT, fitCanvasZoom, stepCanvasZoom, zoomFromWheel } from "../store/scene-graph/canvas-zoom";
import { useAppStore } from "../store/use-app-store";
import styles from "./zoom-bar.module.css";

/**
 * Reads the present zoom itself, so that quick clicks and turns of the wheel add up. What stands at `anchor` in the window,
 * or in the middle of the page, stays there.
 */
function changeZoom(page: HTMLElement | null, change: (zoom: number) => number, anchor?: { x: number; y: number }) {
  const { canvasZoom, setCanvasZoom } = useAppStore.getState();
  const canvas = page?.querySelector(".structure-canvas");
  if (!page || !canvas) return;
  const [view, before] = [page.getBoundingClientRect(), canvas.getBoundingClientRect()];
  const { x, y } = anchor ?? { x: view.left + view.width / 2, y: view.top + view.height / 2 };
  const { scrollLeft, scrollTop } = page;
  flushSync(() => setCanvasZoom(change(canvasZoom)));
  const growth = useAppStore.getState().canvasZoom / canvasZoom - 1;
  // Not by so much from where it is now: a smaller canvas can have moved the page.
  page.scrollTo(scrollLeft + (x - before.left) * growth, scrollTop + Math.max(0, y - before.top) * growth);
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
  let turning: { zoom: number; anchor: { x: number; y: number }; left: number; top: number } | undefined;
  let rest = 0;
  const canvas = () => page.querySelector<HTMLElement>(".structure-canvas");

  const settle = () => {
    clearTimeout(rest);
    const drawn = turning && canvas();
    if (!turning || !drawn) return;
    const { zoom, anchor, left, top } = turning;
    turning = undefined;
    drawn.style.transform = "";
    // A smaller picture can have moved the page.
    page.scrollTo(left, top);
    changeZoom(page, () => zoom, anchor);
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
        const { left, top } = drawn.getBoundingClientRect();
        turning = { zoom: canvasZoom, anchor: { x: clientX, y: clientY }, left: page.scrollLeft, top: page.scrollTop };
        drawn.style.transformOrigin = `${(clientX - left) / canvasZoom}px ${(clientY - top) / canvasZoom}px`;
      }
      turning.zoom = zoomFromWheel(turning.zoom, delta);
      drawn.style.transform = `scale(${turning.zoom / canvasZoom})`;
      clearTimeout(rest);
      rest = window.setTimeout(settle, WHEEL_REST);
    },
  };
}
