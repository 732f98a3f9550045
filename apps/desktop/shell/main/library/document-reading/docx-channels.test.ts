/*
 * Exercises the Word channels from the side of a page: each test sends requests to an application
 * held in memory and compares the Markdown or HTML with exact text. The conversion program is
 * built once, while the home folder, the project folder and the application are new for each test.
 * Most tests write their own markup over the one Word file. Results go to a free name beside it,
 * so a test reads the path that the channel answers with.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import { wordFile } from "../../../../../../tests/support/document-files";

let home: string;
let folder: string;
let docx: string;
let textThread: BuiltProgram;
let application: ApplicationInMemory;
/**
 * Looks up `application` at each call, because `beforeEach` puts a new one there for every test.
 */
const ask: ApplicationInMemory["ask"] = (...request) => application.ask(...request);

beforeAll(async () => {
  textThread = await buildTextThread();
});
afterAll(() => textThread.remove());
beforeEach(async () => {
  // The temporary folder may be reached through a symbolic link, as on macOS; the resolved path
  // keeps the comparisons of paths exact.
  home = realpathSync(mkdtempSync(join(tmpdir(), "word-files-")));
  folder = join(home, "Documents", "Tessary", "雨夜");
  docx = join(home, "Documents", "Tessary", "报告.docx");
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    docx,
    wordFile([
      ["Heading1", "第一章"],
      ["", "雨停了。"],
    ]),
  );
  application = await startApplicationInMemory(home, { textThreadProgram: textThread.file });
});
afterEach(() => {
  application.quit();
  rmSync(home, { recursive: true });
});

it("imports a Word file under a free name", async () => {
  writeFileSync(join(folder, "报告.md"), "在");
  // Nothing has been picked yet, so the channel answers null before it converts anything.
  expect(await ask("project:import-docx", folder)).toBeNull();
  application.platform.author.picksFiles = [docx];
  // 报告.md is taken, so the next free name is 报告-1.md. The answer is the path within the project.
  expect(await ask("project:import-docx", folder)).toBe("/报告-1.md");
  expect(readFileSync(join(folder, "报告-1.md"), "utf8")).toBe("# 第一章\n\n雨停了。");
  // Only the last event is compared, since a slow conversion may have sent its notice before it.
  expect(application.platform.page.heard.at(-1)?.payload).toEqual({
    type: "file:changed",
    projectPath: folder,
    path: "/报告-1.md",
  });
});

it("converts a Word file in its place", async () => {
  expect(await ask("project:docx-to-html", docx)).toBe("<h1>第一章</h1><p>雨停了。</p>");
  // The Markdown lands beside the Word file, one folder above the project folder that is passed,
  // and the answer is the full path.
  expect(await ask("project:docx-to-markdown", docx, folder)).toBe(docx.replace(".docx", ".md"));
  writeFileSync(docx, "not a Word file");
  // A broken file gives the preview null instead of an error.
  expect(await ask("project:docx-to-html", docx)).toBeNull();
  expect(await ask("project:docx-to-markdown", join(folder, "a.txt"), folder)).toBeNull();
});

it("knows the headings that stand in a style of the author's own, also on a new page or on two lines", async () => {
  // Both pieces close the text element around them and open another, so that the break stands
  // between two texts of one run.
  const [pageBreak, lineBreak] = ['</w:t><w:br w:type="page"/><w:t>', "</w:t><w:br/><w:t>"];
  writeFileSync(
    docx,
    wordFile([
      ["Chapter", `${pageBreak}第二章${lineBreak}灯`],
      ["", "雪。"],
    ]),
  );
  const file = await ask("project:docx-to-markdown", docx, folder);
  // The page break at the edge of the heading is dropped, and the line break within it becomes a
  // space, as a Markdown heading must stay on one line.
  expect(readFileSync(file ?? "", "utf8")).toBe("# 第二章 灯\n\n雪。");
});

it("keeps as text what the author has typed like HTML", async () => {
  // Reading the XML takes away one layer of escapes: `&lt;b&gt;` is a typed `<b>`, and `&amp;lt;`
  // is a typed `&lt;`.
  const typed = "&lt;b&gt;灯&lt;/b&gt;写作 &amp;lt;b&amp;gt;，&lt;林晚&gt; 3 &lt; 5 &amp; 7";
  writeFileSync(docx, wordFile([["", `${typed}，灯\u00AD火`]]));
  const file = await ask("project:docx-to-markdown", docx, folder);
  // Only what Markdown could take for a tag or an entity gets a backslash. `<林晚>` and `3 < 5`
  // stay, because no Latin letter follows the sign, and the soft hyphen between 灯 and 火 is gone.
  expect(readFileSync(file ?? "", "utf8")).toBe("\\<b>灯\\</b>写作 \\&lt;b\\&gt;，<林晚> 3 < 5 & 7，灯火");
});

it("keeps emphasis, struck-out text and the blank lines between scenes", async () => {
  // Ends the current run and begins one with the given formatting; without a mark, the text is
  // plain again.
  const run = (text: string, mark = "") => `</w:t></w:r><w:r><w:rPr>${mark}</w:rPr><w:t>${text}`;
  const marked = `灯${run("灭", "<w:i/>")}${run("了")}${run("又亮", "<w:strike/>")}${run("。~~好~~")}`;
  const markdownOf = async (texts: string[]) => {
    writeFileSync(docx, wordFile(texts.map((text) => ["", text])));
    const file = await ask("project:docx-to-markdown", docx, folder);
    return readFileSync(file ?? "", "utf8");
  };
  expect(await markdownOf([marked])).toBe("灯*灭*了~~又亮~~。\\~\\~好~~");
  // Two of the six gaps between paragraphs hold empty ones, which is not more than half, so every
  // empty paragraph counts: one adds one line break, two add two. The empty one at the end leaves
  // nothing.
  expect(await markdownOf(["雨停了。", "他走了。", "", "第二天。", "", "", "雪。", "冷。", "静。", ""])).toBe(
    "雨停了。\n\n他走了。\n\n\n第二天。\n\n\n\n雪。\n\n冷。\n\n静。",
  );
  const pageBreak = '</w:t><w:br w:type="page"/><w:t>';
  // A break within a paragraph stays as a line break. The paragraph that holds only a break
  // becomes empty, and since that is the only gap, one empty paragraph passes for the usual
  // distance.
  expect(await markdownOf([`他走了。${pageBreak}第二章 雪`, pageBreak, "雪停了。"])).toBe(
    "他走了。  \n第二章 雪\n\n雪停了。",
  );
  // Two neighbouring paragraphs have the same border below, and a single ruling is expected after
  // the second.
  const ruled = '</w:t></w:r></w:p><w:p><w:pPr><w:pBdr><w:bottom w:val="single"/></w:pBdr></w:pPr><w:r><w:t>他睡了。';
  expect(await markdownOf([`他走了。${ruled}${ruled}`, "雪停了。"])).toBe(
    "他走了。\n\n他睡了。\n\n他睡了。\n\n---\n\n雪停了。",
  );
  // Goes into the value of the style attribute: it closes that element, adds a border and leaves
  // another attribute open for the quotation mark that follows.
  const styled = '"/><w:pBdr><w:bottom w:val="single"/></w:pBdr><w:jc w:val="left';
  writeFileSync(
    docx,
    wordFile([
      [`Heading1${styled}`, "第一章"],
      [`TextBody${styled}`, "他睡了。"],
      ["TextBody", "雪停了。"],
    ]),
  );
  const drawn = await ask("project:docx-to-markdown", docx, folder);
  // The border of the heading gives no ruling, the one of the paragraph does.
  expect(readFileSync(drawn ?? "", "utf8")).toBe("# 第一章\n\n他睡了。\n\n---\n\n雪停了。");
  writeFileSync(
    docx,
    wordFile([
      [`Heading1${styled}`, "第一章"],
      ["TextBody", "雪停了。"],
    ]),
  );
  expect(await ask("project:docx-to-html", docx)).toBe("<h1>第一章</h1><p>雪停了。</p>");
  const spaced = ["雨停了。", "", "他走了。", "", "", "第二天。", "", "* * *", "", "雪。"];
  // Here all four gaps hold an empty paragraph, so one of them is the usual distance and is taken
  // off each gap. Only the gap with two keeps a blank line.
  expect(await markdownOf(spaced)).toBe("雨停了。\n\n他走了。\n\n\n第二天。\n\n* * *\n\n雪。");
});

it("makes a paragraph of each row of a table, but keeps those in a frame", async () => {
  const paragraph = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`;
  // A slash parts the paragraphs of a cell, so `林晚//秋` has an empty one in the middle.
  const cell = (text: string) => `<w:tc>${text.split("/").map(paragraph).join("")}</w:tc>`;
  const row = (...cells: string[]) => `<w:tr>${cells.map(cell).join("")}</w:tr>`;
  const table = `</w:t></w:r></w:p><w:tbl>${row("姓名", "年龄")}${row("林晚//秋", "十七")}${row("雪。/灯。")}</w:tbl><w:p><w:r><w:t>`;
  writeFileSync(docx, wordFile([["", table]]));
  const file = await ask("project:docx-to-markdown", docx, folder);
  // Paragraphs of a cell are joined by a space where the row has several cells. A row with one
  // cell counts as a frame and keeps its paragraphs apart.
  expect(readFileSync(file ?? "", "utf8")).toBe("姓名 | 年龄\n\n林晚 秋 | 十七\n\n雪。\n\n灯。");
});

it("makes plain words of footnotes, and no letters of a picture", async () => {
  const drawing = "http://schemas.openxmlformats.org/drawingml/2006";
  const office = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
  // Any part of the file will do as one.
  const picture = `<w:drawing><wp:inline xmlns:wp="${drawing}/wordprocessingDrawing"><a:graphic xmlns:a="${drawing}/main"><a:graphicData><pic:pic xmlns:pic="${drawing}/picture"><pic:blipFill><a:blip xmlns:r="${office}" r:embed="r1"/></pic:blipFill></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing>`;
  const text = `雪落了一夜</w:t></w:r><w:r><w:footnoteReference w:id="1"/></w:r><w:r>${picture}<w:t>。`;
  writeFileSync(docx, wordFile([["", text]], ["一九二七年冬。"]));
  // The preview carries the picture within its HTML, which shows that the Markdown below leaves it
  // out by a rule of its own.
  expect(await ask("project:docx-to-html", docx)).toContain("data:");
  const file = await ask("project:docx-to-markdown", docx, folder);
  // The footnote mark loses its link but keeps its text, with the brackets escaped, and the arrow
  // back to the text is dropped.
  expect(readFileSync(file ?? "", "utf8")).toBe("雪落了一夜\\[1\\]。\n\n1.  一九二七年冬。");
});

it("brings nothing into a folder of which only the Word file is allowed", async () => {
  const elsewhere = join(home, "报告.docx");
  renameSync(docx, elsewhere);
  application.platform.author.picksFiles = [elsewhere];
  // Picking the file as a cover allows that file alone, so the request fails at the check of the
  // target, before anything is written.
  await ask("project:pick-cover-image");
  await expect(ask("project:docx-to-markdown", elsewhere, folder)).rejects.toThrow("Path outside allowed scope");
  expect(existsSync(join(home, "报告.md"))).toBe(false);
});

it("says so when a Word file asks for more than there is, and goes on", async () => {
  const huge = Buffer.from(wordFile([["", "雨"]]));
  const partInDirectory = huge.indexOf("PK\x01\x02");
  // The uncompressed size stands 24 bytes into an entry of the archive's directory. The 300 MB
  // claimed here exceed the limit of 256 MB, so the file is refused by its claim, without
  // unpacking.
  huge.writeUInt32LE(300 * 1024 * 1024, partInDirectory + 24);
  writeFileSync(docx, huge);
  await expect(ask("project:docx-to-markdown", docx, folder)).rejects.toThrow("这个 Word 文件太大，无法转换。");
  writeFileSync(docx, wordFile([["", "雨停了。"]]));
  expect(await ask("project:docx-to-html", docx)).toBe("<p>雨停了。</p>");
});
