/*
 * Draws the library's sections as lines of fixed height: a heading for each section, then its
 * cards in rows. The width of the scroller gives the number of columns, `linesOf` cuts the
 * sections into lines accordingly, and `useLinesInView` picks from their heights the range to
 * draw, with padding in place of the rest. The store is read only for the picture addresses; the
 * assets come in through `sections`.
 */
import { type CSSProperties, useEffect, useMemo, useRef, useState } from "react";
import { type StoreApi, useStore } from "zustand";
import { useLinesInView } from "../kit/lines-in-view";
import type { Lookup } from "../locales/translate";
import { assetAddress } from "./asset-address";
import type { AssetLibrary } from "./asset-library";
import type { Asset, AssetSection } from "./asset-list";
import styles from "./assets-panel.module.css";

/** With the room around them. */
const HEADING_PX = 40;
/**
 * The same heights go to `useLinesInView` and into the style of the drawn lines; if the two
 * differed, the padding would not fit the lines it stands for.
 */
const CARD_LINE_PX = 176;
const CARD_WIDTH_PX = 150;

/**
 * Told apart by `"section" in line`: either a heading or a row of cards.
 */
type Line = { height: number } & ({ section: AssetSection } | { cards: Asset[] });

interface AssetGridProps {
  library: StoreApi<AssetLibrary>;
  sections: readonly AssetSection[];
  t: Lookup;
  onOpen: (asset: Asset) => void;
}

/** All pictures by their group. A library can hold thousands: only the lines in view are drawn. */
export function AssetGrid({ library, sections, t, onOpen }: AssetGridProps) {
  const scroller = useRef<HTMLDivElement>(null);
  const [columns, setColumns] = useState(1);
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => {
      // 700 px give floor(700 / 150) = 4 columns. Below 150 px it is still 1, since `linesOf`
      // divides by this number.
      setColumns(Math.max(1, Math.floor((entry?.contentRect.width ?? 0) / CARD_WIDTH_PX)));
    });
    if (scroller.current) observer.observe(scroller.current);
    return () => observer.disconnect();
  }, []);
  // Resizing within the same number of columns keeps the former lines and heights.
  const lines = useMemo(() => linesOf(sections, columns), [sections, columns]);
  const heights = useMemo(() => lines.map(({ height }) => height), [lines]);
  const { list, first, end, paddingBlock } = useLinesInView(lines.length, heights);
  const changes = useStore(library);

  return (
    <div ref={scroller} className={styles.scroller}>
      <div ref={list} style={{ "--columns": columns, paddingBlock } as CSSProperties}>
        {lines.slice(first, end).map((line) =>
          "section" in line ? (
            <h2 key={`in ${line.section.group}`} style={{ height: line.height }}>
              {line.section.group || t("assets.ungrouped")} <small>{line.section.assets.length}</small>
            </h2>
          ) : (
            <div key={line.cards[0]?.relativePath} className={styles.line} style={{ height: line.height }}>
              {line.cards.map((asset) => (
                <button
                  key={asset.relativePath}
                  type="button"
                  className={styles.asset}
                  title={asset.assetName}
                  onClick={() => onOpen(asset)}
                >
                  <img src={assetAddress(asset, changes)} alt={asset.assetName} loading="lazy" decoding="async" />
                  <span>{asset.assetName}</span>
                </button>
              ))}
            </div>
          ),
        )}
      </div>
    </div>
  );
}

/**
 * Each section begins a new row, so groups never share one. Seven assets in 3 columns give a
 * heading and ceil(7 / 3) = 3 rows, of 3, 3 and 1 cards: 40 + 3 × 176 = 568 px.
 */
const linesOf = (sections: readonly AssetSection[], columns: number): Line[] =>
  sections.flatMap((section) => [
    { section, height: HEADING_PX },
    ...Array.from({ length: Math.ceil(section.assets.length / columns) }, (_, line) => ({
      cards: section.assets.slice(line * columns, (line + 1) * columns),
      height: CARD_LINE_PX,
    })),
  ]);
