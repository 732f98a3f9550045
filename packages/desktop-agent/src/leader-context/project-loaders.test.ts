/*
 * Tests the loaders that boil project.yaml down to what the leader has to know. A test writes a
 * small project into a fresh temporary folder and hands the folder to a loader, so reading and
 * parsing the file are covered too. Several tests damage one part on purpose, to see which loaders
 * then answer null and which carry on.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { dump } from "js-yaml";
import { afterEach, beforeEach, expect, test } from "vitest";
import {
  loadArcCoverageForLeader,
  loadManuscriptForLeader,
  loadOpenDecisionsForLeader,
  loadPipelineStageForLeader,
  loadSettingCoverageForLeader,
  loadStaleFieldsForLeader,
  loadStructureIssuesForLeader,
} from "./project-loaders";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "leader-context-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Stores the project and answers its folder. */
function project(document: unknown): string {
  // A string is written as it stands, which lets a test store broken YAML; anything else is
  // dumped. A second call within a test overwrites the file, and the loaders must then see the new
  // content.
  writeFileSync(join(folder, "project.yaml"), typeof document === "string" ? document : dump(document));
  return folder;
}

const scene = (id: string) => ({ id, storyTime: 0, presentationOrder: { chapter: 1, pos: 1 }, lineTags: [] });
const graph = (sceneIds: string[], edges: [string, string][] = []) => ({
  nodes: sceneIds.map(scene),
  edges: edges.map(([from, to], at) => ({ id: `e${at}`, from, to, type: "CAUSAL" })),
  lines: [],
});
/**
 * The number also sets the day of creation, so a higher id is a newer decision.
 */
const decision = (id: number, status = "open") => {
  const createdAt = `2031-01-${String(id).padStart(2, "0")}T00:00:00Z`;
  return { id: `d${id}`, summary: "谁是内应", reason: "结局", risk: "高", status, createdAt };
};

test("gathers scenes that nothing leads to behind the real faults", async () => {
  // Six edges point to scenes that do not exist, one more than the list has room for.
  const missing: [string, string][] = Array.from({ length: 6 }, (_, at) => ["a", `gone-${at}`]);
  const issues = await loadStructureIssuesForLeader(project({ scene_graph: graph(["a", "b", "c", "d"], missing) }));
  expect(issues?.top).toHaveLength(5);
  expect(issues?.top[0]?.code).toBe("dangling-edge-endpoint");

  // Without edges all three scenes are isolated. They must come as one last line that gives their
  // number and has no targets.
  const draft = await loadStructureIssuesForLeader(project({ scene_graph: graph(["a", "b", "c"]) }));
  expect(draft?.top.at(-1)).toMatchObject({
    severity: "info",
    targets: [],
    message: expect.stringContaining("还有 3 个"),
  });
  expect(draft?.top.filter(({ code }) => code === "isolated-node")).toHaveLength(1);
});

test("tells the newest open decisions and passes over damaged ones", async () => {
  const open = Array.from({ length: 12 }, (_, at) => decision(at + 1));
  const novel = { story_decisions: [...open, decision(20, "decided"), { id: "damaged" }] };
  const decisions = await loadOpenDecisionsForLeader(project({ novel }));
  // These are the newest three of the twelve open ones. d20 is newer still but decided, and the
  // damaged entry is dropped without taking the others along.
  expect(decisions?.top.map(({ id }) => id)).toEqual(["d12", "d11", "d10"]);
  expect(decisions?.total).toBe(12);
  expect(await loadOpenDecisionsForLeader(project({ novel: {} }))).toEqual({ top: [], total: 0 });
  // A novel without decisions has none, which is an empty result. A novel that is a list cannot be
  // read, which is null.
  expect(await loadOpenDecisionsForLeader(project({ novel: [] }))).toBeNull();
});

test("names stale fields in their usual order", async () => {
  // The document names scene_graph first, yet the answer follows the fixed order of the field
  // keys. The string "true" does not count as stale.
  const field_metadata = { scene_graph: { stale: true }, asset_cards: { stale: true }, outline: { stale: "true" } };
  const stale = await loadStaleFieldsForLeader(project({ field_metadata }));
  expect(stale).toEqual({ staleFields: ["asset_cards", "scene_graph"], total: 2 });
  expect(await loadStaleFieldsForLeader(project({ field_metadata: [] }))).toEqual({ staleFields: [], total: 0 });
});

test("tells how far the book is written, and what comes next", async () => {
  const episode_outlines = ["雨夜", "渡口", "银杏树下"].map((title, index) => ({
    id: `ep-${index}`,
    index,
    title,
    summary: `${title}的事`,
  }));
  const chapter = (id: string, sort_order: number) => ({ id, title: id, sort_order, sections: [] });
  // A word_count of 0 marks a chapter as planned only. The other two have no word_count and count
  // as written.
  const planned = { ...chapter("第3章", 2), word_count: 0 };
  const novel = { chapters: [chapter("第1章 雨夜", 0), chapter("第2章 渡口", 1), planned] };
  const promise = (id: string, deadlineEpisodeId?: string) => ({ id, title: id, summary: id, deadlineEpisodeId });
  const beat = (promiseId: string, at: number, kind: string) => {
    const sceneRef = `s-${at}`;
    return { id: `${promiseId}-${at}`, promiseId, sceneRef, episodeId: `ep-${at}`, kind };
  };
  const promises = [promise("取灯", "ep-2"), promise("还债", "ep-2"), promise("认父")];
  const beats = [
    beat("取灯", 0, "plant"),
    beat("还债", 0, "plant"),
    beat("还债", 2, "payoff"),
    beat("认父", 0, "plant"),
  ];
  const promise_registry = { promises, beats };
  // The book goes on at ep-2. 取灯 is planted but has no payoff by its deadline there, so it is due.
  // 还债 is paid off in that same episode, and 认父 has no deadline.
  expect(await loadManuscriptForLeader(project({ episode_outlines, novel, promise_registry }))).toEqual({
    chapterCount: 2,
    skipped: [],
    last: "第2章 渡口",
    next: { episodeId: "ep-2", name: "第3章 银杏树下", summary: "银杏树下的事" },
    duePromises: ["取灯"],
  });
  // The second stored chapter is titled 第3章 and has to land on ep-2, though its sort_order of 1
  // might suggest ep-1. That leaves ep-1 as skipped.
  const third = { chapters: [chapter("第1章", 0), chapter("第3章", 1)] };
  expect(await loadManuscriptForLeader(project({ episode_outlines, novel: third }))).toMatchObject({
    last: "第3章 银杏树下",
    skipped: [{ episodeId: "ep-1", name: "第2章 渡口" }],
  });
  // Without episode outlines the name of the last chapter comes from its own title.
  expect(await loadManuscriptForLeader(project({ novel }))).toMatchObject({ chapterCount: 2, last: "第2章 渡口" });
  expect(await loadManuscriptForLeader(project({ episode_outlines, novel: { chapters: [planned] } }))).toBeNull();
});

test("a damaged field takes away only the findings that rest on it", async () => {
  // asset_cards is there but null, which is no list. The three loaders that rest on the cards
  // answer null; the scene graph and the stale marks do not need them.
  project({ meta: { name: "长夜" }, scene_graph: graph(["a"]), asset_cards: null, episode_outlines: [] });
  expect(await loadSettingCoverageForLeader(folder)).toBeNull();
  expect(await loadArcCoverageForLeader(folder)).toBeNull();
  expect(await loadPipelineStageForLeader(folder)).toBeNull();
  expect(await loadStructureIssuesForLeader(folder)).not.toBeNull();
  expect(await loadStaleFieldsForLeader(folder)).not.toBeNull();
});

test("a document that cannot be read has no findings at all", async () => {
  // The first text is not valid YAML. The second is, but holds a list where a project should be.
  for (const text of ["meta: [", "- 1"]) {
    project(text);
    expect(await loadStaleFieldsForLeader(folder)).toBeNull();
    expect(await loadPipelineStageForLeader(folder)).toBeNull();
  }
});

test("unreadable preferences leave the stage readable", async () => {
  const brief = { rawRequirement: "雾里的灯", genre: "悬疑" };
  // The schema does not accept this outline_depth. That must cost the preferences alone, while the
  // facts drawn from the brief remain.
  const document = { meta: { name: "长夜" }, creative_brief: brief, creative_preferences: { outline_depth: "deep" } };
  const stage = await loadPipelineStageForLeader(project(document));
  expect(stage).toMatchObject({
    preferencesParseFailed: true,
    facts: { hasInspirationRecorded: true, coldStart: false },
  });
  expect(stage?.preferences).toBeUndefined();

  // null counts as not set, for the brief as for the preferences, so nothing is reported as
  // failed.
  const empty = await loadPipelineStageForLeader(project({ creative_brief: null, creative_preferences: null }));
  expect(empty).toMatchObject({ preferencesParseFailed: false, facts: { coldStart: true, preferencesSet: false } });
});
