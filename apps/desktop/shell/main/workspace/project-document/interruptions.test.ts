/*
 * Ends document operations at every change they make to the disk and checks that the folder left
 * behind opens as the old state or the new one, not a mixture. One project is written once into a
 * temporary home, and each run gets its own copy, which this process then opens and reads. The
 * tests share that original and need their order: a later one adds a second chapter file, and the
 * last one damages project.yaml for good.
 */
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { listWaitingChapters } from "@tessary/desktop-agent";
import { episodeOutlineSchema } from "@tessary/shared-contracts";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { buildInterruptible, type InterruptibleProgram } from "../../../../../../tests/support/interrupted-process";
import { openProjectDocuments } from "../../../../../../tests/support/project-documents";
import { createEmptyProjectDocument } from "./new-document";
import { writeYaml } from "./yaml-text";

// Dozens of processes, on a machine that may have other work.
vi.setConfig({ testTimeout: 300_000, hookTimeout: 300_000 });

const home = mkdtempSync(join(tmpdir(), "interruptions-"));
const original = join(home, "长夜");

let program: InterruptibleProgram;

beforeAll(async () => {
  program = await buildInterruptible(
    new URL("../../../../../../tests/support/interrupted-operations/document-operations.ts", import.meta.url),
  );
  const section = { id: "s1", sort_order: 0, content_file: "chapters/001.md" };
  // Title and text lie in different files, so that a chapter accepted by half shows as a pair that
  // does not match.
  const novel = { chapters: [{ id: "c1", title: "旧题", sort_order: 0, sections: [section] }] };
  mkdirSync(join(original, "chapters"), { recursive: true });
  const episode_outlines = ["e1", "e2"].map((id, index) => episodeOutlineSchema.parse({ id, index, title: id }));
  const document = { ...createEmptyProjectDocument("长夜"), episode_outlines, novel };
  writeFileSync(join(original, "project.yaml"), writeYaml(document));
  writeFileSync(join(original, "chapters", "001.md"), "旧的正文");
});
afterAll(() => {
  program.remove();
  rmSync(home, { recursive: true });
});

/** The project after each possible moment at which the process can end, the last being that nothing ended it. */
async function endAtEachChange(operation: string): Promise<string[]> {
  const runs = await program.endAtEachChange((run) => {
    // Each run has a parent folder of its own too, since the quarantine lies beside the project
    // and not in it.
    const folder = join(home, operation, String(run), "长夜");
    cpSync(original, folder, { recursive: true });
    return [operation, join(folder, ".."), folder];
  });
  return runs.map(([, , folder = ""]) => folder);
}

function openAgain(folder: string) {
  // A new store for each call, as after a restart, so the answer comes from the folder and not
  // from an earlier opening.
  return openProjectDocuments(join(folder, "..")).loadProject(folder);
}

it("accepts a chapter whole or not at all, whenever the process ends", async () => {
  const outcomes = (await endAtEachChange("accept")).map((folder) => {
    const title = openAgain(folder)?.novel?.chapters[0]?.title;
    const text = readFileSync(join(folder, "chapters", "001.md"), "utf8");
    if (title === "旧题") return text;
    // Once the new title stands, the old text must be in the history, and the version must have
    // gone from 1 to 2 just once.
    const [version = ""] = readdirSync(join(folder, ".brimel", "history", "chapters", "001.md"));
    expect(readFileSync(join(folder, ".brimel", "history", "chapters", "001.md", version), "utf8")).toBe("旧的正文");
    expect(openAgain(folder)?.meta.version).toBe(2);
    return `${title} ${text}`;
  });
  // The comparison of sets below would also pass with very few runs.
  expect(outcomes.length).toBeGreaterThan(10);
  // A new text under the old title would show here as a third value, and so would an old text
  // under the new title.
  expect([...new Set(outcomes)]).toEqual(["旧的正文", "新题 新的正文"]);
});

it("has a text that waits for the author either wait or stand in its new chapter, whenever the process ends", async () => {
  const outcomes = (await endAtEachChange("land")).map((folder) => {
    const waiting = listWaitingChapters(folder).map(({ data }) => data.candidate.content);
    const written = openAgain(folder)?.novel;
    const texts = written?.chapters.map(({ sections }) =>
      readFileSync(join(folder, sections[0]?.content_file ?? ""), "utf8"),
    );
    // Counts files against chapters, so that a text file without its chapter fails even where all
    // the texts are right.
    expect(readdirSync(join(folder, "chapters"))).toHaveLength(texts?.length ?? 0);
    return written?.episode_chapters?.e2 ? texts?.at(-1) : waiting.join();
  });
  // A set keeps the order of first appearance, so the stages must also come in this order: nothing
  // waits, the draft waits, the edited draft waits, and at last it stands in its chapter under a
  // heading.
  const inOrder = ["", "草稿", "作者改过的草稿", "# 靠岸\n\n作者改过的草稿"];
  expect([...new Set(outcomes)]).toEqual(inOrder);
});

it("never mixes old and new files when a refused write is cut short on its way back", async () => {
  writeFileSync(join(original, "chapters", "002.md"), "旧的正文");
  const outcomes = (await endAtEachChange("take back")).map((folder) => {
    // Opened for what it does to the files; the texts are read only after that.
    openAgain(folder);
    return ["001.md", "002.md"].map((name) => readFileSync(join(folder, "chapters", name), "utf8")).join(" ");
  });
  // Nothing ended the last run, so it shows that the refusal itself takes back both files.
  expect(outcomes.at(-1)).toBe("旧的正文 旧的正文");
  expect([...new Set(outcomes)].sort()).toEqual(["旧的正文 旧的正文", "新的正文 新的正文"].sort());
});

it("never leaves a damaged project without a document", async () => {
  const file = join(original, "project.yaml");
  // The open brace breaks the YAML only at its end, so the chapter above it can still be
  // recovered.
  writeFileSync(file, `${readFileSync(file, "utf8")}scene_graph: {`);
  const damaged = readFileSync(file, "utf8");
  for (const folder of await endAtEachChange("load")) {
    expect(openAgain(folder)?.novel?.chapters[0]?.title).toBe("旧题");
    const quarantined = join(folder, "..", ".brimel", "quarantine", "长夜");
    const backups = readdirSync(quarantined).filter((name) => name.startsWith("project.yaml.corrupt-"));
    expect(readFileSync(join(quarantined, backups[0]!), "utf8")).toBe(damaged);
  }
});
