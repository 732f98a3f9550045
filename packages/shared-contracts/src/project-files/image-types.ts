/** The pictures that pages may read as bytes. The first extension of a type is the one that new files get. */
const EXT_MIME = new Map([
  [".png", "image/png"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".gif", "image/gif"],
  [".webp", "image/webp"],
  [".bmp", "image/bmp"],
  [".svg", "image/svg+xml"],
  [".ico", "image/x-icon"],
]);

/** Nothing for an extension that pages may not read as bytes. */
export function mimeTypeFromExt(ext: string): string | undefined {
  return EXT_MIME.get(ext.toLowerCase());
}

/** A picture under the extension of another type would not be shown. */
export function extFromMimeType(mimeType: string | undefined): string {
  return [...EXT_MIME].find(([, type]) => type === mimeType)?.[0] ?? ".png";
}
