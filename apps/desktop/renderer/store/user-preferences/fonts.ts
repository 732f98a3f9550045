import type { ImportedFont } from "@tessary/shared-contracts";

/** Offered where `isFontInstalled(family)`. */
export const CHINESE_FONT_PRESETS = [
  { family: "Microsoft YaHei", value: '"Microsoft YaHei", sans-serif', label: "微软雅黑" },
  { family: "SimSun", value: "SimSun, serif", label: "宋体" },
  { family: "SimHei", value: "SimHei, sans-serif", label: "黑体" },
  { family: "KaiTi", value: "KaiTi, serif", label: "楷体" },
  { family: "FangSong", value: "FangSong, serif", label: "仿宋" },
  { family: "DengXian", value: "DengXian, sans-serif", label: "等线" },
  { family: "NSimSun", value: "NSimSun, serif", label: "新宋体" },
  { family: "LiSu", value: "LiSu, serif", label: "隶书" },
  { family: "YouYuan", value: "YouYuan, sans-serif", label: "幼圆" },
  { family: "STKaiti", value: "STKaiti, serif", label: "华文楷体" },
  { family: "STSong", value: "STSong, serif", label: "华文宋体" },
  { family: "STZhongsong", value: "STZhongsong, serif", label: "华文中宋" },
  { family: "STFangsong", value: "STFangsong, serif", label: "华文仿宋" },
] as const;

/** A text as CSS takes it, whatever it holds. */
export function quotedCss(text: string): string {
  const escaped = text.replace(/["\\]/g, "\\$&").replace(/[\n\r\f]/g, (end) => `\\${end.charCodeAt(0).toString(16)} `);
  return `"${escaped}"`;
}

/** Imported fonts are called after their file, and "書體 (粗)" or "1942" is no family name until it is quoted. */
export function acceptedFamily(family: string): string {
  const { style } = document.createElement("span");
  style.fontFamily = family;
  return style.fontFamily ? family : quotedCss(family);
}

const IMPORTED_FONTS_ID = "brimel-imported-fonts";

let injected: readonly ImportedFont[] = [];

/** Makes exactly these fonts available to the page, by their family names. */
export function injectImportedFonts(fonts: readonly ImportedFont[]): void {
  let style = document.getElementById(IMPORTED_FONTS_ID);
  if (style && sameFonts(fonts, injected)) return;
  if (!style) {
    style = document.createElement("style");
    style.id = IMPORTED_FONTS_ID;
    document.head.append(style);
  }
  style.textContent = fonts.map(fontFaceRule).join("\n");
  injected = fonts;
}

/** The address needs no escapes: it is Base64, and tens of megabytes long. */
function fontFaceRule({ family, dataUrl }: ImportedFont): string {
  return `@font-face { font-family: ${quotedCss(family)}; src: url("${dataUrl}"); font-display: swap; }`;
}

function sameFonts(fonts: readonly ImportedFont[], others: readonly ImportedFont[]): boolean {
  const same = (font: ImportedFont, index: number) =>
    font.family === others[index]?.family && font.dataUrl === others[index].dataUrl;
  return fonts.length === others.length && fonts.every(same);
}

/** With Latin letters, since every missing font leaves the Han characters to the same one. */
const CJK_PROBE = "永国体字汉illi";

/** A font that is there draws the probe in itself; a missing one leaves it to two different fonts. */
export function isFontInstalled(family: string): boolean {
  const context = typeof document === "undefined" ? null : document.createElement("canvas").getContext("2d");
  if (!context) return true;
  const widthBefore = (fallback: string) => {
    context.font = `40px ${quotedCss(family)}, ${fallback}`;
    return context.measureText(CJK_PROBE).width;
  };
  return Math.abs(widthBefore("monospace") - widthBefore("sans-serif")) < 0.5;
}
