/*
 * Plays the life of a project's document in a real temporary folder: saves, restarts, damage,
 * half-written copies and plans that other programs bring. Cases write `project.yaml` directly to
 * act as another program, and call `startAgain` to act as a new start of the app on the same home
 * folder. What a new start knows must therefore come from the disk. `notices` collects the
 * quarantine messages since the last start. Three functions of `node:fs` are wrapped so that a
 * case can make them fail or step in during a save.
 */
import * as fs from "node:fs";
import {
  closeSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
  writeSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { type ProjectQuarantine, projectDocumentSchema } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openProjectDocuments } from "../../../../../../tests/support/project-documents";
import { createArrivingFiles } from "../folder-watching/arriving-files";
import { writeDocument } from "./checked-document";
import { createEmptyProjectDocument, nextVersion } from "./new-document";
import type { ProjectDocuments } from "./project-documents";

// The exports of a built-in module cannot be spied on in place, so wrappers take their place. They
// call the real functions until a case gives them another implementation.
vi.mock("node:fs", async (original) => {
  const real = await original<typeof fs>();
  return {
    ...real,
    fsyncSync: vi.fn(real.fsyncSync),
    mkdirSync: vi.fn(real.mkdirSync),
    renameSync: vi.fn(real.renameSync),
  };
});

let home: string;
let project: string;
let file: string;
let notices: [string, ProjectQuarantine][];
let documents: ProjectDocuments;
/**
 * Shared by the cases, which spread it into copies instead of changing it.
 */
const document = createEmptyProjectDocument("长夜", "novel", { logline: "一把断剑" });

/** `longestRestMs`: how long another program may pause while it writes. */
function startAgain(longestRestMs = 0) {
  // A fresh list, so that a case sees only what was reported since this start.
  notices = [];
  documents = openProjectDocuments(home, {
    arrivingFiles: createArrivingFiles(longestRestMs),
    toolEvents: { notifyProjectQuarantined: (folder, quarantine) => notices.push([folder, quarantine]) },
  });
}

/** A plan of many fields, as it was saved last. */
function savePlan(): string {
  // Enough cards that a cut at 人物30 falls in the middle of the list, with whole entries before it
  // and others missing after it.
  const asset_cards = Array.from({ length: 48 }, (_, at) => ({
    id: `c${at}`,
    name: `人物${at}`,
    type: "character",
  }));
  const promise_registry = { items: [{ id: "p1", title: "谁点了灯" }] };
  documents.saveProject(project, projectDocumentSchema.parse({ ...document, asset_cards, promise_registry }));
  // The text as it lies on the disk, from which the cases cut their halves and with which they
  // compare.
  return readFileSync(file, "utf8");
}

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "document-store-"));
  // Only a path so far. A save makes the folder itself; a case that writes the file without a save
  // before it has to make the folder first.
  project = join(home, "长夜");
  file = join(project, "project.yaml");
  startAgain();
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

it("loads what was saved, also after a restart and after an edit from outside", () => {
  expect(documents.loadProject(project)).toBeNull();
  documents.saveProject(project, document);
  expect(documents.loadProject(project)).toEqual(document);
  startAgain();
  expect(documents.loadProject(project)).toEqual(document);

  // Both names take six bytes in UTF-8, so the size of the file does not give the edit away.
  writeFileSync(file, readFileSync(file, "utf8").replace("长夜", "长夏"));
  expect(documents.loadProject(project)?.meta.name).toBe("长夏");
  // The refused save must leave both the file and the remembered document as they were.
  expect(() => documents.saveProject(project, { ...document, meta: { ...document.meta, name: "" } })).toThrow("name");
  expect(documents.loadProject(project)?.meta.name).toBe("长夏");
});

it("tells everyone about a save, whoever fails to listen", () => {
  const error = vi.spyOn(console, "error").mockReturnValue();
  const heard = vi.fn();
  // Throws a SyntaxError when it is called, ahead of the listener that has to hear the save all
  // the same.
  documents.subscribeProjectSaved(() => JSON.parse("{"));
  const stop = documents.subscribeProjectSaved(heard);
  // The listeners are to hear the resolved folder, not the spelling that the caller used.
  documents.saveProject(`${project}/.`, document);
  stop();
  documents.saveProject(project, document);
  // One call for two saves, as the second came after `stop()`.
  expect(heard.mock.calls).toEqual([[project]]);
  expect(error).toHaveBeenCalledWith("[saveProject] project-saved listener failed", project, expect.any(SyntaxError));
});

it("opens a damaged project with what is left of it, and says so once", () => {
  documents.saveProject(project, document);
  // The quote is never closed, so the text fails to parse at its end while the meta before it is
  // still readable.
  const damaged = `${readFileSync(file, "utf8")}novel:\n  chapters: "\n`;
  writeFileSync(file, damaged);

  expect(documents.loadProject(project)?.meta).toEqual(document.meta);
  const [[folder, quarantine] = []] = notices;
  expect(folder).toBe(project);
  expect(quarantine).toMatchObject({ recovered: true, reason: expect.stringContaining("deficient indentation") });
  expect(quarantine?.backupPath).toContain(join(".brimel", "quarantine", "长夜", "project.yaml.corrupt-"));
  expect(readFileSync(quarantine?.backupPath ?? "", "utf8")).toBe(damaged);

  // The first load has put a mended file in place, so the next start finds nothing to report.
  startAgain();
  expect(documents.loadProjectWithQuarantine(project)).toEqual({ document, quarantined: null });
});

it("neither shows nor repairs nor replaces what another program is still writing", async () => {
  // With an endless rest allowed, a half-written file never counts as abandoned, however long
  // nothing is added to it.
  startAgain(Number.POSITIVE_INFINITY);
  const whole = savePlan();
  const plan = documents.loadProject(project)!;
  const cut = whole.indexOf("人物30");
  // Four stages: emptied, cut between two fields so that it still parses, cut inside a card, and
  // complete with a broken tail.
  for (const half of ["", whole.slice(0, whole.indexOf("asset_cards:")), whole.slice(0, cut), `${whole}novel: [`]) {
    writeFileSync(file, half);
    // `toBe`, because the remembered object itself is answered while the file is in flux.
    expect(documents.loadProject(project)).toBe(plan);
    // The file is no longer in the state that was loaded, and a save would write over the other
    // program's work.
    expect(() => documents.saveProject(project, nextVersion(plan))).toThrow("EBUSY");
    expect(readFileSync(file, "utf8")).toBe(half);
  }
  // Not awaited yet: it has to wait for the write on the next line, which completes the file.
  const ready = documents.prepareSave(project);
  writeFileSync(file, whole.replace("人物7", "灯塔守望人"));
  await ready;
  expect(documents.loadProject(project)?.asset_cards?.[7]?.name).toBe("灯塔守望人");
  expect(notices).toEqual([]);
});

it("waits for the rest of a document that is still being copied when it is opened", async () => {
  const whole = savePlan();
  for (const half of ["", whole.slice(0, whole.indexOf("人物30"))]) {
    // A new start has no earlier plan to show meanwhile, unlike the case above.
    startAgain(Number.POSITIVE_INFINITY);
    writeFileSync(file, half);
    const ready = documents.prepareSave(project);
    // Nothing is handed to the page from a half, which sends `project:load-document` on to
    // `prepareSave`.
    expect(await documents.documentForPage(project)).toBeUndefined();
    writeFileSync(file, whole);
    await ready;
    expect(documents.loadProject(project)?.asset_cards).toHaveLength(48);
    expect(notices).toEqual([]);
  }
});

it("has the rest of a document that arrives too late in the backup", () => {
  // A Buffer, so that `indexOf` counts bytes as `writeSync` does. In a string, each of these
  // characters would count as one instead of three.
  const whole = Buffer.from(savePlan());
  // Back to a rest of 0, so that the load below takes the half for damaged at once.
  startAgain();
  const half = whole.indexOf("人物30");
  const writer = openSync(file, "w");
  writeSync(writer, whole, 0, half);
  documents.loadProject(project);
  // The open handle follows the file and not its name, so the rest lands in what has meanwhile
  // become the backup.
  writeSync(writer, whole, half);
  closeSync(writer);
  expect(readFileSync(notices[0]?.[1].backupPath ?? "")).toEqual(whole);
});

it("keeps the plan that the author had when no more than its beginning arrives", () => {
  const whole = savePlan();
  const plan = documents.loadProject(project);
  for (const half of ["", whole.slice(0, whole.indexOf("人物30"))]) {
    writeFileSync(file, half);
    expect(documents.loadProject(project)).toEqual(plan);
    // The whole plan is back in its place, and the half is found in the backup.
    expect(readFileSync(file, "utf8")).toBe(whole);
    expect(readFileSync(notices.at(-1)?.[1].backupPath ?? "", "utf8")).toBe(half);
  }
  // Cut between two fields it reads as a whole one, and may be one.
  writeFileSync(file, whole.slice(0, whole.indexOf("asset_cards:")));
  expect(documents.loadProject(project)?.asset_cards).toBeUndefined();
  const history = join(project, ".brimel", "history", "project.yaml");
  // Taken over, but so much shorter that the former text went into the local history first.
  expect(readdirSync(history).map((name) => readFileSync(join(history, name), "utf8"))).toEqual([whole]);
});

it("takes over what a merge with conflicts has brought, although it has made the plan shorter", () => {
  // Cuts the cards c0 to c39 and puts conflict markers around the name of c47, with 老人 as the
  // other side.
  const merged = savePlan()
    .replace(/ {2}- id: c0\n.*(?= {2}- id: c40\n)/s, "")
    .replace(/^ +name: 人物47\n/m, "<<<<<<< 电脑\n$&=======\n    name: 老人\n>>>>>>> 手机\n");
  writeFileSync(file, merged);
  const names = documents.loadProject(project)?.asset_cards?.map(({ name }) => name);
  // The cards 40 to 47 remain, and of the two names in conflict the first one is taken.
  expect(names).toEqual(Array.from({ length: 8 }, (_, at) => `人物${40 + at}`));
});

it("keeps what the author planned last when another program puts an older plan in its place", () => {
  documents.saveProject(project, document);
  const older = readFileSync(file);
  documents.saveProject(project, nextVersion({ ...document, meta: { ...document.meta, theme: "灯不是她点的" } }));
  const planned = readFileSync(file, "utf8");
  startAgain();
  documents.loadProject(project);
  // Saved again as it was, it is still the author's.
  writeFileSync(file, `${planned}\n`);
  documents.loadProject(project);
  // The second one replaces what has not been written here.
  for (const brought of [older, older.toString().replace("一把断剑", "一盏灯")]) {
    writeFileSync(file, brought);
    expect(documents.loadProject(project)?.meta.theme).toBeUndefined();
  }
  const history = join(project, ".brimel", "history", "project.yaml");
  // One entry, for the first replacement. The second replaced a text that had itself come from
  // outside. The entry lacks the added line break, since it is written from the remembered
  // document.
  expect(readdirSync(history).map((name) => readFileSync(join(history, name), "utf8"))).toEqual([planned]);
});

it("keeps what was planned here last when another program replaces the plan between two starts", async () => {
  const older = savePlan();
  const planOn = () =>
    documents.saveProject(
      project,
      nextVersion({ ...documents.loadProject(project)!, meta: { ...document.meta, theme: "灯不是她点的" } }),
    );
  planOn();
  const planned = readFileSync(file, "utf8");
  const versions = () => {
    const history = join(project, ".brimel", "history", "project.yaml");
    return existsSync(history) ? readdirSync(history).map((name) => readFileSync(join(history, name), "utf8")) : [];
  };
  // A save notes the last plan in a microtask. Without this turn the new start could come before
  // the note.
  await nextTurn();
  startAgain();
  documents.loadProject(project);
  expect(versions()).toEqual([]);

  // The history inside the folder goes too, so the plan can only come back from what was kept
  // outside it.
  rmSync(project, { recursive: true });
  mkdirSync(project);
  writeFileSync(file, older);
  // The first start offers the replaced plan. At the second it has been taken already, so nothing
  // is offered and the history gains no further entry.
  for (const theme of ["灯不是她点的", undefined]) {
    startAgain();
    expect(documents.loadProject(project)?.meta.theme).toBeUndefined();
    expect(versions()).toEqual([planned]);
    expect((await documents.takeReplacedPlan(project))?.meta.theme).toBe(theme);
  }

  planOn();
  await nextTurn();
  writeFileSync(file, older);
  // As a return to a version does.
  documents.notePlanChosen(project);
  startAgain();
  documents.loadProject(project);
  // The older plan was chosen here, so its difference from the last saved one counts as no
  // replacement.
  expect(await documents.takeReplacedPlan(project)).toBeNull();
});

it("opens the plan that was saved here last when half of another one lies in its place after a start", async () => {
  const whole = savePlan();
  // A power cut can leave a file of its length without any text.
  for (const half of ["", "\0".repeat(Buffer.byteLength(whole)), whole.slice(0, whole.indexOf("人物30"))]) {
    // Lets the last plan be noted before the next start has to fall back on it.
    await nextTurn();
    startAgain();
    writeFileSync(file, half);
    expect(documents.loadProject(project)?.asset_cards).toHaveLength(48);
    expect(notices).toMatchObject([[project, { recovered: true }]]);
  }
  await nextTurn();
  rmSync(file);
  startAgain();
  // A missing file is not brought back from the last plan; only a damaged one is.
  expect(documents.loadProject(project)).toBeNull();
  documents.saveProject(project, document);
  const history = join(project, ".brimel", "history", "project.yaml");
  // The save found no document to build on, so the plan noted last went into the history before
  // the new one took its place.
  expect(readdirSync(history).map((name) => readFileSync(join(history, name), "utf8"))).toEqual([whole]);
});

it("leaves another project alone that lies where a deleted one was", async () => {
  savePlan();
  await nextTurn();
  const received = createEmptyProjectDocument("晴日", "novel");
  rmSync(project, { recursive: true });
  startAgain();
  mkdirSync(project);
  // Damaged, so that a fallback to the last plan is tempting, but that plan belongs to the project
  // that was deleted.
  writeFileSync(file, `${writeDocument(received)}novel: [`);
  expect(documents.loadProject(project)?.meta.name).toBe("晴日");

  savePlan();
  await nextTurn();
  rmSync(project, { recursive: true });
  startAgain();
  // Without this, the save below would put the deleted project's plan into the new one's history,
  // as in the case above.
  documents.forgetProject(project);
  documents.saveProject(project, received);
  expect(existsSync(join(project, ".brimel", "history"))).toBe(false);

  savePlan();
  await nextTurn();
  rmSync(project, { recursive: true });
  startAgain();
  mkdirSync(project);
  writeFileSync(file, writeDocument(received));
  expect(documents.loadProject(project)?.meta.name).toBe("晴日");
  expect(await documents.takeReplacedPlan(project)).toBeNull();
});

it("replaces no plan that another computer has saved during the save", () => {
  const whole = savePlan();
  const plan = documents.loadProject(project)!;
  const others = whole.replace("人物7", "灯塔守望人");
  // `fsyncSync` runs while the new text is being written, after the first look at the file. Only
  // the second look, right before the replacing, can notice this write.
  vi.mocked(fs.fsyncSync).mockImplementationOnce(() => writeFileSync(file, others));
  expect(() => documents.saveProject(project, nextVersion(plan))).toThrow("EBUSY");
  expect(readFileSync(file, "utf8")).toBe(others);
});

it("begins no new project where the disk of a known one is away", () => {
  documents.saveProject(project, document);
  rmSync(file);
  expect(documents.loadProject(project)).toBeNull();
  // The document was known here, so its absence means that it went away, not that the project is
  // new.
  expect(() => documents.saveProject(project, document)).toThrow("ENOENT");
  expect(readdirSync(project)).toEqual([]);
  // Drops that knowledge, after which the same save may begin a project.
  documents.forgetProject(project);
  documents.saveProject(project, document);
  expect(documents.loadProject(project)).toEqual(document);
});

it("opens a document that another editor saved in its own encoding, and keeps the original", () => {
  documents.saveProject(project, document);
  // UTF-16 with a byte order mark. The content is sound, yet the file is replaced, so its original
  // bytes must be found in the backup.
  const foreign = Buffer.from(`\uFEFF${readFileSync(file, "utf8")}`, "utf16le");
  writeFileSync(file, foreign);
  const { document: opened, quarantined } = documents.loadProjectWithQuarantine(project);
  expect(opened).toEqual(document);
  expect(readFileSync(quarantined?.backupPath ?? "").equals(foreign)).toBe(true);
  startAgain();
  expect(documents.loadProjectWithQuarantine(project)).toEqual({ document, quarantined: null });
});

it("lets the author read on when a damaged document cannot be replaced yet", () => {
  documents.saveProject(project, document);
  writeFileSync(file, `${readFileSync(file, "utf8")}novel: [`);
  // Only moves onto the document itself fail. Others are done as copies, so the backup succeeds
  // and the damaged file stays in its place.
  vi.mocked(fs.renameSync).mockImplementation((from, to) => {
    if (to === file) throw Object.assign(new Error("EROFS"), { code: "EROFS" });
    cpSync(String(from), String(to));
  });
  expect(documents.loadProjectWithQuarantine(project)).toMatchObject({ document, quarantined: { recovered: true } });
  // The second load answers from what is known of the unchanged file and does not report it again.
  expect(documents.loadProjectWithQuarantine(project)).toEqual({ document, quarantined: null });
  vi.mocked(fs.renameSync).mockReset();
  documents.saveProject(project, document);
  startAgain();
  expect(documents.loadProjectWithQuarantine(project)).toEqual({ document, quarantined: null });
});

it("keeps old records that it could not carry over", () => {
  documents.saveProject(project, document);
  const old = `${readFileSync(file, "utf8")}foreshadow_registry:\n  items:\n    - title: 无名信\n`;
  writeFileSync(file, old);
  vi.spyOn(console, "warn").mockReturnValue();
  const { quarantined } = documents.loadProjectWithQuarantine(project);
  expect(readFileSync(quarantined?.backupPath ?? "", "utf8")).toBe(old);
  startAgain();
  expect(documents.loadProjectWithQuarantine(project).quarantined).toBeNull();
});

it("keeps what only another version knows, before the save that drops it", () => {
  documents.saveProject(project, document);
  const newer = `${readFileSync(file, "utf8")}moon_phases:\n  - 朔\n`;
  writeFileSync(file, newer);
  const loaded = documents.loadProject(project)!;
  // Parts unknown to this version are no damage, so a load neither reports them nor keeps a copy.
  expect(notices).toEqual([]);
  const history = join(project, ".brimel", "history", "project.yaml");
  expect(existsSync(history)).toBe(false);
  documents.saveProject(project, nextVersion(loaded));
  // The first save has already dropped the unknown part, so the second has nothing left to keep.
  documents.saveProject(project, nextVersion(loaded));
  const kept = readdirSync(history).map((name) => readFileSync(join(history, name), "utf8"));
  expect(kept).toEqual([newer]);
});

it("takes away a file that is no project document", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  mkdirSync(project);
  // Valid YAML, but a list where a document has to be a record, so nothing can be recovered from
  // it.
  writeFileSync(file, "- 一\n- 二\n");
  expect(documents.loadProject(project)).toBeNull();
  expect(warn).toHaveBeenCalledWith("[loadProject] schema reject — quarantining", expect.any(String), file);
  expect(existsSync(file)).toBe(false);
  expect(readFileSync(notices[0]?.[1].backupPath ?? "", "utf8")).toBe("- 一\n- 二\n");
});

it("never writes over a damaged file that could not be kept elsewhere", () => {
  mkdirSync(project);
  writeFileSync(file, '"years of work');
  // A file of this name keeps the quarantine folder from being made, so the backup has to go next
  // to the document.
  writeFileSync(join(home, ".brimel"), "in the way of the quarantine");
  const inProject = documents.loadProjectWithQuarantine(project).quarantined?.backupPath ?? "";
  expect(join(inProject, "..")).toBe(project);
  expect(basename(inProject)).toMatch(/^project\.yaml\.corrupt-/);
  expect(readFileSync(inProject, "utf8")).toBe('"years of work');

  writeFileSync(file, '"more years of work');
  // Now no move works at all, and there is no backup to name.
  vi.mocked(fs.renameSync).mockImplementation(() => {
    throw Object.assign(new Error("EACCES"), { code: "EACCES" });
  });
  expect(documents.loadProjectWithQuarantine(project).quarantined).toMatchObject({
    backupPath: null,
    recovered: false,
  });
  vi.mocked(fs.renameSync).mockReset();
  // Refused although no document was ever loaded: the damaged text exists nowhere else.
  expect(() => documents.saveProject(project, document)).toThrow("could not be backed up");
  expect(readFileSync(file, "utf8")).toBe('"more years of work');
});

it("takes over the meta file of a project from before there were documents", () => {
  const legacy = {
    name: "旧夜",
    type: "script",
    logline: "一盏灯",
    theme: " ",
    coverImage: "cover.png",
    projectId: "00007",
  };
  mkdirSync(project);
  writeFileSync(join(project, "project.json"), JSON.stringify(legacy));
  expect(documents.migrateLegacyProjectJson(project)?.meta).toMatchObject({
    name: "旧夜",
    type: "script",
    logline: "一盏灯",
    cover_image: "cover.png",
    project_id: "00007",
  });
  // The old meta file is gone once its content is saved in the document.
  expect(readdirSync(project)).toEqual(["project.yaml"]);

  documents.saveProject(project, nextVersion(document));
  writeFileSync(join(project, "project.json"), JSON.stringify(legacy));
  // Name and logline of the existing document win, the missing project id is filled in, and the
  // version stays at 2.
  expect(documents.migrateLegacyProjectJson(project)?.meta).toMatchObject({
    name: "长夜",
    logline: "一把断剑",
    project_id: "00007",
    version: 2,
  });

  // An old file that cannot be parsed is left where it is and does not keep the document from
  // opening.
  writeFileSync(join(project, "project.json"), "{");
  expect(documents.migrateLegacyProjectJson(project)?.meta.name).toBe("长夜");
  expect(existsSync(join(project, "project.json"))).toBe(true);
});
