/*
 * Runs the store of waiting chapters on real folders, to show that a text is neither lost nor
 * taken for another one's until the author has decided. The tests write through
 * keepWaitingChapter, then look at what still waits, what lies in the archive and what comes back
 * from the home folder. Renaming the project folder stands for a project out of reach.
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { WaitingChapter } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { findArchivedDraft } from "./draft-archive";
import {
  bringBackWaitingChapters,
  findWaitingChapter,
  forgetWaitingChapter,
  keepWaitingChapter,
  listWaitingChapters,
  refuseWaitingChapter,
  writeWaitingChapter,
} from "./waiting-chapters";

let agents: AgentRuntimeInTest;
// The runtime starts first because the stubbed HOME lies inside its project folder.
beforeEach(() => {
  agents = startAgentRuntime();
  vi.stubEnv("HOME", join(agents.projectPath, "home"));
});
afterEach(() => {
  vi.unstubAllEnvs();
  agents.close();
});

/**
 * `data` comes after `more`, so `more` cannot replace it. Without an episode id the key is left
 * out altogether, and the text goes by its chapter id.
 */
const textOf = (
  episodeId: string | undefined,
  content: string,
  more: Partial<WaitingChapter> = {},
): WaitingChapter => ({
  sessionId: "s",
  createdAt: new Date().toISOString(),
  ...more,
  data: { chapterId: episodeId ?? "第01章", ...(episodeId && { episodeId }), candidate: { content } },
});
const waiting = () => listWaitingChapters(agents.projectPath).map(({ data }) => data.candidate.content);

it("keeps the text of each episode by itself, whatever its name and whoever wrote it", () => {
  const { runtime, projectPath, leader } = agents;
  // The id holds path separators, which must not lead out of the folder.
  keepWaitingChapter(projectPath, textOf("../上/01", "上。", { sessionId: leader.id }));
  keepWaitingChapter(projectPath, textOf("CON", "下。"));
  const folder = join(projectPath, ".brimel", "chapter-candidates");
  expect(readdirSync(folder)).toHaveLength(2);
  writeFileSync(join(folder, "damaged.json"), "{");
  // Only the first text belongs to this conversation, and it must outlive it.
  runtime.deleteSession(leader.id, projectPath);
  expect(waiting().sort()).toEqual(["上。", "下。"]);
});

it("never loses a text to another one, and names the file of what the author had corrected", () => {
  const { projectPath } = agents;
  // Without a `correctedDraft` the path is the project folder itself, and reading that throws.
  const archived = (kept: { correctedDraft?: string }) =>
    readFileSync(join(projectPath, kept.correctedDraft ?? ""), "utf8");
  // As an older version has left it.
  keepWaitingChapter(projectPath, textOf(undefined, "旧的一稿。"));
  // Takes the old text's chapter id, the only thing by which that text can be found.
  const next = textOf("ep-1", "第二稿。");
  expect(keepWaitingChapter(projectPath, { ...next, data: { ...next.data, chapterId: "第01章" } })).toEqual({});
  expect(waiting()).toEqual(["第二稿。"]);

  writeWaitingChapter(projectPath, textOf("ep-1", "作者的第二稿。", { isCorrected: true }));
  // The new text contains the former one, so nothing is archived and the corrected mark carries
  // over to the next call.
  expect(keepWaitingChapter(projectPath, textOf("ep-1", "# 靠岸\n\n作者的第二稿。"))).toEqual({});
  expect(archived(keepWaitingChapter(projectPath, textOf("ep-1", "第三稿。")))).toContain("作者的第二稿。");

  const last = findWaitingChapter(projectPath, { chapterId: "第01章", episodeId: "ep-1" });
  // The third draft was never corrected, so the mark is set here to have its file answered.
  expect(last && archived(refuseWaitingChapter(projectPath, { ...last, isCorrected: true }))).toBe("第三稿。");
  expect(waiting()).toEqual([]);
});

it("takes a chapter that is called like another one's episode for what it is", () => {
  const { projectPath } = agents;
  keepWaitingChapter(projectPath, textOf("02", "第二集。"));
  // Looks into the files of both 01 and 02, but the text in 02 names another episode and stays.
  forgetWaitingChapter(projectPath, { episodeId: "01", chapterId: "02" });
  expect(waiting()).toEqual(["第二集。"]);
});

it("has the text that was written while its project was renamed, until the author has decided", () => {
  const { projectPath, leader } = agents;
  const renamed = `${projectPath}·改`;
  const write = (content: string) => keepWaitingChapter(projectPath, textOf("ep-1", content, { sessionId: leader.id }));
  const waitingAfterStart = () => {
    bringBackWaitingChapters(projectPath);
    return waiting();
  };
  // The home must lie outside the project here, or it would move away with the rename.
  vi.stubEnv("HOME", `${renamed}·家`);
  write("第一稿。");
  renameSync(projectPath, renamed);
  expect(() => write("第二稿。")).toThrow();
  renameSync(renamed, projectPath);
  expect(waitingAfterStart()).toEqual(["第二稿。"]);
  // Counts episode folders, not drafts.
  expect(readdirSync(join(projectPath, ".brimel", "chapter-archive"))).toHaveLength(1);

  renameSync(projectPath, renamed);
  expect(() => write("第三稿。")).toThrow();
  renameSync(renamed, projectPath);
  // Brings the third draft back first and then replaces it, which puts it into the archive.
  write("第四稿。");
  expect(findArchivedDraft(projectPath, "ep-1", "第三稿。")).toBeDefined();

  renameSync(projectPath, renamed);
  expect(() => write("第五稿。")).toThrow();
  renameSync(renamed, projectPath);
  // Must also drop the fifth draft at home, or the next start would bring it back.
  forgetWaitingChapter(projectPath, { episodeId: "ep-1", chapterId: "第01章" });
  expect(waitingAfterStart()).toEqual([]);
  rmSync(`${renamed}·家`, { recursive: true });
});

it("puts what a sync tool has laid beside a text into the archive, where it waits no more", () => {
  const { projectPath } = agents;
  const folder = join(projectPath, ".brimel", "chapter-candidates");
  keepWaitingChapter(projectPath, textOf("ep-1", "另一台电脑的一稿。"));
  renameSync(join(folder, "ep-1.json"), join(folder, "ep-1.sync-conflict-20261231.json"));
  // Already archives the renamed copy, before it writes its own text.
  keepWaitingChapter(projectPath, textOf("ep-1", "这一稿。"));
  expect(waiting()).toEqual(["这一稿。"]);
  bringBackWaitingChapters(projectPath);
  refuseWaitingChapter(projectPath, textOf("ep-1", "这一稿。"));
  expect(readdirSync(folder)).toEqual([]);
  // One episode folder and the two drafts in it make three.
  expect(readdirSync(join(projectPath, ".brimel", "chapter-archive"), { recursive: true })).toHaveLength(3);
});

it("never brings a deleted project back", () => {
  // The project folder must not be created just to hold the text.
  const gone = join(agents.projectPath, "gone");
  expect(() => keepWaitingChapter(gone, textOf("ep-1", "雨。"))).toThrow();
  expect(existsSync(gone)).toBe(false);
});
