/*
 * Checks that the colours in tokens.css keep enough contrast for text, in light and dark, on plain
 * ground and over a wallpaper. The stylesheet is read once as text and its tokens become pairs of
 * hex colours. Each check lays translucent colours over what is behind them, from the bottom up,
 * and compares the luminance of the resulting opaque colours.
 */
import { readFileSync } from "node:fs";
import { describe, expect, test } from "vitest";

type Rgb = [number, number, number];
type Tokens = Record<string, [light: string, dark: string]>;

/** The least contrast at which small text counts as readable. */
const READABLE = 4.5;
const SURFACES = ["desk", "paper", "sheet"];
const PENS = ["accent", "work", "success", "warning", "danger"];
const INKS = ["ink", "ink-soft", "ink-faint"];

const css = readFileSync(new URL("tokens.css", import.meta.url), "utf8");
/**
 * What stands before the wallpaper selector is the normal look. What follows it replaces tokens of
 * the same name further down, and the others keep their normal value.
 */
const [plain = "", wallpaper = ""] = css.split('[data-wallpaper="on"]');
const ON_SOLID = /--on-solid: (#\w+)/.exec(css)?.[1] ?? "";
const normal: Tokens = { ...readTokens(plain), "on-solid": [ON_SOLID, ON_SOLID] };
const overPicture: Tokens = { ...normal, ...readTokens(wallpaper) };
const [BLACK, WHITE]: Rgb[] = [
  [0, 0, 0],
  [1, 1, 1],
];

describe.each([
  ["in light", normal, 0, WHITE],
  ["in dark", normal, 1, BLACK],
  // The picture that leaves the least contrast
  ["in light over a black picture", overPicture, 0, BLACK],
  ["in dark over a white picture", overPicture, 1, WHITE],
] as const)("every text is readable %s", (_look, tokens, theme, behind) => {
  // A missing token gives a text that is no colour, so that over() throws with its name in the
  // message.
  const colour = (name: string) => tokens[name]?.[theme] ?? `no token ${name}`;
  const onto = (name: string, below: Rgb) => over(colour(name), below);
  const surfaces = SURFACES.map((name) => onto(name, behind!));

  test.each([...INKS, ...PENS])("%s", (name) => {
    const text = onto(name, BLACK!);
    const onChosen = name === "ink-faint" ? onto("ink-soft", BLACK!) : text; // rows say so themselves
    for (const surface of surfaces) {
      expect(contrast(text, surface)).toBeGreaterThanOrEqual(READABLE);
      expect(contrast(onChosen, onto("chosen", surface))).toBeGreaterThanOrEqual(READABLE);
      if (PENS.includes(name)) expect(contrast(text, onto(`${name}-wash`, surface))).toBeGreaterThanOrEqual(READABLE);
    }
  });

  test("on solid colours and changed words", () => {
    for (const [text, fill] of [
      ["sheet", "ink"],
      ["on-solid", "seal"],
      ["on-solid", "danger-solid"],
    ] as const) {
      expect(contrast(onto(text, BLACK!), onto(fill, BLACK!)), `${text} on ${fill}`).toBeGreaterThanOrEqual(READABLE);
    }
    for (const [word, row] of [
      ["added-word", "success-wash"],
      ["removed-word", "danger-wash"],
    ] as const) {
      // Built from the bottom up: picture, sheet, wash of the row, then the mark of the word.
      // Another order would give another colour wherever one is translucent.
      const changed = onto(word, onto(row, onto("sheet", behind!)));
      expect(contrast(onto("ink", BLACK!), changed), word).toBeGreaterThanOrEqual(READABLE);
    }
  });
});

test.each([
  ["light", 0, 0.58],
  ["dark", 1, 0.66],
] as const)("names of the twelve story lines are readable in %s", (_look, theme, lightness) => {
  const ink = over(normal.ink![theme], BLACK!);
  for (let place = 0; place < 12; place++) {
    // Hues lie 30 degrees apart and wrap at 360: place 0 has 218, place 5 has 368 - 360 = 8. Of
    // each, 40% is mixed with 60% ink.
    const name = hsl((218 + 30 * place) % 360, 0.45, lightness).map((part, at) => part * 0.4 + ink[at]! * 0.6) as Rgb;
    for (const surface of SURFACES) {
      expect(contrast(name, over(normal[surface]![theme], BLACK!)), `line ${place}`).toBeGreaterThanOrEqual(READABLE);
    }
  }
});

function hsl(hue: number, saturation: number, lightness: number): number[] {
  // The offsets give red, green and blue in turn. For hue 218 at lightness 0.58 the strength is
  // 0.45 * 0.42 = 0.189, so red falls to 0.391 and blue rises to 0.769.
  return [0, 8, 4].map((offset) => {
    const turn = (offset + hue / 30) % 12;
    const strength = saturation * Math.min(lightness, 1 - lightness);
    return lightness - strength * Math.max(-1, Math.min(turn - 3, 9 - turn, 1));
  });
}

function readTokens(text: string): Tokens {
  // Takes only tokens written as light-dark() with two hex colours; any other form is passed over.
  const found = text.matchAll(/--([\w-]+): light-dark\((#\w+), (#\w+)\)/g);
  return Object.fromEntries(Array.from(found, ([, name = "", light = "", dark = ""]) => [name, [light, dark]]));
}

function over(hex: string, below: Rgb): Rgb {
  if (!/^#(\w{6}|\w{8})$/.test(hex)) throw new Error(`Not a colour: ${hex}`);
  // Six digits leave the opacity at 1. With eight, #00000080 over white gives about 0.498 for each
  // part.
  const [red = 0, green = 0, blue = 0, opacity = 1] = (hex.match(/\w\w/g) ?? []).map(
    (part) => Number.parseInt(part, 16) / 255,
  );
  const mix = (top: number, bottom: number) => top * opacity + bottom * (1 - opacity);
  return [mix(red, below[0]), mix(green, below[1]), mix(blue, below[2])];
}

/** After WCAG, from 1 to 21. */
function contrast(a: Rgb, b: Rgb): number {
  // Sorted, so that the order of the arguments does not matter. White and black give 1.05 / 0.05 =
  // 21.
  const [dark = 0, light = 0] = [luminance(a), luminance(b)].sort((x, y) => x - y);
  return (light + 0.05) / (dark + 0.05);
}

function luminance(colour: Rgb): number {
  // Undoes the sRGB curve first, since the weights hold for linear light.
  const [red = 0, green = 0, blue = 0] = colour.map((c) => (c <= 0.04045 ? c / 12.92 : ((c + 0.055) / 1.055) ** 2.4));
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}
