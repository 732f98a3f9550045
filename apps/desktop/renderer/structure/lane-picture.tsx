import { memo } from "react";
import { classNames } from "../kit/class-names";
import styles from "./lane-picture.module.css";
import { lineHueClass } from "./line-colour";

/** What is drawn in one colour, as the path of an `svg`, by the name that `lane-picture.module.css` gives the colour. */
export type PicturePaths = ReadonlyMap<string, string>;

interface LanePictureProps {
  lineId: string;
  gridRow: number;
  paths: PicturePaths;
  isFaint?: boolean;
}

/**
 * All scenes of a line, as they look from so far away that nobody can read them. Thousands of elements would hold up the
 * window whenever the page scrolls or is zoomed.
 */
export const LanePicture = memo(function LanePicture({ lineId, gridRow, paths, isFaint }: LanePictureProps) {
  if (paths.size === 0) return null;
  return (
    <svg
      className={classNames(styles.picture, lineHueClass(lineId))}
      style={{ gridRow }}
      data-line-id={lineId}
      data-faint={isFaint}
      aria-hidden="true"
    >
      {[...paths].map(([colour, path]) => (
        <path key={colour} data-colour={colour} d={path} />
      ))}
    </svg>
  );
});

/** Joins what has the same colour. */
export function addToPicture(paths: Map<string, string>, colour: string, path: string): void {
  paths.set(colour, (paths.get(colour) ?? "") + path);
}
