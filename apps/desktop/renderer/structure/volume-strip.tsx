import type { OutlinePhase } from "@tessary/shared-contracts";
import { classNames } from "../kit/class-names";
import { placesOfChapters } from "./chapter-widths";
import { TIMELINE_GEOMETRY } from "./grid-geometry";
import { usePageLayout } from "./stored-structure";
import { bandColorClass, bandTitle, type VolumeBand } from "./volume-bands";
import styles from "./volume-strip.module.css";

interface VolumeBandStripProps {
  bands: readonly VolumeBand[];
  phases: readonly OutlinePhase[];
  unassignedText: string;
  cornerLabel: string;
}

/** The volumes over their chapters. */
export function VolumeBandStrip({ bands, phases, unassignedText, cornerLabel }: VolumeBandStripProps) {
  const placeOf = placesOfChapters(usePageLayout());
  return (
    <div className={styles.strip}>
      <span className={styles.corner}>{cornerLabel}</span>
      {bands.map((band) => {
        const title = bandTitle(band, unassignedText);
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
  bands: readonly VolumeBand[];
  phases: readonly OutlinePhase[];
  colOffsets: readonly number[];
}

/** Each volume's wash over its part of the grid. */
export function VolumeBandTint({ bands, phases, colOffsets }: VolumeBandTintProps) {
  return bands.map((band) => {
    const [left, right] = [colOffsets[band.fromCol], colOffsets[band.toCol + 1]];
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
