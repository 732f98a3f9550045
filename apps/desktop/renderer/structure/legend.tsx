/*
 * Draws the key to the page's signs as a group that folds. The expanded flag lives in the app
 * store, so the button only asks the store to toggle it, and the new value decides between a
 * one-line summary and the full list. That list starts with colour swatches taken from the lines
 * of the current scene graph, then runs through two fixed tables, which share one drawing
 * function. The tables hold translation keys instead of words, so they can be built once and still
 * follow the chosen language.
 */
import { type CSSProperties, type ReactNode, useId } from "react";
import { Badge } from "../kit/badge";
import { Button } from "../kit/button";
import { classNames } from "../kit/class-names";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./legend.module.css";
import { lineHueClass } from "./line-colour";
import { useSceneGraph } from "./stored-structure";

/**
 * Further lines are only counted: with 8 lines the list shows 6 swatches and "+2", with exactly 6
 * no count.
 */
const LEGEND_MAX_LINE_SWATCHES = 6;

interface LegendItem {
  /**
   * Serves as the React key and as `data-legend-item`, so it must be unique within its table.
   */
  id: string;
  /**
   * Hidden from screen readers when drawn, so the texts have to carry the meaning alone.
   */
  mark?: ReactNode;
  /**
   * Like `texts`, a key below `structure`, not words to show.
   */
  caption?: string;
  /** Keys below `structure`. */
  texts: readonly string[];
}

/**
 * `CSSProperties` does not know custom properties such as `--tone`, hence the cast.
 */
const disc = (tone: string, text: string) => (
  <i className={styles.disc} style={{ "--tone": tone } as CSSProperties}>
    {text}
  </i>
);
/**
 * The tone is also the React key, because one item maps several tones to neighbouring bars; they
 * must differ.
 */
const bar = (tone: string) => <i key={tone} className={styles.bar} style={{ "--tone": tone } as CSSProperties} />;
const box = (mark: string) => <i className={styles.box} data-mark={mark} />;

/**
 * These elements are created once, when the module loads, and reused at every drawing, so they
 * cannot depend on props or state.
 */
const MARKS: readonly LegendItem[] = [
  { id: "role-glyph", texts: ["role.coreAnchor", "role.forkPoint", "role.normal", "role.secondaryAnchor"] },
  { id: "selected-ring", mark: box("ring"), texts: ["legend.selectedRing"] },
  { id: "ai-new", mark: disc("var(--success)", "✦"), texts: ["legend.aiNew"] },
  {
    id: "validation",
    mark: (
      <>
        <Badge tone="danger">2</Badge>
        <Badge tone="warning">2</Badge>
        <Badge>i</Badge>
      </>
    ),
    texts: ["legend.validation"],
  },
  {
    id: "emotion-bar",
    mark: ["var(--success)", "var(--warning)", "var(--danger)"].map(bar),
    texts: ["legend.emotionBar"],
  },
  { id: "displacement", mark: box("dashed"), texts: ["legend.displacement"] },
  { id: "reorder-ordinal", mark: disc("var(--work)", "7"), texts: ["legend.reorderOrdinal"] },
  { id: "visibility-opacity", mark: box("faded"), texts: ["legend.visibilityDim"] },
  { id: "pacing-heat", mark: bar("#e88c3c"), texts: ["legend.pacingHeat"] },
];

const NOTES: readonly LegendItem[] = [
  { id: "palette-note", texts: ["legend.paletteNote"] },
  { id: "assoc-anchor", caption: "legend.linkAnchorCaption", texts: ["legend.linkAnchor"] },
  { id: "causal-edge", caption: "legend.linkCausalCaption", texts: ["legend.linkCausal"] },
  { id: "cross-line", caption: "legend.linkCrossLineCaption", texts: ["legend.linkCrossLine"] },
  { id: "span-wide", caption: "legend.spanWideCaption", texts: ["legend.spanWide"] },
  { id: "stack-order", caption: "legend.stackOrderCaption", texts: ["legend.stackOrder"] },
  { id: "empty-slot", caption: "legend.emptySlotCaption", texts: ["legend.emptySlot"] },
];

/** What each mark of the page means. */
export function StructureLegend() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isExpanded = useAppStore((state) => state.legendExpanded);
  const toggle = useAppStore((state) => state.toggleLegendExpanded);
  // Ties the button's `aria-controls` to the list, which carries this id only while it is
  // expanded.
  const listId = useId();
  return (
    // biome-ignore lint/a11y/useSemanticElements: a legend is no form
    <div
      className={styles.legend}
      role="group"
      aria-label={t("structure.legend.label")}
      data-state={isExpanded ? "expanded" : "collapsed"}
    >
      <Button quiet small aria-expanded={isExpanded} aria-controls={listId} onClick={toggle}>
        {isExpanded ? `▾ ${t("structure.legend.collapse")}` : `▸ ${t("structure.legend.expand")}`}
      </Button>
      {isExpanded ? <LegendItems id={listId} /> : <p>{t("structure.legend.summary")}</p>}
    </div>
  );
}

function LegendItems({ id }: { id: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Without a scene graph there are no swatches and no count, but the heading and the fixed items
  // remain.
  const lines = useSceneGraph()?.lines ?? [];
  // The prop `id` names the whole list, so the item's own id is renamed here.
  const drawItem = ({ id: item, mark, caption, texts }: LegendItem, isNote: boolean) => (
    <li key={item} data-legend-item={item} data-note={isNote}>
      {mark && (
        <span aria-hidden="true" style={{ display: "contents" }}>
          {mark}
        </span>
      )}
      {caption && <b>{t(`structure.${caption}`)}</b>}
      {texts.map((text) => (
        <span key={text}>{t(`structure.${text}`)}</span>
      ))}
    </li>
  );
  return (
    <ul id={id} className={styles.items}>
      <li data-legend-item="line-hue">
        <b>{t("structure.legend.lineHue")}</b>
        {lines.slice(0, LEGEND_MAX_LINE_SWATCHES).map((line) => (
          <i
            key={line.id}
            className={classNames(styles.swatch, lineHueClass(line.id))}
            title={line.name}
            aria-hidden="true"
          />
        ))}
        {lines.length > LEGEND_MAX_LINE_SWATCHES && <span>+{lines.length - LEGEND_MAX_LINE_SWATCHES}</span>}
      </li>
      {MARKS.map((item) => drawItem(item, false))}
      {NOTES.map((item) => drawItem(item, true))}
    </ul>
  );
}
