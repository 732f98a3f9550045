/*
 * Drives the lint channels from request to stored file, against an application in memory and a
 * model server that plays scripted answers. Both are started once and shared by the tests, while
 * the project folder is made anew for each of them. A test first writes a novel, then mostly scans
 * it, because mending takes the patches of a scan and judging reads the report that the scan has
 * stored.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { logger } from "@tessary/desktop-agent";
import type { LintFixPatch, LintScanReply } from "@tessary/shared-contracts";
import { dump } from "js-yaml";
import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import {
  type ApplicationInMemory,
  startApplicationInMemory,
} from "../../../../../../tests/support/application-in-memory";
import { type BuiltProgram, buildTextThread } from "../../../../../../tests/support/build-program";
import { type ModelServer, startModelServer } from "../../../../../../tests/support/model-server";
import { createEmptyProjectDocument } from "../../workspace/project-document/new-document";
import { lintFullReportPath } from "./full-report";

logger.level = "silent";
const home = mkdtempSync(join(tmpdir(), "prose-lint-"));
const projectPath = join(home, "Documents", "Tessary", "长夜");
const inProject = (...names: string[]) => join(projectPath, ...names);
let application: ApplicationInMemory;
let provider: ModelServer;
let thread: BuiltProgram;

beforeAll(async () => {
  thread = await buildTextThread();
  provider = await startModelServer();
  application = await startApplicationInMemory(home, { textThreadProgram: thread.file });
});
// Only the folder for chapters exists at the start of a test; project.yaml comes with writeNovel,
// which needs this folder to write into.
beforeEach(() => {
  rmSync(projectPath, { recursive: true, force: true });
  mkdirSync(inProject("chapters"), { recursive: true });
});
afterAll(async () => {
  application.quit();
  await provider.close();
  thread.remove();
  rmSync(home, { recursive: true });
});

/** Hits a rule that a model is to judge. */
const FAULT = "他不是害怕，而是愤怒。";
/** Holds a character that nobody sees, which is removed without asking. */
const TAMPERED = "她把伞收\u200B了起来。";

type Files = Record<string, string | Uint8Array | undefined>;

/**
 * The keys are chapter ids. A chapter with an undefined or empty text is still listed in the
 * project, but gets no file. The chapters in `more` are appended as they are, for sections that
 * the short form cannot express.
 */
function writeNovel(files: Files, more: object[] = []): void {
  for (const [id, text] of Object.entries(files)) if (text) writeFileSync(inProject("chapters", `${id}.md`), text);
  const section = (content_file: string, at = 0) => ({ id: `s${at}`, sort_order: at, content_file });
  const chapters = Object.keys(files).map((id, at) => ({
    id,
    title: `第${id}章`,
    sort_order: at,
    sections: [section(`chapters/${id}.md`)],
  }));
  const novel = { chapters: [...chapters, ...more] };
  writeFileSync(inProject("project.yaml"), dump({ ...createEmptyProjectDocument("长夜"), novel }));
}

type Scan = Extract<LintScanReply, { ok: true }>;
const scan = async () => (await application.ask("lint:scan-full", { projectPath })) as Scan;
const mend = (patches: LintFixPatch[]) => application.ask("lint:apply-fix", { projectPath, patches });
const storedReport = () => JSON.parse(readFileSync(lintFullReportPath(projectPath), "utf8"));

it("scans what can be read of the manuscript, and says what it left out", async () => {
  // The secret lies outside the project. One chapter reaches for it by a relative path and another
  // by a link within the project, and both have to be left out.
  writeFileSync(join(home, "secret.md"), FAULT);
  symlinkSync(join(home, "secret.md"), inProject("chapters", "link.md"));
  mkdirSync(inProject("chapters", "folder.md"));
  const chapter = (id: string, ...contentFiles: string[]) => ({
    id,
    title: id,
    sort_order: 9,
    sections: contentFiles.map((content_file, at) => ({ id: `${id}${at}`, sort_order: at, content_file })),
  });
  writeNovel({ "1": FAULT, "2": `${TAMPERED}\n` }, [
    chapter("none"),
    chapter("outside", "../../../secret.md"),
    chapter("linked", "chapters/link.md"),
    chapter("planned", "chapters/9.md"),
    chapter("parts", "chapters/1.md", "chapters/2.md", "chapters/9.md"),
    chapter("folder", "chapters/folder.md"),
  ]);
  const { report, chapterFiles, fixPatches, skipped, rules } = await scan();
  // "parts" is scanned by its first section and yet stands among the skipped, because its other
  // two sections are not read. "folder" has a path within the project and so is listed as a
  // chapter file, but reading it fails and it gets no report.
  expect(report.chapters.map(({ chapterId }) => chapterId)).toEqual(["1", "2", "parts"]);
  expect(chapterFiles[0]).toEqual({ chapterId: "1", title: "第1章", filePath: inProject("chapters", "1.md") });
  expect(chapterFiles.map(({ chapterId }) => chapterId)).toEqual(["1", "2", "parts", "folder"]);
  // Four characters stand before the invisible one, so it is found in column 5.
  expect(fixPatches).toMatchObject([{ chapterId: "2", span: { line: 1, column: 5 } }]);
  expect(rules).toMatchObject({
    "korvane.not-is-comparison": { title: expect.any(String), message: expect.any(String) },
    "mechanical-zero-width": { title: "零宽字符" },
  });
  // What the search for chapter files leaves out comes first, and what fails during the scan is
  // appended, which puts "folder" last.
  expect(skipped).toEqual([
    { chapterId: "none", reason: "no-content-file" },
    { chapterId: "outside", reason: "escapes-project-dir" },
    { chapterId: "linked", reason: "escapes-project-dir" },
    { chapterId: "planned", reason: "not-landed" },
    { chapterId: "parts", reason: "multi-section", note: "2 extra section(s) with content_file not scanned" },
    { chapterId: "folder", reason: "unreadable" },
  ]);
  const sum = report.chapters.reduce((total, { summary }) => total + summary.total, 0);
  expect(report.stats).toMatchObject({ chapters: 3, total: sum });
  // Chapters "1" and "parts" both hold the text of 1.md and chapter "2" the invisible character,
  // so at least three findings are due.
  expect(sum).toBeGreaterThan(2);
  // The file is written in pieces, so it is compared as text: a wrong comma or indent would show
  // here, though not after parsing.
  expect(readFileSync(lintFullReportPath(projectPath), "utf8")).toBe(JSON.stringify(report, null, 2));

  writeNovel({});
  const empty = await scan();
  expect(empty.report).toMatchObject({ chapters: [], stats: { chapters: 0, total: 0, densityIssues: 0 } });
  expect(storedReport()).toEqual(empty.report);
});

it("mends the chapters as they are now, and keeps what they were", async () => {
  writeNovel({ "1": TAMPERED, "2": TAMPERED, "3": TAMPERED });
  const { fixPatches, report } = await scan();
  // Between scan and mending, chapter 1 is replaced by a UTF-16 text with a byte order mark,
  // Windows line ends and two invisible characters, on lines where the scan saw none.
  const former = Buffer.from(`\uFEFF${FAULT}\r\n${TAMPERED}\r\n${TAMPERED}`, "utf16le");
  writeFileSync(inProject("chapters", "1.md"), former);
  writeFileSync(inProject("chapters", "2.md"), "雨停了。");
  // A patch for a chapter that the project does not have is answered with a note and does not stop
  // the others.
  const gone = { ...fixPatches[0]!, chapterId: "9", filePath: "/9.md" };
  const one = { filePath: inProject("chapters", "1.md"), chapterId: "1" };
  // The patches name chapters 9, 1, 2 and 1 again, and there are three results in the order of
  // first mention. Chapter 1 reports two changes for its one distinct patch, since the faults are
  // looked for afresh in the present text. Chapter 2 has lost its fault by now, so nothing is
  // written.
  expect(await mend([gone, ...fixPatches.slice(0, 2), fixPatches[0]!])).toEqual({
    ok: true,
    results: [
      { chapterId: "9", filePath: "/9.md", changes: 0, written: false, note: "chapter-not-found" },
      { ...one, changes: 2, written: true },
      {
        chapterId: "2",
        filePath: inProject("chapters", "2.md"),
        changes: 0,
        written: false,
        note: "nothing-to-fix",
      },
    ],
  });
  const mended = "她把伞收了起来。";
  // The mended file is UTF-8 without a byte order mark and with plain line feeds. The sentence for
  // the model to judge stays as it was.
  expect(readFileSync(inProject("chapters", "1.md"), "utf8")).toBe(`${FAULT}\n${mended}\n${mended}`);
  // Chapter 3 has the same fault, but its patch was not handed in.
  expect(readFileSync(inProject("chapters", "3.md"), "utf8")).toBe(TAMPERED);
  const history = inProject(".brimel", "history", "chapters", "1.md");
  const [version = ""] = readdirSync(history);
  // The history keeps the former bytes, not a decoded text, so the old encoding can be had back.
  expect(readFileSync(join(history, version))).toEqual(former);

  // Mending refreshes the stored report only for the chapter it wrote. The time of the scan and
  // the other chapters stay, while the totals are counted again.
  const { chapters, generatedAt, stats } = storedReport();
  expect(generatedAt).toBe(report.generatedAt);
  expect(chapters.slice(1)).toEqual(report.chapters.slice(1));
  expect(chapters[0].issues).toContainEqual(expect.objectContaining({ match: expect.stringContaining("而是") }));
  expect(stats.total).toBe(
    chapters.reduce((total: number, { issues }: Scan["report"]["chapters"][0]) => total + issues.length, 0),
  );
  // The mended chapter's report also stands in a file of its own, equal to its entry in the full
  // report.
  expect(JSON.parse(readFileSync(inProject(".brimel", "lint", "1.json"), "utf8"))).toEqual(chapters[0]);
});

it("refuses what it cannot do, and then changes nothing", async () => {
  writeNovel({ "1": TAMPERED });
  const { fixPatches } = await scan();
  // The report is removed up front so that the last step can show that mending works without one
  // and does not create it.
  rmSync(lintFullReportPath(projectPath));
  expect(await mend([])).toMatchObject({ ok: false, error: "invalid-patches" });
  // A patch with an unknown field is refused, and the message begins with the patch's place in the
  // list, here 0.
  expect(await mend([{ ...fixPatches[0]!, command: "x" } as LintFixPatch])).toMatchObject({
    error: "invalid-patches",
    message: expect.stringMatching(/^0: .+command/),
  });
  expect(await application.ask("lint:scan-full", {} as never)).toEqual({ ok: false, error: "no-project" });
  // The two refusals come from different steps. "/etc" fails the check of the path, before a
  // project is looked for; the chapters folder passes it but holds no project.yaml.
  for (const channel of ["lint:scan-full", "lint:apply-fix"] as const) {
    expect(await application.ask(channel, { projectPath: "/etc", patches: fixPatches })).toMatchObject({
      error: "operation-failed",
      message: expect.stringMatching(/^projectPath rejected: /),
    });
    expect(await application.ask(channel, { projectPath: inProject("chapters"), patches: fixPatches })).toMatchObject({
      error: "project-not-found",
    });
  }
  // None of the refused requests may have touched the chapter.
  expect(readFileSync(inProject("chapters", "1.md"), "utf8")).toBe(TAMPERED);

  // Without a report there is none to refresh.
  expect(await mend(fixPatches)).toMatchObject({ results: [{ written: true }] });
  expect(existsSync(lintFullReportPath(projectPath))).toBe(false);
});

it("has a model judge the findings of the last scan", async () => {
  const classify = () => application.ask("lint:classify", { projectPath });
  const degraded = { verdicts: [], degraded: true };
  const keys = (apiKey: string) => ({
    keys: [
      {
        id: "house",
        name: "主力",
        protocol: "openai-compatible" as const,
        apiKey,
        baseUrl: provider.address,
        models: [{ id: "judge", alias: "审", capability: "text", enabled: true } as const],
      },
    ],
  });
  // No scan has run yet, so there is no report to judge and the answer is degraded. After a scan
  // without findings the answer is empty but not degraded, although no model is set up: with
  // nothing to judge, none is needed.
  writeNovel({ "1": "雨停了。" });
  expect(await classify()).toEqual(degraded);
  await scan();
  expect(await classify()).toEqual({ verdicts: [], degraded: false });

  writeNovel({ "1": `${FAULT}\n\n${FAULT}`, "2": FAULT });
  const { report } = await scan();
  expect(await application.ask("lint:model-probe")).toEqual({ available: false });
  // Now there are findings but still no model, which degrades the answer until a key is saved.
  expect(await classify()).toEqual(degraded);
  await application.ask("config:save-model", keys("sk-house"));
  expect(await application.ask("lint:model-probe")).toEqual({ available: true });

  // The rules whose findings are left to a model; these are the ids that the verdicts have to
  // cover.
  const judged = new Set(
    report.chapters
      .flatMap(({ issues }) => issues.filter(({ review }) => review === "agent"))
      .map(({ ruleId }) => ruleId),
  );
  const [first = ""] = judged;
  const verdict = (ruleId: string, truePositiveRatio: unknown, note?: unknown) => ({ ruleId, truePositiveRatio, note });
  // Wraps the JSON in a sentence and a code fence, which the prompt forbids, to show that it is
  // found all the same.
  const answers = (...verdicts: object[]) => `判断如下：\n\`\`\`JSON\n${JSON.stringify({ verdicts })}\n\`\`\``;
  // The seven replies are used up in order by five calls: the first takes two, the next three take
  // one each, and the last takes two.
  provider.script(
    "这些都是真问题。",
    answers(verdict(first, "0.6", "改成动作"), verdict(first, 1.7), verdict("invented", 1), verdict(first, "多半")),
    answers(...[...judged].map((ruleId) => verdict(ruleId, -0.2, null))),
    answers(verdict("invented", 1)),
    { text: answers(verdict(first, 1)), finish: "length" },
    "不知道。",
    "还是不知道。",
  );
  // The first reply has no JSON, so the second one counts. "0.6" is read as a number, 1.7 is cut
  // to 1 and a missing note becomes empty. The unknown rule and the ratio that is no number are
  // dropped. The answer is partial if more rules than the first were to be judged.
  expect(await classify()).toEqual({
    verdicts: [verdict(first, 0.6, "改成动作"), verdict(first, 1, "")],
    degraded: false,
    ...(judged.size > 1 && { partial: true }),
  });
  const [asked, askedAgain] = provider.requests;
  // The same sentence stands twice in chapter 1 and once in chapter 2, so the prompt counts three.
  expect(asked?.prompt).toContain('"count":3');
  expect(askedAgain?.prompt).toContain("无法解析为 JSON");
  // A ratio of -0.2 is raised to 0, and every rule is covered, so nothing is marked partial.
  expect(await classify()).toEqual({ verdicts: [...judged].map((ruleId) => verdict(ruleId, 0, "")), degraded: false });
  // Parsed, but with no verdict for a known rule: empty, yet not degraded.
  expect(await classify()).toEqual({ verdicts: [], degraded: false });
  // This reply was cut off at the length limit and is not used, though its JSON is whole. It is
  // not asked for again either. The call after it gets two replies without JSON and gives up after
  // the second.
  expect(await classify()).toEqual(degraded);
  expect(await classify()).toEqual(degraded);
  expect(provider.requests).toHaveLength(7);
});
