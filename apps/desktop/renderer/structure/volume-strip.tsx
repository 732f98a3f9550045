/*
 * Shows the volumes in two ways: as titled bands in a strip, and as a coloured wash over the grid.
 * Both take the bands that touch the columns in view and the same colour classes, so a volume
 * looks alike in both. The strip is placed by the chapter layout, the wash by measured pixel
 * offsets.
 */
import { classNames } from "../kit/class-names";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import { placesOfChapters } from "./chapter-widths";
import { TIMELINE_GEOMETRY } from "./grid-geometry";
import { useOutlinePhases, usePageLayout, useVolumeBands } from "./stored-structure";
import type { TrackRange } from "./tracks-in-view";
import { bandColorClass, bandTitle } from "./volume-bands";
import styles from "./volume-strip.module.css";

/** The volumes over their chapters. */
export function VolumeBandStrip({ columnsInView }: { columnsInView: TrackRange }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Bands come whole, not cut to the view: with columns 8 to 16 in view, one over chapters 0 to 30
  // still starts at 0.
  const bands = useVolumeBands(columnsInView);
  const phases = useOutlinePhases();
  const placeOf = placesOfChapters(usePageLayout());
  return (
    <div className={styles.strip}>
      <span className={styles.corner}>{t("structure.volumeBand.label")}</span>
      {bands.map((band) => {
        const title = bandTitle(band, t("structure.volumeBand.unassigned"));
        // The key is the first column because a volume can have several bands: chapters of A, A,
        // B, A give bands at 0, 2 and 3.
        return (
          <div
            key={band.fromCol}
            className={classNames(styles.band, bandColorClass(band, phases))}
            style={placeOf(band.fromCol, band.toCol)}
            title={title}
            data-band-phase={band.phaseId ?? "unassigned"}
          >
            <span>{title}</span>
          </div>
        );
      })}
    </div>
  );
}

interface VolumeBandTintProps {
  columnsInView: TrackRange;
  /**
   * Where each column begins, counted from the first chapter, and after them where the last one
   * ends.
   */
  colOffsets: readonly number[];
}

/** Each volume's wash over its part of the grid. */
export function VolumeBandTint({ columnsInView, colOffsets }: VolumeBandTintProps) {
  const phases = useOutlinePhases();
  return useVolumeBands(columnsInView).map((band) => {
    // `toCol` is included, so the right edge is the start of the next column. With offsets 0, 100,
    // 250, 400, a band over columns 1 and 2 runs from 100 to 400.
    const [left, right] = [colOffsets[band.fromCol], colOffsets[band.toCol + 1]];
    // Bands come from the episodes and can reach past the offsets given here; such a band gets no
    // wash.
    if (left === undefined || right === undefined || right <= left) return null;
    return (
      <div
        key={band.fromCol}
        className={classNames(styles.tint, bandColorClass(band, phases))}
        style={{ left: TIMELINE_GEOMETRY.laneLabelWidth + left, width: right - left }}
      />
    );
  });
}
