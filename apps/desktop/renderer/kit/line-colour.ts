import "./line-colour.css";

/**
 * The class that gives an element the colour of a story line, by its place in the palette (0 to 11): `--lane` for
 * surfaces and edges, `--lane-bar` for bars, `--lane-ink` for names.
 */
export function lineColour(place: number): string {
  return `lane-hue--c${place}`;
}
