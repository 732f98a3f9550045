/*
 * Runs the search job directly on small temporary folders and looks at the single answer that it
 * yields.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { searchFilesJob } from "./search-files-job";

it("says where the match lies, in the line of the file and in the line that is shown", async () => {
  const projectDir = mkdtempSync(join(tmpdir(), "search-"));
  writeFileSync(join(projectDir, "001.md"), "　　雨停了，灯还亮着。  \n雨");
  const search = async (query: string) => {
    // An empty `nameEnd` fits every file name.
    const answers = searchFilesJob.answers({ projectDir, query, nameEnd: "", maxResults: 1 });
    for await (const { results } of answers) return results[0];
  };
  // Two wide spaces lead the line: 灯 has index 6, so column 7, and 6 - 2 = 4 in the trimmed text.
  expect(await search("灯.")).toMatchObject({ column: 7, text: "雨停了，灯还亮着。", match: { start: 4, end: 6 } });
  // The match lies wholly in the trimmed margin, so both ends are held at 0.
  expect(await search("\\s+")).toMatchObject({ column: 1, match: { start: 0, end: 0 } });
  // The match runs through the trailing spaces to 13 - 2 = 11 and is cut to the 9 characters
  // shown.
  expect(await search("亮.*")).toMatchObject({ match: { start: 6, end: 9 } });
  rmSync(projectDir, { recursive: true });
});

it("finds in the order of the chapters", async () => {
  const projectDir = mkdtempSync(join(tmpdir(), "search-"));
  // A plain sort of strings would give 100, 10, 9.
  const names = ["第9章.md", "第10章.md", "第100章.md"];
  for (const name of names) writeFileSync(join(projectDir, name), "灯");
  for await (const { results } of searchFilesJob.answers({ projectDir, query: "灯", nameEnd: "", maxResults: 9 })) {
    expect(results.map(({ path }) => path)).toEqual(names);
  }
  rmSync(projectDir, { recursive: true });
});
