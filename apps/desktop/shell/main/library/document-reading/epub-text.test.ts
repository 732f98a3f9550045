/*
 * Checks how books become text, on pages and archives built in memory. The first tests give single
 * pages to `epubHtmlToText`, the later ones whole books to `extractEpubText`. `epubFile` takes the
 * pages, which lie at `OEBPS/Text/0.xhtml` and onwards, and then files by name that add to the
 * book or replace its own, such as the package at `OPF`. Expected texts and notes are mostly
 * compared in full, so a change of wording in the notes shows up here.
 */
import { expect, it } from "vitest";
import { epubFile } from "../../../../../../tests/support/document-files";
import { extractEpubText } from "./epub-text";
import { epubHtmlToText } from "./xhtml-text";

const OPF = "OEBPS/content.opf";
/** "第一章 夜雨" */
const GBK_PAGE = Buffer.from("3c703eb5dad2bbd5c220d2b9d3ea3c2f703e", "hex");
/**
 * Holds exactly `length` characters that are not blank, so that averages and limits can be worked
 * out by hand.
 */
const page = (length: number) => `<p>${"雨".repeat(length)}</p>`;

// Some rows come in contrasts. `# a` is escaped because it would read as a heading, `#b` is not,
// having no space. A raised number becomes a note mark within a link, but stays a plain digit in
// m². A rule is kept between two paragraphs, and dropped behind a heading or at the end.
it.each([
  ["<p>a<br/>b</p><p>c</p>", "a\nb\n\nc"],
  ["<div><p>a</p></div>尾", "a\n\n尾"],
  ["<span>a</span><em>b</em>&nbsp;&amp;", "ab &"],
  ["<p>  a\n  b　</p><p> </p>", "a b"],
  ["<h2>第一章<br/>井底</h2><p>a</p>", "## 第一章 井底\n\na"],
  ["<p># a<br/>#b</p>", "\\# a\n#b"],
  ["<ruby>魑<rt>chī</rt>魅<rp>(</rp><rt>mèi</rt><rp>)</rp></ruby>二字", "魑魅（chīmèi）二字"],
  ['前221<a href="#n"><sup>1</sup></a>年，m<sup>2</sup>', "前221[1]年，m2"],
  ['雪<a class="footnote-ref" href="#fn1">1</a>停', "雪[1]停"],
  ['<li>注<a href="#r" role="doc-backlink">↩︎</a></li>', "注"],
  ['他怕<img src="a.png" alt="㛃"/>，<img alt="插图"/>extra&shy;ordi\u200bnary', "他怕㛃，extraordinary"],
  ['雪<span class="pagenum">[Pg 12]</span>停<a epub:type="pagebreak">xii</a>了<i class="pagebreak">。</i>', "雪停了。"],
  ["<h1>a</h1><hr/><p>b</p><hr/><p>c</p><hr/>", "# a\n\nb\n\n---\n\nc"],
  ["<table><tr><th>甲</th><td><p>乙</p></td></tr><tr><td>丙</td></tr></table>", "甲 | 乙\n\n丙"],
  ["<?php a > b ?><title/><p>c</p><script>x</script><!-- y --><svg><p>z</p></svg>", "c"],
])("turns %s into the text that a reader sees", (xhtml, text) => {
  // The title in the head must not turn up in the text of any row.
  expect(epubHtmlToText(`<!doctype html><html><head><title>t</title></head><body>${xhtml}</body></html>`)).toBe(text);
});

it("reads a page whose elements lie deeper than calls can go", () => {
  // A walk that calls itself for each of the 20,000 nested elements would exhaust the call stack.
  expect(epubHtmlToText(`${"<div>".repeat(20_000)}a`)).toBe("a");
});

it("reads the documents in the order of the book, wherever they lie, and tells what it left out", () => {
  // The first rootfile is a PDF and is passed over; the second has no media type and counts as the
  // package. Its address is decoded to `书/a.opf`, and the addresses in the manifest count from
  // that folder.
  const files = {
    "META-INF/container.xml":
      '<rootfile full-path="a.pdf" media-type="application/pdf"/><rootfile full-path="%E4%B9%A6/a.opf"/>',
    "书/a.opf": `<manifest>
      <item id="one" href="../Text/1%E7%AB%A0.xhtml" media-type="application/xhtml+xml"/>
      <item id="two" href="2.html" media-type="text/html"/>
      <item id="cover" href="c.jpg" media-type="image/jpeg"/><item id="odd" href="o"/>
      <item id="gone" href="gone.xhtml" media-type="text/html"/></manifest>
      <spine><itemref idref="cover"/><itemref idref="two" linear="no"/><itemref idref="odd"/><itemref idref="lost"/>
      <itemref idref="gone"/><itemref idref="one"/></spine>`,
    "Text/1章.xhtml": page(60),
    "书/2.html": page(41),
  };
  // The cover is skipped silently, `odd` gets a note for want of a type, and `lost` and `gone`
  // make the two missing ones. `two` is read although it is marked as not linear. The average is
  // (41 + 60) / 2 = 50.5.
  expect(extractEpubText(epubFile([], files))).toEqual({
    kind: "text",
    text: `${"雨".repeat(41)}\n\n${"雨".repeat(60)}`,
    documents: 2,
    avgCharsPerDoc: 50.5,
    notes: ["spine item odd media-type none skipped", "spine 有 2 项引用在 manifest 中缺失或文件不存在，已跳过。"],
  });
});

/**
 * The second list is no table of contents; if it were read, 雨 would become a heading as well.
 */
const nav = `<nav epub:type="toc"><ol><li><a href="0.xhtml">旧案</a><ol><li><a href="0.xhtml#a"><b>井底</b> 之夜</a></li></ol></li></ol></nav>
  <nav epub:type="landmarks"><ol><li><a href="0.xhtml">雨</a></li></ol></nav>`;
/**
 * The title of the whole book stands outside every `navPoint`, at depth 0, and is therefore no
 * entry.
 */
const ncx = `<ncx><docTitle><text>雨</text></docTitle><navMap><navPoint><navLabel><text>旧案</text></navLabel>
  <navPoint><navLabel><text>井底 之夜</text></navLabel></navPoint></navPoint></navMap></ncx>`;

it.each([
  ["nav", 'media-type="application/xhtml+xml" properties="scripted nav"', nav],
  ["NCX", 'media-type="application/x-dtbncx+xml"', ncx],
])("finds headings that only the table of contents shows: %s", (_, kind, contents) => {
  const opf = `<manifest><item id="toc" href="toc" ${kind}/><item id="a" href="Text/0.xhtml" media-type="text/html"/></manifest>
    <spine><itemref idref="a"/></spine>`;
  const book = epubFile(["<p>旧案</p><h3>井底 之夜</h3><p>雨</p>"], { [OPF]: opf, "OEBPS/toc": contents });
  // The contents decide the depth: 旧案 is a mere paragraph on its page and becomes `#`, while the
  // `h3` lies at depth 2 and becomes `##`.
  expect(extractEpubText(book).text).toBe("# 旧案\n\n## 井底 之夜\n\n雨");
});

it("takes a title from the contents where the page has a picture in its place", () => {
  const opf = `<manifest><item id="toc" href="toc" properties="nav"/><item id="a" href="Text/0.xhtml" media-type="text/html"/>
    <item id="b" href="Text/1.xhtml" media-type="text/html"/><item id="c" href="Text/2.xhtml" media-type="text/html"/></manifest>
    <spine><itemref idref="a"/><itemref idref="b"/><itemref idref="c"/></spine>`;
  const nav = `<nav epub:type="toc"><ol><li><a href="Text/0.xhtml#top">旧案</a></li><li><a href="Text/1.xhtml">灯火</a></li>
    <li><a href="Text/2.xhtml#later">归途</a></li></ol></nav>`;
  const pages = [
    '<img id="top"/><p>一</p><p>雨</p>',
    "<h2>第二章 灯火</h2><p>雪</p>",
    '<p>雪停了。</p><img id="later"/>',
  ];
  // The first page gets its title, as no text stands before `top`. The second has a heading
  // already. On the third, text comes before `later`, so 归途 is not put in front of it.
  expect(extractEpubText(epubFile(pages, { [OPF]: opf, "OEBPS/toc": nav })).text).toBe(
    "# 旧案\n\n一\n\n雨\n\n## 第二章 灯火\n\n雪\n\n雪停了。",
  );
});

it("finds files whose names are written in another way, and reads pages in another encoding", () => {
  // The three names differ from the archive in their own ways: one is stored with its percent
  // signs, one as unmarked UTF-8, one with a backslash and a small letter.
  const opf = `<opf:manifest><opf:item id="a" href="%E9%9B%A8.xhtml" media-type="text/html"/><opf:item id="b" href="雪.xhtml" media-type="text/html"/>
    <opf:item id="c" href="Gbk.xhtml" media-type="text/html"/></opf:manifest>
    <opf:spine><opf:itemref idref="a"/><opf:itemref idref="b"/><opf:itemref idref="c"/></opf:spine>`;
  // Turns each byte of the UTF-8 name into one character, the way a name looks when its encoding
  // is not declared.
  const unmarked = Buffer.from("OEBPS/雪.xhtml").toString("latin1");
  const files = {
    [OPF]: opf,
    "OEBPS/%E9%9B%A8.xhtml": "<p>雨</p>",
    [unmarked]: "<p>雪</p>",
    "OEBPS\\gbk.xhtml": GBK_PAGE,
  };
  expect(extractEpubText(epubFile([], files)).text).toBe("雨\n\n雪\n\n第一章 夜雨");
});

it("goes by the fuller one of two tables of contents", () => {
  const opf = `<manifest><item id="nav" href="nav" properties="nav"/><item id="ncx" href="ncx" media-type="application/x-dtbncx+xml"/>
    <item id="a" href="Text/0.xhtml" media-type="text/html"/></manifest><spine><itemref idref="a"/></spine>`;
  const nav = '<nav epub:type="landmarks"><ol><li><a>封面</a></li></ol></nav>';
  const ncx = "<navMap><navPoint><navLabel><text>旧案</text></navLabel></navPoint></navMap>";
  const book = epubFile(["<p>旧案</p><p>雨</p>"], { [OPF]: opf, "OEBPS/nav": nav, "OEBPS/ncx": ncx });
  // The `nav` file holds only landmarks and yields no entries, so the single entry of the NCX
  // wins.
  expect(extractEpubText(book).text).toBe("# 旧案\n\n雨");
});

it("takes a book of pictures for one", () => {
  const pages = [...Array(8).fill("<img/>"), page(150), page(150)];
  // Pages without text count too: 300 characters on 10 pages make 30 on average.
  expect(extractEpubText(epubFile(pages))).toMatchObject({ kind: "scanned", documents: 10, avgCharsPerDoc: 30 });
});

it("stops where a book grows too large, and never unpacks a document that says so itself", () => {
  const long = extractEpubText(epubFile([page(60), page(50), page(30)]), 100);
  // The second page takes the total from 60 to 110. It is kept whole, and the third is not read.
  expect([long.documents, long.notes]).toEqual([2, ["解压文本超过 100 字符上限，已截断至前 2 个文档。"]]);

  // A limit of 900 characters allows 3 × 900 = 2700 bytes for a page, and the blanks alone take
  // 3000.
  const bomb = extractEpubText(epubFile([page(60), " ".repeat(3000)]), 900);
  expect(bomb.text).toBe("雨".repeat(60));
  expect(bomb.notes).toEqual([
    expect.stringMatching(/^spine 文档 OEBPS\/Text\/1\.xhtml 声明解压 3\d{3} 字节超过 2700 字节防炸上限/),
    "解压文本超过 900 字符上限，已截断至前 1 个文档。",
  ]);
  const hugePackage = Buffer.from(epubFile([page(60)]));
  // Its size in the directory of the archive.
  hugePackage.writeUInt32LE(60_000_001, hugePackage.lastIndexOf(OPF) - 22);
  expect(() => extractEpubText(hugePackage)).toThrow("缺少 OPF 包文件");
});

const encrypted = (uri: string) => ({
  "META-INF/encryption.xml": `<encryption><enc:EncryptedData><enc:CipherData><enc:CipherReference URI="${uri}"/></enc:CipherData></enc:EncryptedData></encryption>`,
});

it("reads a book of which only the fonts are encrypted, or that was left a rights file", () => {
  const files = { ...encrypted("OEBPS/Fonts/a.otf"), "META-INF/rights.xml": "<rights/>" };
  // Neither sign is enough here: the list names no page, and the page still begins with `<`
  // despite the rights file.
  expect(extractEpubText(epubFile([page(60)], files)).text).toBe("雨".repeat(60));
});

// `%54ext` is `Text` once decoded, so the list does name the page. The second book has no list,
// but a rights file and a page that is no markup. `a%.opf` cannot be decoded and is looked for as
// it stands.
it.each<[problem: string, files: Record<string, string>]>([
  ["含加密清单（DRM 保护），无法本地解析", encrypted("OEBPS/%54ext/0.xhtml")],
  ["含加密清单（DRM 保护），无法本地解析", { "rights.xml": "", "OEBPS/Text/0.xhtml": "\u{fffd}\0" }],
  ["container.xml 未声明 OPF 包路径", { "META-INF/container.xml": "<rootfile/>" }],
  ["缺少 OPF 包文件（a%.opf）", { "META-INF/container.xml": '<rootfile full-path="a%.opf"/>' }],
  ["OPF spine 为空（无可读文档）", { [OPF]: "<spine/>" }],
  ["spine 无可读文本文档（引用全部缺失）", { [OPF]: '<spine><itemref idref="a"/></spine>' }],
  ["spine 无文本文档（xhtml/html）", { [OPF]: '<item id="a" href="a" media-type="image/png"/><itemref idref="a"/>' }],
])("refuses a book: %s", (problem, files) => {
  expect(() => extractEpubText(epubFile([page(60)], files))).toThrow(problem);
});

it("says what is wrong with a file that is no book", () => {
  // The words in the brackets come from the error underneath, so only the frame around them is
  // fixed.
  expect(() => extractEpubText(Buffer.from("no archive"))).toThrow(/^zip 结构损坏（.+）$/);
});
