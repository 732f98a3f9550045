/*
 * Builds one novel in memory, writes it in six forms, imports them together and expects the same
 * chapters from each. The forms are three text encodings, a word-processor file, an e-book and a
 * printed PDF. A contents page, volume lines and one unique sentence are planted to show whether
 * headings are told apart and the text is kept. The expected result is the same value for all six,
 * so a difference points at the form that caused it.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { findBrowser } from "@tessary/desktop-host";
import { chromium } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { epubFile, wordFile } from "../support/document-files";

const TITLES = ["夜雨", "渡口", "更夫", "石板", "木哨", "山火", "入城", "大雪"];
/**
 * Stands in a single place, the seventh paragraph of the fifth chapter, so finding it shows that
 * the text in the middle of the book was read.
 */
const PHRASE = "老船工把木哨放在石板下面，一直到天明也不肯走。";
/** Of characters that all encodings have. */
const PARAGRAPH = "雪落了一夜，城中的人都不出去，只有更夫走在巷子口，手中的火光忽明忽暗，好似一只不肯回家的小鬼。";

/**
 * The numeral is picked by position: index 0 gives "第一章 夜雨". A ninth title would need a ninth
 * numeral.
 */
const headings = TITLES.map((title, at) => `第${"一二三四五六七八"[at]}章 ${title}`);
const chapters = headings.map((heading, at) => {
  const body = Array.from({ length: 12 }, (_, place) => (at === 4 && place === 6 ? PHRASE : PARAGRAPH));
  // Indexes 0 and 4 open a volume, as at / 4 gives 0 and 1; the other chapters have no volume
  // line.
  const volume = at % 4 === 0 ? [`第${"一二"[at / 4]}卷 山中`] : [];
  return { opening: [...volume, heading], body };
});
/**
 * Repeats the chapter headings ahead of the text, so an importer that takes these lines for
 * chapters would find too many.
 */
const contents = ["目次", ...headings];
const novel = [...contents, ...chapters.flatMap(({ opening, body }) => [...opening, ...body])].join("\n\n");

/** Only decoders are at hand: the bytes of a character are those that give it back. */
function encodeAs(encoding: string, text: string): Buffer {
  const decoder = new TextDecoder(encoding);
  const wanted = new Set(text);
  const bytesOf = new Map<string, number[]>();
  for (let first = 0x81; first < 0xff; first++) {
    for (let second = 0x40; second < 0xff; second++) {
      const character = decoder.decode(Uint8Array.of(first, second));
      if (wanted.has(character) && !bytesOf.has(character)) bytesOf.set(character, [first, second]);
    }
  }
  return Buffer.from(Array.from(text, (character) => bytesOf.get(character) ?? [character.charCodeAt(0)]).flat());
}

async function printed(): Promise<Buffer> {
  const browser = await chromium.launch({ executablePath: findBrowser(), args: ["--no-sandbox"] });
  try {
    const page = await browser.newPage();
    // The dot does not match a line break, so each non-empty line becomes a paragraph and the
    // blank lines fall away.
    await page.setContent(novel.replace(/.+/g, "<p>$&</p>"));
    // Without the await, the browser would be closed while the PDF is still being made.
    return await page.pdf({ format: "A5", margin: { top: "2cm", bottom: "2cm", left: "2cm", right: "2cm" } });
  } finally {
    await browser.close();
  }
}

test("a novel has the same chapters and the same words in whatever form it comes", { timeout: 120_000 }, async () => {
  const home = temporaryHome();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const application = await startBuiltApplication({ home });
  onTestFinished(application.kill);

  const toc = `<nav epub:type="toc"><ol>${headings.map((heading) => `<li><a href="x">${heading}</a></li>`).join("")}</ol></nav>`;
  // Each form hides something different. The UTF-16 text has no byte order mark, the contents
  // lines in the Word file have no heading style while volumes do, and the e-book's chapters are
  // plain paragraphs whose titles appear as such in its navigation.
  const files = {
    "gbk.txt": encodeAs("gbk", novel),
    "big5.txt": encodeAs("big5", novel),
    "utf16.txt": Buffer.from(novel, "utf16le"),
    "word.docx": wordFile([
      ...contents.map((line): [string, string] => ["", line]),
      ...chapters.flatMap(({ opening, body }): [string, string][] => [
        ...opening.map((line): [string, string] => ["Heading1", line]),
        ...body.map((line): [string, string] => ["", line]),
      ]),
    ]),
    "book.epub": epubFile([
      toc,
      ...chapters.map(({ opening, body }) => [...opening, ...body].map((line) => `<p>${line}</p>`).join("")),
    ]),
    "print.pdf": await printed(),
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(join(home, name), content);
  const absolutePaths = Object.keys(files).map((name) => join(home, name));
  // An empty list matches an empty list alone, so a single failed file ends the test here.
  expect(await application.ask("importMaterials", { scope: "global", absolutePaths })).toMatchObject({ failed: [] });

  const found: Record<string, unknown> = {};
  for (const { materialId, name } of await application.ask("listMaterials", { scope: "global" })) {
    const detail = await application.ask("getMaterial", { materialId });
    const text = readFileSync(detail?.derivedAbsPath ?? "", "utf8");
    found[name] = [detail?.material.chapters.map(({ title }) => title), text.includes(PHRASE)];
  }
  // The null is one untitled chapter ahead of the eight. Volume lines do not appear as titles of
  // their own.
  const whole = [[null, ...TITLES], true];
  expect(found).toEqual({ gbk: whole, big5: whole, utf16: whole, word: whole, book: whole, print: whole });
});
