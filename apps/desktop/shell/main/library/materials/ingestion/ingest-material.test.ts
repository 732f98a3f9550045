/*
 * Takes source files in from a temporary folder on the real disk and checks what comes of it: the
 * record, the derived text, the history and the events for the page. Each test writes a source,
 * calls `ingest` or `ingested`, edits the derived file as an author would, and ingests again. No
 * store stands behind it, so the material of the former run has to be passed on by hand as
 * `registered`. The lane, the model and the events told are shared variables, set anew before each
 * test and read by `ingest` when it is called.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { type Material, materialSchema, stripChapterMarkerLines, type ToolEvent } from "@tessary/shared-contracts";
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from "vitest";
import { type BuiltProgram, buildTextThread } from "../../../../../../../tests/support/build-program";
import { wordFile } from "../../../../../../../tests/support/document-files";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { sampleNovel } from "../../../../../../../tests/support/sample-project";
import { contentHashOf } from "../../../ground/content-hash";
import { createTextThreads, type TextThreads } from "../../../ground/text-thread/text-threads";
import { createDocumentReading } from "../../document-reading/parse-document";
import type { Lane } from "../lane";
import { createMaterialIngestion, type IngestedMaterial } from "./ingest-material";
import type { GenerateMaterialText } from "./material-model";

let program: BuiltProgram;
let textThreads: TextThreads;
let project: string;
let lane: Lane;
let told: ToolEvent[];
/** Replaced by tests that have a model. */
let generateText: GenerateMaterialText | undefined;

// The program is built once for all tests, since nothing in it depends on a project; only the
// folders are made anew for each.
beforeAll(async () => {
  program = await buildTextThread();
  textThreads = createTextThreads(program.file);
});
afterAll(() => program.remove());
beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), "materials-"));
  lane = { scope: "project", projectId: "p1", materialsRoot: join(project, "materials") };
  // The folder `.derived` is not made here, so a test can tell by its absence that nothing was
  // written.
  mkdirSync(lane.materialsRoot);
  told = [];
  generateText = undefined;
});
afterEach(() => rmSync(project, { recursive: true, force: true }));

const inLane = (path: string) => join(lane.materialsRoot, path);
function write(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(inLane(path)), { recursive: true });
  writeFileSync(inLane(path), content);
}
const derivedOf = (name: string) => readFileSync(inLane(`.derived/${name}.md`), "utf8");
/**
 * In a project the history lies beside the materials, not among them. A text has a folder there
 * under its own name, with one file for each version that was kept.
 */
const kept = (name: string) => {
  const versions = join(project, ".brimel/history/materials/.derived", `${name}.md`);
  return readdirSync(versions).map((version) => readFileSync(join(versions, version), "utf8"));
};

/**
 * The ingestion is built anew on each call, because it takes `generateText` when it is created. A
 * test that assigns a model between two calls thereby changes the second one.
 */
function ingest(path: string, registered?: Material) {
  const { log } = createRecordedLog();
  const reading = createDocumentReading({
    parserSettings: { readDocParserConfig: () => ({}) },
    netFetch: () => Promise.reject(new Error("no network here")),
    textThreads,
    log,
  });
  const toolEvents = { notifyUI: (event: ToolEvent) => void told.push(event) };
  const { ingestMaterial } = createMaterialIngestion({ ...reading, textThreads, toolEvents, generateText, log });
  return ingestMaterial(lane, path, registered);
}
/**
 * For tests that expect success: a failure throws its own message, so the report names the reason
 * instead of a missing property.
 */
async function ingested(path: string, registered?: Material): Promise<IngestedMaterial> {
  const result = await ingest(path, registered);
  if (!result.ok) throw new Error(result.error);
  return result;
}
const notesOf = ({ material }: IngestedMaterial) => material.quality.parseNotes;

/**
 * The byte order mark and the CRLF line ends are there on purpose. The derived text is expected to
 * begin with the marker line and to have bare line feeds, so offsets would be wrong if either
 * survived.
 */
const novel = "\uFEFF第一章 风起\r\n雨下了一夜。\r\n第二章 云涌\r\n街上没有人。\r\n第三章 灯火\r\n他推开门。\r\n";

it("makes a readable text with chapters of a novel, once", async () => {
  write("小说/夜航.txt", novel);
  // Backslashes and a leading separator lead to the same file as the plain path used further down.
  const { material, derivedRelPath, outcome } = await ingested("\\小说\\夜航.txt");
  expect([derivedRelPath, outcome]).toEqual([".derived/小说/夜航.md", "fresh"]);
  expect(materialSchema.parse(material)).toEqual(material);
  expect(material).toMatchObject({ name: "夜航", format: "txt", status: "ready", projectId: "p1" });
  expect(material.provenance).toMatchObject({ sourcePath: "materials/小说/夜航.txt", via: "direct-read" });
  const derived = derivedOf("小说/夜航");
  expect(derived).toMatch(/^<!-- mat-chapter index=0 title="风起" method=regex confidence=high -->\n\n第一章 风起\n雨/);
  // The offsets count in the derived text, marker lines included, yet each slice holds just the
  // prose: a chapter begins after its own marker and ends before the next one.
  expect(material.chapters.map(({ charStart, charEnd }) => derived.slice(charStart, charEnd))).toEqual([
    "第一章 风起\n雨下了一夜。\n",
    "第二章 云涌\n街上没有人。\n",
    "第三章 灯火\n他推开门。\n",
  ]);
  expect(told).toEqual([{ type: "file:changed", projectPath: project, path: "materials/.derived/小说/夜航.md" }]);

  // An unchanged time stamp shows that a reused text is not even written again with the same
  // content.
  const before = statSync(inLane(derivedRelPath)).mtimeMs;
  const again = await ingested("小说/夜航.txt", material);
  expect(again).toMatchObject({ outcome: "reused", material: { contentHash: material.contentHash } });
  expect(again.material.chapters).toEqual(material.chapters);
  expect([told.length, statSync(inLane(derivedRelPath)).mtimeMs]).toEqual([1, before]);

  // With its markers gone the text still equals the source, so no work of the author is at stake
  // and it may be divided anew, giving the same file as before.
  writeFileSync(inLane(derivedRelPath), stripChapterMarkerLines(derived));
  expect((await ingested("小说/夜航.txt", material)).outcome).toBe("reingested");
  expect(derivedOf("小说/夜航")).toBe(derived);
});

it("keeps what the author did to the text while the source stays the same", async () => {
  write("a.txt", novel);
  const { material } = await ingested("a.txt");
  const file = inLane(".derived/a.md");
  // This marker has no prose between it and the marker of the second chapter. It therefore adds no
  // chapter, and the count below stays at three.
  writeFileSync(file, derivedOf("a").replace("雨下了一夜。", '雨下了一夜。\n\n<!-- mat-chapter title="夜里" -->'));
  const marked = await ingested("a.txt", material);
  expect(marked.outcome).toBe("reingest-skipped-manual");
  expect(marked.material.chapters).toHaveLength(3);

  // The second chapter is cut in two by a marker without a title, and the marker from before is
  // taken out. Three chapters become four, the new one with `null` as its title.
  const split = derivedOf("a")
    .replace("街上没有人。", "<!-- mat-chapter -->\n街上没有人。")
    .replace('\n\n<!-- mat-chapter title="夜里" -->', "");
  writeFileSync(file, split);
  const divided = await ingested("a.txt", material);
  expect(divided).toMatchObject({
    outcome: "reused",
    material: { quality: { chapterDetection: { method: "manual" } } },
  });
  expect(divided.material.chapters.map(({ title }) => title)).toEqual(["风起", "云涌", null, "灯火"]);

  // Without any marker lines the stored chapters are all there is.
  writeFileSync(file, "雨停了。\n街上没有人。");
  const edited = await ingested("a.txt", material);
  expect(edited).toMatchObject({ outcome: "reingest-skipped-manual", material: { chapters: material.chapters } });
  // Notes are joined in the order source, next step, chapters, so the one about missing markers
  // comes last.
  expect(notesOf(edited).at(-1)).toBe("章标记缺失：已保留既有章界，待重索引收敛为真实值。");
  expect(derivedOf("a")).toBe("雨停了。\n街上没有人。");

  // An emptied text is not blank by accident of its markers: the stored chapters are not brought
  // back for it, as their offsets would point into nothing.
  writeFileSync(file, "");
  const emptied = await ingested("a.txt", material);
  expect(emptied.material).toMatchObject({
    chapters: [],
    quality: { chapterDetection: { method: "manual", confidence: "low" } },
  });
  expect(derivedOf("a")).toBe("");
});

it("keeps what the author did to a text that is read in another way by now", async () => {
  write("a.docx", wordFile(novel.split("\n").map((line) => [line.startsWith("第") ? "Heading1" : "", line])));
  const { material } = await ingested("a.docx");
  // Stands for the text of a reader that knew no headings. The present one writes them with `# `,
  // so source and derived text differ although the author changed nothing.
  const formerText = derivedOf("a").replaceAll("# ", "");
  const contentHash = contentHashOf(stripChapterMarkerLines(formerText));
  // Both ways of knowing the file again are tried: by the hash of its bytes, and for a record
  // without one by its format, which is enough for a docx.
  const { sourceHash: _, ...formerProvenance } = material.provenance;
  for (const provenance of [material.provenance, formerProvenance]) {
    const registered = { ...material, provenance, contentHash };
    const corrected = formerText.replace("街上没有人", "街上全是人");
    write(".derived/a.md", corrected);
    // Hides the helper of the same name inside the loop. The hash expected is the registered one,
    // since what stands on a kept text goes by it.
    const kept = { outcome: "reingest-skipped-manual", material: { contentHash } };
    expect(await ingested("a.docx", registered)).toMatchObject(kept);
    expect(derivedOf("a")).toBe(corrected);

    // Without the correction the former text has exactly the registered hash. That proves it
    // unedited, so it gives way to the new reading with its headings.
    write(".derived/a.md", formerText);
    expect((await ingested("a.docx", registered)).outcome).toBe("reingested");
    expect(derivedOf("a")).toContain("# 第二章 云涌");
  }
});

it("follows a changed source, and keeps the author's version in the history", async () => {
  // The text has to be long beside the paragraph added later, or the similarity would fall below
  // the 0.90 that the first note is expected to show.
  const text = sampleNovel({ chapters: 5, charactersPerChapter: 500 });
  write("a.md", text);
  const { material } = await ingested("a.md");
  // Two edits at once, each in the first place found: a marker becomes manual and a full stop an
  // exclamation mark. Each accounts for one of the two notes about lost work below.
  const corrected = derivedOf("a").replace("method=regex", "method=manual").replace("。", "！");
  writeFileSync(inLane(".derived/a.md"), corrected);

  write("a.md", `${text}\n\n新的一段。`);
  const changed = await ingested("a.md", material);
  expect(changed.outcome).toBe("reingested");
  expect(notesOf(changed)).toEqual([
    expect.stringMatching(/^原件内容小幅变更（相似度 (0\.9\d|1\.00)），已重新自动分章。$/),
    "原件内容变更后，正文里的校对不再保留（.brimel/history 有旧版快照）。",
    "原件内容变更后人工章标记不再保留（已知限制：内容变更回自动分章，.brimel/history 有旧版快照）。",
  ]);
  expect(derivedOf("a")).toContain("新的一段。");
  expect(kept("a")).toEqual([corrected]);

  // The text replaced here carries no edits, so one note is left. Without a heading the whole text
  // is a single chapter with the method `none`.
  write("a.md", "完全是另一篇。");
  expect(notesOf(await ingested("a.md", changed.material))).toEqual(["原件内容已大幅变更，已重新自动分章。"]);
  expect(derivedOf("a")).toBe("<!-- mat-chapter index=0 method=none confidence=low -->\n\n完全是另一篇。");
});

it("keeps the history of the shared lane inside it, where no page has its texts open", async () => {
  // The later assertions follow from the scope: source paths lack the `materials/` in front, the
  // history lies in the lane's own folder, and no event is sent.
  lane = { ...lane, scope: "global", projectId: null };
  write("a.txt", "雨。");
  const { material } = await ingested("a.txt");
  expect(material.provenance.sourcePath).toBe("a.txt");
  write("a.txt", "雪。");
  await ingested("a.txt", material);
  // Two texts were written but only one was overwritten, hence one version.
  expect(readdirSync(inLane(".brimel/history/.derived/a.md"))).toHaveLength(1);
  expect(told).toEqual([]);
});

const spoken = "嗯我们今天讲伏笔";
/**
 * Each cue begins in a minute of its own, so 59 seconds of silence part it from the one before and
 * the joined text gets a paragraph for each. The minute has one digit after the zero, which allows
 * ten texts at most.
 */
const subtitles = (...texts: string[]) =>
  texts.map((text, at) => `${at + 1}\n00:0${at}:01,000 --> 00:0${at}:02,000\n${text}\n`).join("\n");

it("turns subtitles into prose as soon as there is a model, and pays for it once", async () => {
  write("课.srt", subtitles(spoken, "第二段话说得久一点"));
  const plain = await ingested("课.srt");
  expect(plain.material).toMatchObject({ format: "srt", provenance: { medium: "video", via: "builtin-subtitle" } });
  expect(notesOf(plain)).toEqual(["字幕未经书面化整理（LLM 整理内核未装配）——已落纯拼合文本，检索照常。"]);
  expect(derivedOf("课")).toContain(`${spoken}\n\n第二段话说得久一点`);

  // The heading sign and the surplus empty lines in this answer must not reach the derived text,
  // as the match further down shows.
  const model = vi.fn<GenerateMaterialText>(async () => ({
    text: "## 今天讲伏笔。\n\n\n第二段话说得久。",
    finishReason: "stop",
  }));
  generateText = model;
  const polished = await ingested("课.srt", plain.material);
  // The hash is taken of the joined speech and not of what the model made of it, so polishing
  // leaves it as it was.
  expect(polished.material.contentHash).toBe(plain.material.contentHash);
  expect(notesOf(polished)).toEqual([
    "原件未变：上次为纯拼合降级态，已自动重新书面化整理。",
    "字幕已书面化整理（1 段）。",
  ]);
  expect(derivedOf("课")).toMatch(/-->\n\n今天讲伏笔。\n\n第二段话说得久。$/);
  expect((await ingested("课.srt", polished.material)).outcome).toBe("reused");
  // The registered hash fits nothing here, but the hash of the source file still does. That alone
  // must keep the text from being paid for again.
  const readInAnotherWay = { ...polished.material, contentHash: "of the tags too" };
  expect((await ingested("课.srt", readInAnotherWay)).outcome).toBe("reused");
  expect(model).toHaveBeenCalledTimes(1);

  // A plain text may be emptied and stays so, whereas polished subtitles are refused: the answer
  // is a failure, and no model is asked.
  writeFileSync(inLane(".derived/课.md"), "");
  expect(await ingest("课.srt", polished.material)).toMatchObject({ ok: false, reason: "empty" });
});

it("leaves chapters alone that the author has set in plain subtitles", async () => {
  write("课.srt", subtitles(spoken, "第二段话"));
  const { material } = await ingested("课.srt");
  const marked = derivedOf("课").replace("第二段话", "<!-- mat-chapter -->\n\n第二段话");
  writeFileSync(inLane(".derived/课.md"), marked);
  // Although a model is there by now, polishing would cost the author's chapters. The file must
  // come out unchanged to the letter.
  generateText = () => Promise.reject(new Error("nobody asked"));
  const again = await ingested("课.srt", material);
  expect(again).toMatchObject({ outcome: "reused", material: { chapters: [{}, { method: "manual" }] } });
  expect(derivedOf("课")).toBe(marked);
});

it("polishes speech anew that a former model has answered with an apology", async () => {
  // Seventeen characters twenty times make 340, and the apology that takes their place has 13. So
  // little text for so much speech is what marks it as incomplete.
  const speech = "伏笔要早埋，读者才会在后面想起来。".repeat(20);
  write("课.srt", subtitles(speech));
  // The model gives back what it was asked, so the speech stands in the derived text word for word
  // and can be replaced below.
  generateText = async ({ user }) => ({ text: user, finishReason: "stop" });
  const { material } = await ingested("课.srt");
  writeFileSync(inLane(".derived/课.md"), derivedOf("课").replace(speech, "抱歉，我无法处理这段内容。"));
  const renewed = await ingested("课.srt", material);
  expect(derivedOf("课")).toContain(speech);
  expect(notesOf(renewed)).toEqual([expect.stringContaining("残缺"), "字幕已书面化整理（1 段）。"]);
});

it("reads novels and subtitles in the encodings of older programs", async () => {
  // "第一章 的的的" in GBK.
  const gbk = Buffer.from("b5dad2bbd5c220b5c4b5c4b5c4", "hex");
  write("旧.txt", gbk);
  write("课.srt", Buffer.from("\uFEFF1\n00:00:01,000 --> 00:00:02,000\n今天讲伏笔\n", "utf16le"));
  // `nonUtf8` tells of text that could not be decoded, not of the encoding in the file, so GBK
  // that was read well counts as good quality.
  expect((await ingested("旧.txt")).material.quality).toMatchObject({ ok: true, nonUtf8: false });
  expect(derivedOf("旧")).toContain("第一章 的的的");
  await ingested("课.srt");
  expect(derivedOf("课")).toContain("今天讲伏笔");
});

it("brings nothing back that was deleted while a model was at work", async () => {
  write("课.srt", subtitles(spoken));
  // Deletes the project after the source was read and before the derived text is written, the one
  // moment that the check of the source in `writeDerived` is for.
  generateText = async ({ user }) => {
    rmSync(project, { recursive: true });
    return { text: user, finishReason: "stop" };
  };
  expect(await ingest("课.srt")).toMatchObject({ ok: false });
  // Writing makes missing folders on its way, so a project folder that exists again would mean
  // that the check came too late.
  expect(() => statSync(project)).toThrow("ENOENT");
});

it("says why a file cannot be taken in, and writes nothing", async () => {
  write("空.txt", "");
  write("空.srt", "");
  write("白.txt", "\n \n");
  write("坏.vtt", "不是字幕");
  write("图.png", "");
  write("大.txt", "");
  // One byte over the limit of 50 MB. Stretching the empty file spares the test from writing that
  // much.
  truncateSync(inLane("大.txt"), 50 * 1024 * 1024 + 1);
  // Path and format are judged before the content: the picture is empty too, but is answered by
  // its format.
  const cases = {
    "/a.txt": "invalid-path",
    "C:a.txt": "invalid-path",
    "a/../../b.txt": "invalid-path",
    ".derived/a.md": "invalid-path",
    "notes/.draft.txt": "invalid-path",
    "图.png": "unsupported-format",
    "没有.txt": "missing",
    "大.txt": "too-large",
    "空.txt": "empty",
    "空.srt": "empty",
    "白.txt": "empty",
    "坏.vtt": "parse-failed",
  };
  for (const [path, reason] of Object.entries(cases)) {
    // The path is given as the message, so a failing case can be told from the others.
    expect(await ingest(path), path).toMatchObject({ ok: false, reason });
  }
  expect(readdirSync(lane.materialsRoot)).not.toContain(".derived");
  // A disk that is not plugged in has lost no file.
  lane = { ...lane, materialsRoot: join(project, "away", "materials") };
  // The parent folder `away` does not exist either, which is what tells an absent disk from a
  // deleted file.
  expect(await ingest("a.txt")).toMatchObject({ ok: false, reason: "read-failed" });
});
