import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { createAnsweredChannels } from "../../../../../../tests/support/answered-channels";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import {
  type MaterialLibrary,
  openMaterialLibrary,
  SHORT_NOVEL,
} from "../../../../../../tests/support/material-library";
import { createTextThreads, type TextThreads } from "../../ground/text-thread/text-threads";
import type { OnlinePage } from "../research/online-sources/fetch-online-page";
import { onlineFileNameFor } from "../research/online-sources/page-file-name";
import { registerMaterialIpc } from "./material-channels";

let program: BuiltProgram;
let textThreads: TextThreads;
let library: MaterialLibrary;
let request: (channel: string, input: unknown) => Promise<unknown>;
/** The text of every page. */
let pageText: string;

// Built once for all tests, which need no more than its file; each test opens its own library on
// the same threads.
beforeAll(async () => {
  program = await buildTextThread();
  textThreads = createTextThreads(program.file);
});
afterAll(() => program.remove());
beforeEach(() => {
  library = openMaterialLibrary(textThreads);
  pageText = "一篇很长的访谈。\n\n作者谈到他怎样写第一部小说。";
  const { channels, ask } = createAnsweredChannels();
  // The prefix is added here, so a test writes "list" for the channel "materials:list".
  request = (channel, input) => ask(`materials:${channel}`, input);
  const page = (url: string): OnlinePage => {
    // Put together at the moment of the fetch, so a test that changes pageText between two imports
    // gets a changed page at the same address.
    const content = `# 访谈\n\n${pageText}`;
    return {
      ok: true,
      content,
      truncated: false,
      originalChars: 60,
      title: "访谈",
      finalUrl: url,
      author: "甲",
      originDate: null,
    };
  };
  // The library supplies most needs. The path check put over it accepts everything, so a refusal
  // seen in a test comes from some other rule.
  registerMaterialIpc(channels, {
    ...library,
    allowedPaths: { assertSafePath: () => undefined },
    research: {
      // Echoes its arguments as title and snippet, which lets a test read what the handler passed
      // on.
      searchOnlineSourcesCore: async (query, limit) => [{ title: query, url: "", snippet: `${limit}`, source: "web" }],
      fetchOnlinePageAsMarkdown: async (url) => page(url),
    },
  });
});
afterEach(() => library.close());

const global = { scope: "global" };
const importFiles = (...absolutePaths: string[]) => request("import", { ...global, absolutePaths });
/**
 * The history has a folder for each path, with a file for each version kept. A path without
 * history gives an empty list instead of an error.
 */
const historyOf = (path: string) => {
  const folder = join(library.globalRoot, ".brimel/history", path);
  return existsSync(folder) ? readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8")) : [];
};

it("imports what it may, and says of each other file why not", async () => {
  const file = (name: string, text = SHORT_NOVEL) => library.write(join(library.home, "下载"), name, text);
  const large = file("大.txt");
  // Lengthens the file to 52,428,801 bytes without writing them out, one byte more than 50 MiB.
  truncateSync(large, 50 * 1024 * 1024 + 1);
  const secret = library.write(library.home, ".ssh/id.txt", "secret");
  const link = join(library.home, "下载", "link.txt");
  // The link has a harmless name and place, but its target lies in .ssh. The expected "sensitive"
  // shows that the target is judged, not the link.
  symlinkSync(secret, link);
  mkdirSync(join(library.home, "下载", "folder.txt"));

  // The order matters: a.TXT comes first and takes the stem, so A.md, which differs in case and
  // extension alone, is the one refused.
  const names = ["a.TXT", "A.md", ".x.txt", "图.jpg"];
  const paths = [
    ...names.map((name) => file(name)),
    large,
    link,
    join(library.home, "下载", "folder.txt"),
    "/gone.txt",
    file("空.txt", " "),
  ];
  // Each of the nine paths turns up in exactly one list: one imported, seven rejected, one failed.
  // The blank file differs from the rejected ones in that it was copied and registered before
  // reading it failed, so it has a relPath here and a row in the list below.
  expect(await importFiles(...paths)).toEqual({
    ok: true,
    imported: [{ name: "a.TXT", relPath: "a.TXT", materialId: expect.any(String), outcome: "registered" }],
    rejected: [
      { name: "A.md", kind: "stem-conflict" },
      { name: ".x.txt", kind: "unsupported-format" },
      { name: "图.jpg", kind: "unsupported-format" },
      { name: "大.txt", kind: "too-large" },
      { name: "link.txt", kind: "sensitive" },
      { name: "folder.txt", kind: "unsupported-format" },
      { name: "gone.txt", kind: "missing" },
    ],
    failed: [
      { name: "空.txt", relPath: "空.txt", reason: "摄取失败：empty", error: expect.anything(), isTriedAgain: false },
    ],
  });
  // Nine paths lead to a single event, since the array must match in length.
  expect(library.events).toMatchObject([{ reason: "imported", projectId: null }]);
  expect(await request("list", global)).toMatchObject([
    { name: "a", chapterCount: 3, status: "ready" },
    { name: "空", status: "failed" },
  ]);
});

it("lists lectures as a reader counts them", async () => {
  await importFiles(
    ...["第10讲.txt", "第9讲.txt"].map((name) => library.write(join(library.home, "下载"), name, "先压后扬。")),
  );
  // Compared character by character, 第10讲 would come first, as "1" is below "9". It was also
  // imported first, so neither that nor the order of import can give this result.
  expect(await request("list", global)).toMatchObject([{ name: "第9讲" }, { name: "第10讲" }]);
});

it("names the materials of every project", async () => {
  const { projectId } = library.addProject("雨夜");
  const lecture = library.write(library.home, "讲义.txt", "先压后扬。");
  await importFiles(lecture);
  await request("import", { scope: "project", projectId, absolutePaths: [lecture] });
  // One file imported into the shared lane and into a project counts as two materials, and this
  // request covers both without being given a scope.
  expect(Object.values((await request("names", undefined)) as object)).toEqual(["讲义", "讲义"]);
});

it("never follows links out of a project", async () => {
  const { projectDir, projectId } = library.addProject("收到的项目");
  const diary = library.write(join(library.home, "私人"), "日记.txt", SHORT_NOVEL);
  // The whole materials folder of the project is a link, so the project gets no lane: nothing
  // behind the link is registered, and an import is answered as if the project were unknown.
  symlinkSync(dirname(diary), join(projectDir, "materials"));
  const project = { scope: "project", projectId };
  expect(await library.materialIndexer.backfillProjectMaterials(projectDir)).toMatchObject({ registered: 0 });
  const absolutePaths = [library.write(library.home, "a.txt", SHORT_NOVEL)];
  expect(await request("import", { ...project, absolutePaths })).toMatchObject({ error: "unregistered" });

  mkdirSync(library.globalRoot, { recursive: true });
  // Here the root is a real folder and just "online" in it is a link. The lane is therefore found,
  // and the import has to fail later, when the page is to be stored.
  symlinkSync(dirname(diary), join(library.globalRoot, "online"));
  const page = { ...global, url: "https://example.org/a", category: "other" };
  expect(await request("import-online", page)).toMatchObject({ ok: false, error: "ingest-failed" });
  // Neither import has left a file in the folder to which the links lead.
  expect(readdirSync(dirname(diary))).toEqual(["日记.txt"]);
});

it("leaves a project where its author has moved it during an import", async () => {
  const { projectDir, projectId } = library.addProject("雨夜");
  const files = ["a.txt", "b.txt"].map((name) => library.write(library.home, name, SHORT_NOVEL));
  const moved = `${projectDir} 旧稿`;
  vi.spyOn(library.events, "push").mockImplementationOnce(() => {
    renameSync(projectDir, moved);
    return 1;
  });
  expect(await request("import", { scope: "project", projectId, absolutePaths: files })).toMatchObject({
    imported: [{ name: "a.txt" }],
    failed: [{ name: "b.txt" }],
  });
  // The import of b.txt must fail rather than create the old folder anew, which would leave the
  // author with two projects.
  expect(existsSync(projectDir)).toBe(false);
  expect(existsSync(join(moved, "materials/a.txt"))).toBe(true);
});

it("gives each import a derived text of its own", async () => {
  // The names are 81 characters long, 243 bytes in UTF-8, and differ in the last character alone.
  // If derived names were cut short without anything to tell them apart, these two would share one
  // text.
  const long = "很长的书名".repeat(16);
  const [one, other] = ["上", "下"].map((part) =>
    library.write(library.home, `${long}${part}.txt`, `${part}部的正文。`),
  );
  await importFiles(one ?? "", other ?? "");
  const same = library.write(join(library.home, "下载"), "a.txt", "甲");
  // This file was never imported, yet it occupies the stem "a-1" although its extension differs.
  // The next version of a.txt therefore becomes a-2.txt.
  library.write(library.globalRoot, "a-1.md", "乙");
  expect(await importFiles(same)).toMatchObject({ imported: [{ relPath: "a.txt" }] });
  // Chosen once more, it is the same material. Another version of it is not.
  expect(await importFiles(same)).toMatchObject({ imported: [{ relPath: "a.txt", outcome: "reused" }] });
  writeFileSync(same, "丙");
  // The first round stores the changed text under a new name. The second finds that copy again and
  // must not go on to a-3.txt.
  for (const outcome of ["registered", "reused"]) {
    expect(await importFiles(same)).toMatchObject({ imported: [{ relPath: "a-2.txt", outcome }] });
  }
  const texts = readdirSync(join(library.globalRoot, ".derived"));
  // Two for the long names, one for a.txt and one for a-2.txt. Reused imports add none.
  expect(texts).toHaveLength(4);
  const twice = library.write(library.home, "b.txt", "丁");
  // Both imports are under way at once. They must agree on b.txt, where a check for a free name
  // without a queue could give one of them b-1.txt.
  expect(await Promise.all([importFiles(twice), importFiles(twice)])).toMatchObject([
    { imported: [{ relPath: "b.txt" }] },
    { imported: [{ relPath: "b.txt" }] },
  ]);
});

it("keeps both files of a deleted material in the history", async () => {
  // About 6 MB in UTF-8, as each of the two million added characters takes three bytes, so a long
  // source must also reach the history whole.
  const text = `${SHORT_NOVEL}${"长".repeat(2_000_000)}`;
  const subtitles = "1\n00:00:01,000 --> 00:00:02,000\n大家好\n";
  await importFiles(library.write(library.home, "a.txt", text), library.write(library.home, "b.srt", subtitles));
  for (const { materialId } of library.materialIndexer.listMaterialSummaries("global")) {
    const reply = { ok: true, removedSourceFile: true, removedDerivedFile: true };
    expect(await request("delete", { materialId })).toEqual(reply);
    expect(await request("get", { materialId })).toBeNull();
  }
  // The subtitles come back with their numbers and times, so it is the source that is kept and not
  // just the text made from it.
  expect([historyOf("a.txt"), historyOf("b.srt")]).toEqual([[text], [subtitles]]);
  expect(historyOf(".derived/a.md")).toHaveLength(1);
  // Names with a leading dot are left out because the derived texts and the history itself lie in
  // such folders.
  expect(readdirSync(library.globalRoot).filter((name) => !name.startsWith("."))).toEqual([]);
});

it("takes along what was found in a deleted material, or says on its jobs what is left", async () => {
  const { database } = library;
  await importFiles(library.write(library.home, "a.txt", SHORT_NOVEL), library.write(library.home, "b.txt", "别的书"));
  const materials = library.materialIndexer.listMaterialSummaries("global");
  const hash = `sha256:${"0".repeat(64)}`;
  // The jobs are written straight into the table, as no analysis runs here. A job points to its
  // material by "global:" and the id.
  const addJob = database.getDb().prepare(
    `INSERT INTO tessary_decon_job (job_id, material_ref, tier, status, budget_json, cost_json, material_content_hash,
       derived_hash) VALUES (?, ?, 'coarse', 'done', '{}', '{}', '${hash}', '${hash}')`,
  );
  for (const [at, { materialId }] of materials.entries()) addJob.run(`decon-00000000000${at}`, `global:${materialId}`);
  const jobs = () => database.getDb().prepare("SELECT status, error FROM tessary_decon_job").all();

  expect(await request("delete", { materialId: materials[0]?.materialId })).toMatchObject({ ok: true });
  expect(jobs()).toEqual([{ status: "done", error: null }]);
  // Without this table the clean-up after the second deletion must fail. The deletion still
  // succeeds, and the job that stays behind carries the error, so the author learns what is left
  // to delete.
  database.getDb().exec("DROP TABLE tessary_decon_report");
  expect(await request("delete", { materialId: materials[1]?.materialId })).toMatchObject({ ok: true });
  const error = "材料删除级联清理失败（残留拆书产物）——请逐个删除本拆解会话以完成清理";
  expect(jobs()).toEqual([{ status: "failed", error }]);
});

it("brings a page that is imported again to its old place, and keeps an edited copy", async () => {
  const url = "https://example.org/talks/first";
  const importPage = () => request("import-online", { ...global, url, category: "author-interview" });
  const sourcePath = `online/${onlineFileNameFor(url)}`;
  const first = await importPage();
  expect(first).toMatchObject({ ok: true, outcome: "registered", name: "访谈", sourcePath, truncated: false });
  const { materialId } = first as { materialId: string };
  const facts = { medium: "interview", tier: "original", author: "甲", url, via: "web-fetch" };
  expect(await request("get", { materialId })).toMatchObject({ material: { name: "访谈", provenance: facts } });

  library.write(library.globalRoot, sourcePath, "作者改过的一份");
  // The text is new as a whole, so getting the same materialId cannot rest on equal content.
  pageText = "全新的一篇谈话，与前一篇没有任何相同之处。";
  expect(await importPage()).toMatchObject({ ok: true, materialId, sourcePath });
  expect(historyOf(sourcePath)).toContain("作者改过的一份");

  // The same name, but it belongs to nobody known.
  const other = "https://example.org/talks/second";
  // A file already lies under the name this page would get, but no record ties it to the address.
  // The page must take the other name instead of replacing it.
  library.write(library.globalRoot, `online/${onlineFileNameFor(other)}`, "别的来源");
  expect(await request("import-online", { ...global, url: other, category: "other" })).toMatchObject({
    sourcePath: `online/${onlineFileNameFor(other, 12)}`,
  });
});

it("changes what the author says of a material, and refuses what cannot be", async () => {
  await importFiles(library.write(library.home, "a.txt", SHORT_NOVEL));
  const materialId = library.materialIndexer.listMaterialSummaries("global")[0]?.materialId;
  const patch = (fields: object) => request("update-provenance", { materialId, patch: fields });
  expect(await patch({ author: " 甲 ", tier: "criticism" })).toMatchObject({
    ok: true,
    material: { provenance: { author: "甲", tier: "criticism", medium: "other" } },
  });
  // A blank author clears the field, whereas a blank medium is refused below, since a material can
  // lack an author but not a medium.
  expect(await patch({ author: "  " })).toMatchObject({ material: { provenance: { author: null } } });
  // The description has 2001 characters, one more than allowed.
  const refusals = [
    [{ author: 3 }, "invalid-patch", "author 须为字符串或 null"],
    [{ medium: " " }, "invalid-patch", "medium 须为非空字符串"],
    [{ description: "长".repeat(2001) }, "invalid-input", "简介长度超上限（>2000 字）"],
  ] as const;
  for (const [fields, error, message] of refusals) expect(await patch(fields)).toEqual({ ok: false, error, message });

  const rename = (name: string) => request("update-name", { materialId, name });
  expect(await rename("名".repeat(201))).toMatchObject({
    error: "invalid-input",
    message: "标题长度超上限（>200 字）",
  });
  expect(await rename(" 夜航 ")).toMatchObject({ ok: true, material: { name: "夜航" } });
  // The file has not changed, so reading it again gives "reused". The list below shows that the
  // name and tier set by the author outlast it.
  expect(await request("reingest", { materialId })).toEqual({ ok: true, outcome: "reused", materialId });
  expect(await request("list", global)).toMatchObject([{ name: "夜航", tier: "criticism" }]);
  await expect(request("list", {})).rejects.toThrow("materials:list 需要 scope（project|global）");
  await expect(request("search-online", { query: " " })).rejects.toThrow(
    "materials:search-online 需要 query（关键词）",
  );
  // The limit is a string here, which the handler does not convert: the search receives undefined,
  // and the snippet spells that out.
  expect(await request("search-online", { query: "书", limit: "3" })).toMatchObject([{ snippet: "undefined" }]);
});
