/*
 * Checks the chapter list against a real temporary folder, made anew for each test, and the facts
 * on bare strings. One store of known texts serves all the reads of the first test, so the last
 * read also shows when a remembered text is read again.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, test } from "vitest";
import { textThreadsInPlace } from "../../../../../../tests/support/text-threads-in-place";
import { readChapters } from "./read-chapters";
import { createKnownTexts, factsOf, type TextFacts } from "./text-facts";

let project: string;
beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), "read-chapters-"));
});
afterEach(() => rmSync(project, { recursive: true }));

function write(path: string, text: string) {
  const file = join(project, path);
  mkdirSync(join(file, ".."), { recursive: true });
  writeFileSync(file, text);
  return file;
}

it("tells of the Markdown files right in the folder of chapters, also of one that cannot be read", async () => {
  const texts = createKnownTexts(textThreadsInPlace());
  expect(await readChapters(texts, project)).toEqual([]);
  const first = write("chapters/二.MD", "---\norder: 2\n---\n# 雨夜\n\n雨下了一夜。");
  // Each is left out for its own reason: a deeper folder, another ending, a leading dot, a
  // `chapters` folder that is not the project's own.
  for (const other of ["chapters/old/1.md", "chapters/plan.txt", "chapters/.a.md", "notes/chapters/x.md"]) {
    write(other, "别的");
  }
  // The link leads nowhere: it is listed, since it is no directory, but `statSync` throws on it.
  symlinkSync(join(project, "gone.md"), join(project, "chapters", "三.md"));
  const unread = { id: "三", fileName: "三.md", contentFile: "chapters/三.md", title: "三", explicitOrder: null };
  const read = { id: "二", fileName: "二.MD", contentFile: "chapters/二.MD", title: "雨夜", explicitOrder: 2 };
  // Names sort by code unit, so 三 (4E09) comes before 二 (4E8C).
  expect(await readChapters(texts, project)).toEqual([
    { ...unread, isUnread: true },
    { ...read, wordCount: 22 },
  ]);

  // Another text of the same length.
  writeFileSync(first, "---\norder: 3\n---\n# 晴天\n\n雨下了一夜。");
  // The size is the same, so only the time can tell that the remembered facts are out of date.
  utimesSync(first, 1, 1);
  expect((await readChapters(texts, project))[1]).toMatchObject({ title: "晴天", explicitOrder: 3 });
});

test.each<[string, TextFacts]>([
  ["---\norder: 7\ntitle: 旧\n---\n\n# 雨夜 ##\n\n雨下了一夜。", { title: "雨夜", order: 7, wordCount: 31 }],
  ["\uFEFF---\r\norder: 2\r\n---\r\n# C#\r\n", { title: "C#", order: 2, wordCount: 16 }],
  ["---\norder: -1\n order: 3\norder: 1.5\n---\n## 小节\n", { order: null, wordCount: 34 }],
  ["order: 3\n\n#无空格\n", { order: null, wordCount: 11 }],
  ["", { order: null }],
])("what %j says of itself", (text, facts) => {
  // `toEqual` passes over a `title` that is undefined. The byte order mark counts as white space,
  // hence 16.
  expect(factsOf(text)).toEqual(facts);
});
