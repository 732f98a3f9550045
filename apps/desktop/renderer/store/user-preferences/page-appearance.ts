import { acceptedFamily } from "./fonts";

// The style sheets follow these attributes and variables of the root element.

const root = () => (typeof document === "undefined" ? undefined : document.documentElement);

/** "system", "light" or "dark". */
export function applyTheme(theme: string): void {
  root()?.setAttribute("data-theme", theme);
}

/** The fonts of the interface are chosen by its language. */
export function applyLanguage(resolvedLocale: string): void {
  root()?.setAttribute("lang", resolvedLocale);
}

export function applyWallpaper(url: string): void {
  if (url) root()?.setAttribute("data-wallpaper", "on");
  else root()?.removeAttribute("data-wallpaper");
}

export function applyEditorLineHeight(value: number): void {
  root()?.style.setProperty("--editor-line-height", String(value));
}

export function applyParagraphIndent(on: boolean): void {
  root()?.style.setProperty("--editor-paragraph-indent", on ? "2em" : "0");
}

/** An empty family leaves the page its own font. */
export function applyReadingFont(family: string, weight: number, scale: number): void {
  const style = root()?.style;
  if (!style) return;
  const chosen = family.trim();
  if (chosen) style.setProperty("--reading-font-family", acceptedFamily(chosen));
  else style.removeProperty("--reading-font-family");
  style.setProperty("--reading-font-weight", String(weight || 400));
  style.setProperty("--reading-font-scale", String(scale || 1));
}
