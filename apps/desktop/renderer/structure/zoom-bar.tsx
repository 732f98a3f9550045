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
  flushSync(() => setCanvasZoom(change(canvasZoom)));
  const growth = useAppStore.getState().canvasZoom / canvasZoom - 1;
  page.scrollBy((x - before.left) * growth, Math.max(0, y - before.top) * growth);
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

/** With Ctrl the wheel zooms, with Shift it scrolls sideways. For a listener that may cancel what the window would do. */
export function answerWheel(event: WheelEvent): void {
  const delta = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? event.deltaY * PIXELS_PER_LINE : event.deltaY;
  const page = event.currentTarget as HTMLElement;
  if (event.ctrlKey) {
    event.preventDefault();
    changeZoom(page, (present) => zoomFromWheel(present, delta), event);
  } else if (event.shiftKey && delta !== 0) {
    event.preventDefault();
    page.scrollLeft += delta;
  }
}
