import { Button } from "../kit/button";
import { classNames } from "../kit/class-names";
import { IconButton } from "../kit/icon-button";
import { Tooltip } from "../kit/tooltip";
import { useI18n } from "../locales/use-i18n";
import { fitCanvasZoom, stepCanvasZoom, zoomFromWheel } from "../store/scene-graph/canvas-zoom";
import { useAppStore } from "../store/use-app-store";
import styles from "./zoom-bar.module.css";

/** Reads the present zoom itself, so that quick clicks and turns of the wheel add up. */
function changeZoom(change: (zoom: number) => number) {
  const { canvasZoom, setCanvasZoom } = useAppStore.getState();
  setCanvasZoom(change(canvasZoom));
}

export function ZoomBar({ page }: { page: HTMLElement | null }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const zoom = useAppStore((state) => state.canvasZoom);
  const resetCanvasZoom = useAppStore((state) => state.resetCanvasZoom);
  const fitWidth = () => page && changeZoom((present) => fitCanvasZoom(present, page.clientWidth, page.scrollWidth));
  return (
    // biome-ignore lint/a11y/useSemanticElements: a bar of buttons is no fieldset
    <div className={classNames("structure-zoombar", styles.bar)} role="group" aria-label={t("structure.zoom.group")}>
      <IconButton
        icon="remove"
        label={t("structure.zoom.out")}
        onClick={() => changeZoom((present) => stepCanvasZoom(present, -1))}
      />
      <Tooltip label={t("structure.zoom.reset")}>
        <Button quiet small className={styles.percent} aria-label={t("structure.zoom.reset")} onClick={resetCanvasZoom}>
          {Math.round(zoom * 100)}%
        </Button>
      </Tooltip>
      <IconButton
        icon="add"
        label={t("structure.zoom.in")}
        onClick={() => changeZoom((present) => stepCanvasZoom(present, 1))}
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
  if (event.ctrlKey) {
    event.preventDefault();
    changeZoom((present) => zoomFromWheel(present, delta));
  } else if (event.shiftKey && delta !== 0) {
    event.preventDefault();
    (event.currentTarget as HTMLElement).scrollLeft += delta;
  }
}
