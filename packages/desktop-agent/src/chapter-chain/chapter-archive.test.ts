/*
 * Runs the archive on a real temporary folder, made anew before each test and removed after it.
 * Research goes through FS_ARCHIVE_IO into a folder named after its episode and is read back by
 * episode id, while drafts go into the same folder as numbered files. Some tests put files there
 * by hand, under the legacy folder name, damaged or with gaps in the numbers, to see what the
 * archive makes of them.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { archiveDirName, legacyArchiveDirName, writeDraftCheckpointArchive } from "../chapter-candidates/draft-archive";
import { type ArchivedResearchBrief, computeBriefHash, FS_ARCHIVE_IO } from "./chapter-archive";

let project: string;
beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), "novel-"));
});
afterEach(() => rmSync(project, { recursive: true, force: true }));

const folderOf = (name: string) => join(project, ".brimel", "chapter-archive", name);

const research: ArchivedResearchBrief = {
  episodeId: "第01章",
  briefHash: computeBriefHash({ goal: "下山" }),
  brief: { entries: [], issues: [], execution_plan: [], deviations: [], plan: "从雨夜写起" },
  verified: true,
  savedAt: "2030-01-01T00:00:00.000Z",
};

it("gives every episode a folder of its own", () => {
  expect(archiveDirName("a".repeat(70))).toMatch(/^a{64}-[0-9a-f]{8}$/);
  // The two dots, the slash and each Chinese character become an underscore, so no path separator
  // is left. Ids that fold to the same text are told apart by the eight hex digits, which the
  // legacy names lack.
  expect(archiveDirName("../第01章")).toMatch(/^____01_-[0-9a-f]{8}$/);
  expect(legacyArchiveDirName("上01")).toBe(legacyArchiveDirName("下01"));
  expect(archiveDirName("上01")).not.toBe(archiveDirName("下01"));
});

it("knows a chapter card by what it says", () => {
  const hash = computeBriefHash({ goal: "下山", scenes: ["a", "b"] });
  expect(hash).toMatch(/^sha256:[0-9a-f]{64}$/);
  // Neither the order of the members nor one that is undefined changes the hash, but the order
  // within an array does.
  expect(computeBriefHash({ scenes: ["a", "b"], ending: undefined, goal: "下山" })).toBe(hash);
  expect(computeBriefHash({ goal: "下山", scenes: ["b", "a"] })).not.toBe(hash);
});

it("reads back what it wrote, and what an older version wrote for the same episode", async () => {
  const { read, write } = FS_ARCHIVE_IO;
  expect(await read(project, research.episodeId)).toBeUndefined();
  const legacy = folderOf(legacyArchiveDirName(research.episodeId));
  mkdirSync(legacy, { recursive: true });
  writeFileSync(join(legacy, "research-brief.json"), JSON.stringify({ ...research, verified: false }));
  expect(await read(project, research.episodeId)).toEqual({ ...research, verified: false });
  // If this id folds into the same legacy folder as 第01章, the episodeId inside the record still
  // decides, and the other episode's research is not handed out.
  expect(await read(project, "第01节")).toBeUndefined();

  await write(project, research);
  // The legacy record is still there with verified false. The folder under the new name is asked
  // first, so the new record wins.
  expect(await read(project, research.episodeId)).toEqual(research);

  const file = join(folderOf(archiveDirName(research.episodeId)), "research-brief.json");
  // The legacy record has to go first: a damaged file counts as none, and the read would then fall
  // back to the old one.
  rmSync(legacy, { recursive: true });
  // The first is no JSON at all. The second is, but stringify leaves out savedAt, which the schema
  // requires.
  for (const damaged of ["{", JSON.stringify({ ...research, savedAt: undefined })]) {
    writeFileSync(file, damaged);
    expect(await read(project, research.episodeId)).toBeUndefined();
  }
});

it("keeps every draft under the next number", async () => {
  expect(await writeDraftCheckpointArchive(project, "e1", " \n")).toBeUndefined();
  expect(await writeDraftCheckpointArchive(project, "", "雨")).toBeUndefined();
  // A blank text or an empty episode id is turned down before any folder is made.
  expect(readdirSync(project)).toEqual([]);

  expect(await writeDraftCheckpointArchive(project, "e1", "雨")).toBe("draft-v1.md");
  const folder = folderOf(archiveDirName("e1"));
  // The next number follows the highest one by value: 10 counts above 2, gaps are not filled, and
  // the .bak file with 99 does not count. So the next is 11, not 3 or 100.
  for (const name of ["draft-v10.md", "draft-v99.md.bak", "draft-v2.md"]) writeFileSync(join(folder, name), "");
  expect(await writeDraftCheckpointArchive(project, "e1", "雪")).toBe("draft-v11.md");
  expect(readFileSync(join(folder, "draft-v11.md"), "utf8")).toBe("雪");
});

it("never brings a deleted project back", async () => {
  // The two writers differ here: a draft that cannot be kept gives undefined, while research that
  // cannot be kept rejects. Neither may create the project folder on its way to the archive.
  rmSync(project, { recursive: true });
  expect(await writeDraftCheckpointArchive(project, "e1", "雨")).toBeUndefined();
  await expect(FS_ARCHIVE_IO.write(project, research)).rejects.toThrow("项目文件夹已经不在原来的位置");
  expect(existsSync(project)).toBe(false);
});
