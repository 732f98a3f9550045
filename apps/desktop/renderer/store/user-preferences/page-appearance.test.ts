// @vitest-environment jsdom
import { expect, test } from "vitest";
import { injectImportedFonts } from "./fonts";
import { applyReadingFont } from "./page-appearance";

const readingFont = () => document.documentElement.style.getPropertyValue("--reading-font-family");

// The page hands back what it took: surrounding blanks go, a list that CSS can parse stays as it
// is, and a text that is refused comes back quoted, with the quote and the backslash inside it
// escaped.
test("a reading font that is no family name as it stands is put in quotes", () => {
  const applied = ["  SimSun, serif ", '"Microsoft YaHei", sans-serif', "方正 (粗)", "1942", 'a"b\\'].map((family) => {
    applyReadingFont(family, 0, 0);
    return readingFont();
  });
  expect(applied).toEqual(["SimSun, serif", '"Microsoft YaHei", sans-serif', '"方正 (粗)"', '"1942"', '"a\\"b\\\\"']);
  // Blanks trim to nothing, so the property set by the loop above has to be removed.
  applyReadingFont("  ", 500, 1.2);
  expect(readingFont()).toBe("");
});

test("the page has exactly the fonts of the last list", () => {
  const font = (family: string) => ({ family, dataUrl: "data:font/ttf;base64,AAEAAAAK" });
  // Left unescaped, the second name would end its string and its block, and add a style rule for
  // `*`.
  injectImportedFonts([font("旧"), font('"; } * { color: red')]);
  const { sheet } = document.querySelector("style")!;
  expect([...sheet!.cssRules].map((rule) => rule.constructor.name)).toEqual(["CSSFontFaceRule", "CSSFontFaceRule"]);
  injectImportedFonts([font("新")]);
  expect(document.querySelectorAll("style")).toHaveLength(1);
  expect(document.head.textContent).not.toContain("旧");
});
