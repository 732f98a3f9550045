/*
 * Sends the requests of a page to the application, run in memory over a temporary home folder, and
 * checks the answers together with what stands in project.yaml. Most tests first let
 * `project:ensure-document` begin a document and then send changes to it. The version in `meta`
 * tells how many changes were really written, and the bytes of the file tell when nothing was. The
 * application is started anew for each test and quits before its folder is removed.
 */
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ProjectMetaInput } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";

let home: string;
let folder: string;
let application: ApplicationInMemory;
/**
 * Looks up `application` at each call, since `beforeEach` puts a new one there.
 */
const ask: ApplicationInMemory["ask"] = (...request) => application.ask(...request);
const metaOf = async () => (await ask("project:load-document", folder))?.meta;

beforeEach(async () => {
  // The temporary folder may be reached through a symbolic link; the real path is needed where
  // answers and log entries are compared with `folder`.
  home = realpathSync(mkdtempSync(join(tmpdir(), "documents-")));
  folder = join(home, "Documents", "Tessary", "雨夜");
  mkdirSync(folder, { recursive: true });
  application = await startApplicationInMemory(home);
});
afterEach(() => {
  application.quit();
  rmSync(home, { recursive: true });
});

describe("what a page knows of a project", () => {
  it("begins the document of a new folder", async () => {
    const creativeBrief = { genre: "悬疑" };
    await ask("git:init", folder);
    expect(await ask("project:save-meta", folder, { creativeBrief, type: "script" })).toEqual({ ok: true });
    // The name and the raw requirement were not sent and come from the folder's name. One request
    // leads to version 2 here, while `project:ensure-document` alone leaves 1.
    expect(await ask("project:load-document", folder)).toMatchObject({
      meta: { name: "雨夜", type: "script", version: 2 },
      creative_brief: { genre: "悬疑", rawRequirement: "雨夜" },
    });
    expect(await ask("git:log", folder)).toMatchObject([{ message: "项目创建" }]);
  });

  it("changes only what it names", async () => {
    await ask("project:ensure-document", folder, {
      name: " 雨夜 ",
      coverImage: "封面.png",
      writingStyle: "冷",
      genre: "悬疑",
    });
    expect(await metaOf()).toMatchObject({ name: " 雨夜 ", version: 1 });
    const before = readFileSync(join(folder, "project.yaml"), "utf8");
    await ask("project:ensure-document", folder, { name: "别的" });
    expect(readFileSync(join(folder, "project.yaml"), "utf8")).toBe(before);

    // A blank name and an unknown type leave the former values, while null and an empty text
    // remove the cover and the genre. `constructor` is no field of the document and must leave no
    // trace.
    const change = { name: "  ", type: "诗", coverImage: null, genre: "", writing_style: "热", constructor: "x" };
    await ask("project:sync-meta", folder, change as ProjectMetaInput);
    const meta = await metaOf();
    expect(meta).toMatchObject({ name: " 雨夜 ", type: "novel", writing_style: "热", version: 2 });
    // `toMatchObject` overlooks additional keys, so only this list shows that cover, genre and
    // `constructor` are absent.
    expect(Object.keys(meta ?? {})).toEqual([
      "id",
      "name",
      "type",
      "writing_style",
      "version",
      "created_at",
      "updated_at",
    ]);
    expect(await ask("project:load-meta", folder)).toEqual({ ...meta, writingStyle: "热" });
  });

  it("finds the cover again in a project that has come from another computer", async () => {
    await ask("project:ensure-document", folder, { coverImage: "D:\\作品\\雨夜\\cover.png" });
    expect((await ask("project:load-meta", folder))?.coverImage).toBe("D:\\作品\\雨夜\\cover.png");
    writeFileSync(join(folder, "cover.png"), "");
    // Once a file of the same name lies in the project folder, its path is answered in place of
    // the one from the other computer.
    expect((await ask("project:load-meta", folder))?.coverImage).toBe(join(folder, "cover.png"));
  });

  it("is written in the order in which it was sent, whatever became of the changes before", async () => {
    await ask("project:ensure-document", folder, {});
    // All three are sent without waiting. The second fails because its genre is a number, and the
    // third names the same folder with a slash at its end. Version 3 is the first version and the
    // two changes that succeeded.
    const answers = await Promise.all([
      ask("project:sync-meta", folder, { genre: "一" }),
      ask("project:sync-meta", folder, { genre: 7 } as unknown as ProjectMetaInput),
      ask("project:sync-meta", `${folder}/`, { theme: "二" }),
    ]);
    expect(answers).toEqual([{ ok: true }, { ok: false, error: expect.stringContaining("genre") }, { ok: true }]);
    expect(await metaOf()).toMatchObject({ genre: "一", theme: "二", version: 3 });
    expect(application.entries.at(-1)).toMatchObject({ msg: "project:sync-meta failed", projectDir: folder });
  });

  it("stays in the allowed folders", async () => {
    // A folder outside the scope makes the request itself fail, instead of being answered with
    // `ok: false`.
    await expect(ask("project:save-meta", home, {})).rejects.toThrow(`Path outside allowed scope: ${home}`);
    await expect(ask("project:load-meta", home)).rejects.toThrow("Path outside allowed scope");
    expect(await ask("project:load-meta", folder)).toBeNull();
  });
});

it("takes the chapters of a page and keeps what it does not know", async () => {
  expect(await ask("project:sync-chapters-meta", folder, [])).toEqual({
    ok: false,
    error: "project document not found",
  });
  await ask("project:ensure-document", folder, {});
  const sections = [{ id: "s", sort_order: 0, content_file: "a.md" }];
  const chapter = (id: string, more = {}) => ({ id, title: id, sort_order: 0, ...more });
  await ask("project:sync-chapters-meta", folder, [chapter("一", { sections, summary: "雨" }), chapter("二")]);
  // The page's list decides which chapters there are and in what order: 二 is gone and 三 comes
  // first. What the page leaves out of 一, its sections and summary, is kept.
  await ask("project:sync-chapters-meta", folder, [chapter("三"), { id: "一", title: "改" }]);
  expect((await ask("project:load-document", folder))?.novel?.chapters).toEqual([
    chapter("三", { sections: [] }),
    chapter("一", { title: "改", sections, summary: "雨" }),
  ]);

  const before = readFileSync(join(folder, "project.yaml"), "utf8");
  // Both entries say nothing new, so the file is not even written with a higher version.
  expect(await ask("project:sync-chapters-meta", folder, [{ id: "三" }, chapter("一", { title: "改" })])).toEqual({
    ok: true,
  });
  expect(readFileSync(join(folder, "project.yaml"), "utf8")).toBe(before);
});

it("lists a folder as deep as it is asked to, within limits", async () => {
  mkdirSync(join(folder, "a/b/c/d/e/f/g/h/i"), { recursive: true });
  const depthOf = async (depth?: number) => {
    let entries = await ask("project:read-directory", folder, depth);
    let levels = 0;
    // Each folder holds just one other, so following the first entry is enough to count the
    // levels.
    for (; entries.length > 0; levels++) entries = entries[0]?.children ?? [];
    return levels;
  };
  // The folders go nine deep. Without a depth five levels are listed, 0 still gives one, and 20 is
  // cut to eight.
  expect([await depthOf(), await depthOf(0), await depthOf(20)]).toEqual([5, 1, 8]);
  expect(await ask("project:read-directory", join(folder, "没有"))).toEqual([]);
});
