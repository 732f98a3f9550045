/*
 * Checks `cleanWikitext` by pairs of wikitext and expected text, and by long hostile input that
 * must not hold it up.
 */
import { expect, it } from "vitest";
import { cleanWikitext } from "./clean-wikitext";

it("leaves out what a reader would not see", () => {
  // A comment that is never closed stays as it is. `<references />` begins like a `ref` tag but
  // must not be taken for one, or 乙 would vanish with the note.
  const cases: [wikitext: string, cleaned: string][] = [
    ["甲<!-- 一\n二 -->乙<!-- 开", "甲乙<!-- 开"],
    ['甲<ref name="a" />乙<REF>注\n释</Ref>丙', "甲乙丙"],
    ["甲<references />乙<ref>注</ref>丙", "甲<references />乙丙"],
    ['甲<div class="x">乙</div><div style="Display : none">藏</div>丙', '甲<div class="x">乙</div>丙'],
    ["{{模板}}\u3000 甲\t\r\n \n\n\n  乙 ", "{{模板}} 甲\n\n乙"],
  ];
  for (const [wikitext, cleaned] of cases) expect(cleanWikitext(wikitext)).toBe(cleaned);
});

it("ends with a text made to hold it up", () => {
  // Looking for an end from each beginning anew takes minutes here.
  for (const piece of ["<ref ", "<ref>", "<!--", "<div display", "<div display:none>"])
    expect(cleanWikitext(piece.repeat(400_000)).length).toBeGreaterThan(0);
});
