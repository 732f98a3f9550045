/*
 * Sends small Word files through `extractDocxText`, from the zipped bytes to the finished
 * Markdown. Many of the strings close the element or attribute that they are put into and open
 * another one at their end, which brings further markup into the paragraph.
 */
import { strToU8, unzipSync, zipSync } from "fflate";
import { expect, it } from "vitest";
import { wordFile } from "../../../../../../tests/support/document-files";
import { extractDocxText } from "./word-text";

it("reads headings that only their style shows, and footnotes", async () => {
  const reference = '</w:t></w:r><w:r><w:footnoteReference w:id="1"/></w:r><w:r><w:t>';
  const file = wordFile(
    [
      ["", "井底</w:t><w:tab/><w:t>12"],
      ["Heading1", "井底"],
      ["", `雪落了一夜${reference}。`],
      ["", "# 不是标题"],
    ],
    ["一九二七年冬。"],
  );
  // The tab before the page number has become "……", and the typed "#" gets a backslash so that it
  // does not read as a heading.
  expect(await extractDocxText(file)).toBe(
    "井底……12\n\n# 井底\n\n雪落了一夜[1]。\n\n\\# 不是标题\n\n[1]一九二七年冬。",
  );
});

it("keeps the words of tables, fields and readings, and headings without a style", async () => {
  const run = (text: string) => `<w:r><w:t>${text}</w:t></w:r>`;
  const inPlaceOfText = (xml: string) => `</w:t></w:r>${xml}<w:r><w:t>`;
  const ruby = `<w:r><w:ruby><w:rubyPr/><w:rt>${run("chī")}</w:rt><w:rubyBase>${run("魑")}</w:rubyBase></w:ruby></w:r>`;
  const row = (...cells: string[]) =>
    `<w:tr>${cells.map((cell) => `<w:tc><w:p>${run(cell)}</w:p></w:tc>`).join("")}</w:tr>`;
  const table = `</w:p><w:tbl>${row("姓名", "年龄")}${row("", "十七")}</w:tbl><w:p>`;
  const file = wordFile([
    ['"/><w:outlineLvl w:val="1', "旧案"],
    [
      "",
      `他怕${inPlaceOfText(ruby)}魅，${inPlaceOfText(`<w:fldSimple w:instr="DATE">${run("三月")}</w:fldSimple>`)}才来。`,
    ],
    ["", inPlaceOfText(table)],
  ]);
  // An empty cell still counts as one: its row is " | 十七" before the trim. The reading stands
  // before 魑 in the file, but behind it in the text.
  expect(await extractDocxText(file)).toBe("## 旧案\n\n他怕魑（chī）魅，三月才来。\n\n姓名 | 年龄\n\n| 十七");
});

it("reads a text with empty fields, and takes no prose for the heading that it was before a tracked change", async () => {
  // The former properties lie inside the present ones, so an outline level found in there must not
  // count.
  const formerly = '<w:pPrChange w:id="1"><w:pPr><w:outlineLvl w:val="0"/></w:pPr></w:pPrChange>';
  // The field has no content and a bare ">" in its attribute, where a pattern that ends a tag at
  // the first ">" would stop too early.
  const file = wordFile([
    [`"/>${formerly}<w:jc w:val="left`, "雪停了。"],
    ["", `天亮了。</w:t></w:r><w:fldSimple w:instr="IF a > b"/><w:r><w:t>`],
  ]);
  expect(await extractDocxText(file)).toBe("雪停了。\n\n天亮了。");
});

it("writes the numbers of chapters that Word counts by itself", async () => {
  const main = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";
  // Without a `w:start` the level begins at 1. The paragraph between the two headings is in no
  // list and leaves the count alone.
  const numbering = `<w:numbering xmlns:w="${main}"><w:abstractNum w:abstractNumId="0"><w:lvl w:ilvl="0"><w:numFmt w:val="chineseCounting"/><w:lvlText w:val="第%1章"/></w:lvl></w:abstractNum>
    <w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`;
  const counted = 'Heading1"/><w:numPr><w:ilvl w:val="0"/><w:numId w:val="1"/></w:numPr><w:jc w:val="left';
  const parts = unzipSync(
    wordFile([counted, "", counted].map((style, at) => [style, ["井底", "雪。", "灯火"][at] ?? ""])),
  );
  const file = zipSync({ ...parts, "word/numbering.xml": strToU8(numbering) });
  expect(await extractDocxText(file)).toBe("# 第一章 井底\n\n雪。\n\n# 第二章 灯火");
});
