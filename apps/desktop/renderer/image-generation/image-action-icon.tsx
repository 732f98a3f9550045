/** Line glyphs on a grid of 24 × 24. */
const GLYPHS = {
  preview: "M2.5 12S6 5.5 12 5.5 21.5 12 21.5 12 18 18.5 12 18.5 2.5 12 2.5 12Z M12 9a3 3 0 1 0 0 6 3 3 0 0 0 0-6Z",
  edit: "M4 20l1-4.5L16.5 4l3.5 3.5L8.5 19 4 20Z M14 6.5l3.5 3.5",
  asset: "M4 5h16v14H4Z M4 16l4.5-4.5 3.5 3.5 3-3 5 5 M15.5 8.5h.01",
  check: "M5 12.5l4.5 4.5L19 7.5",
  copy: "M9 9h11v11H9Z M15 9V4H4v11h5",
  delete: "M4.5 7h15 M9.5 7V4.5h5V7 M6.5 7l1 13h9l1-13 M10.5 11v5.5 M13.5 11v5.5",
};

/**
 * Taken from the keys above, so a new glyph is at once a valid name, and a misspelt one fails to
 * compile.
 */
export type ImageAction = keyof typeof GLYPHS;

/**
 * Takes its colour from the surrounding text. Hidden from screen readers, so the control around it
 * must carry the label. On 16 pixels the stroke of 1.75 comes out at about 1.2.
 */
export function ImageActionIcon({ name }: { name: ImageAction }) {
  return (
    <svg
      viewBox="0 0 24 24"
      width="16"
      height="16"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.75"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden="true"
    >
      <path d={GLYPHS[name]} />
    </svg>
  );
}
