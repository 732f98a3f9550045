/*
 * Checks which styles of a small stylesheet `headingStylesOf` takes for headings, and how deep.
 */
import { expect, it } from "vitest";
import { headingStylesOf } from "./word-styles";

it("knows the author's own styles for headings by what they stand on, or by their place in the outline", () => {
  const style = (id: string, name: string, rest = "", type = "paragraph") =>
    `<w:style w:type="${type}" w:styleId="${id}"><w:name w:val="${name}"/>${rest}</w:style>`;
  // The own level of "b" outweighs the one it would inherit. "c" comes to depth 10, beyond the
  // deepest heading, "d" falls out by its name, "e" and "f" lead to each other, and "g" is no
  // paragraph style.
  const xml = [
    style("1", "heading 1"),
    style("a", "章名", '<w:basedOn w:val="1"/>'),
    style("b", "节名", '<w:basedOn w:val="a"/><w:pPr><w:outlineLvl w:val="1"/></w:pPr>'),
    style("c", "题记", '<w:basedOn w:val="1"/><w:pPr><w:outlineLvl w:val="9"/></w:pPr>'),
    style("d", "Title", '<w:pPr><w:outlineLvl w:val="0"/></w:pPr>'),
    style("e", "甲", '<w:basedOn w:val="f"/>'),
    style("f", "乙", '<w:basedOn w:val="e"/>'),
    style("g", "字", '<w:basedOn w:val="1"/>', "character"),
  ].join("");
  expect(headingStylesOf(`<w:styles>${xml}</w:styles>`)).toEqual([
    { name: "heading 1", depth: 1 },
    { name: "章名", depth: 1 },
    { name: "节名", depth: 2 },
  ]);
});
