/*
 * Tests write_chapter over several calls: how a draft waits, how a run is taken up again, and who
 * may write meanwhile. The mode is suggest throughout, so a finished draft stops at a
 * chapter_review card, and a further call for the same episode carries it on to a candidate.
 * Queued answers make single nodes fail, escalate or return a given draft, and the list of nodes
 * run shows whether a chapter was written anew or taken up where it stopped. Waiting texts and
 * kept runs are looked up by project path, so the tests can also play a second conversation, a
 * second computer or a copied project.
 */
import { copyFileSync, cpSync, mkdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { recordOf } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { BRIEF, type ChapterDesk, openChapterDesk } from "../../../../tests/support/chapter-desk";
import { findBrokenOffRun, findKeptRun } from "../chapter-candidates/kept-runs";
import { forgetWaitingChapter, listWaitingChapters } from "../chapter-candidates/waiting-chapters";
import { offerBrokenOffText } from "../chapter-runs/run-keeper";
import { settleWaitingChapter } from "../chapter-runs/waiting-text";
import type { RunSnapshot } from "../contracts/chapter-chain";
import { loadSession, releaseProjectSessions } from "../sessions/session-store";

let desk: ChapterDesk;

beforeEach(() => {
  desk = openChapterDesk();
  desk.runtime.setSessionPermissionMode(desk.leader.id, "suggest");
});
afterEach(() => {
  vi.restoreAllMocks();
  desk.close();
});

/**
 * Checks the beginning of the refusal and leaves its explanation open. The bar is escaped because
 * it would otherwise split the pattern into two alternatives.
 */
const busy = (sessionId: string) =>
  expect.stringMatching(new RegExp(`^status: error\nerrors: chain_run_active\\|heldBy=${sessionId}\n\n本章未能开始：`));

it("lets a draft wait for the author, whatever is asked for meanwhile, and goes on with it", async () => {
  const waiting = await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  expect(waiting.metadata).toMatchObject({
    type: "chapter_review",
    stage: "final",
    chapterId: "ch-1",
    draftContent: "ep-1：船靠了岸。",
    resumeOptions: ["accept", "redo", "abort"],
  });
  expect(waiting.output).toContain("终稿 checkpoint：自审环已收敛（迭代 0 轮，审读结论 通过）。");

  // Kept for a comparison by identity below: neither the refused episode nor the unready brief may
  // replace the paused run, not even by an equal copy.
  const paused = desk.runtime.getChainSnapshot(desk.leader.id);
  const refused = await desk.write({ episodeId: "ep-2", chapterBrief: BRIEF });
  expect(refused).toMatchObject({ title: "write_chapter: ep-2", output: busy(desk.leader.id) });
  // A goal of blanks counts as missing, and this is found out before the waiting draft is touched.
  const unready = await desk.write({ episodeId: "ep-1", chapterBrief: { goal: " " } });
  expect(unready).toMatchObject({
    title: "write_chapter: ep-1",
    output:
      "Brief 未就绪，无法开始写章（needs_world_context）：缺少 brief LLM 段（#1 目标/落点 goal 未填）——leader 需填本章意图",
  });
  expect(desk.runtime.getChainSnapshot(desk.leader.id)).toBe(paused);

  // Emptied in place, since the desk goes on adding to this same array.
  desk.nodesRun.length = 0;
  // Without a brief the call means acceptance. Of all the nodes just the one that reads the text
  // into the ledgers runs, so the accepted draft is not written or judged again.
  const written = await desk.write({ episodeId: "ep-1" });
  expect(desk.nodesRun).toEqual(["world-merge-node"]);
  expect(written.metadata).toMatchObject({
    type: "field_patch",
    field: "chapter_candidate",
    data: { chapterId: "ch-1", candidate: { content: "ep-1：船靠了岸。" } },
  });
  expect(written.output).toContain("已生成章节候选（chapter ch-1），等待你在工作台审阅后落盘。");
  // With the first chapter accepted, the episode that was refused before can be written.
  expect((await desk.write({ episodeId: "ep-2", chapterBrief: BRIEF })).metadata?.type).toBe("chapter_review");
});

it("asks once more for an escalated text, and keeps it through every pause", async () => {
  desk.answers["route-agent"] = [{ decision: "escalate_user", reason: "拿不准" }];
  const asked = await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  expect(asked.output).toContain("本章链段已暂停待裁决");
  // The escalation is answered by a second pause at the final stage, and it takes the third call
  // to get the candidate.
  expect((await desk.write({ episodeId: "ep-1" })).metadata).toMatchObject({ type: "chapter_review", stage: "final" });
  expect((await desk.write({ episodeId: "ep-1" })).metadata).toMatchObject({ field: "chapter_candidate" });
  // Counted over all three calls: neither pause may cost another draft.
  expect(desk.nodesRun.filter((id) => id === "draft-writer-agent")).toHaveLength(1);
});

it("lets a chapter without a draft make room for another", async () => {
  const suspended = { kind: "verify_exhausted", rounds: 3, gaps: [{ desc: "船名", source_hint: "第 2 章" }] };
  // The answer is a function, so it can put the suspension into the artifacts of the running chain
  // before it returns its empty draft.
  desk.answers["draft-writer-agent"] = [
    ({ artifacts }: RunSnapshot) => {
      artifacts.research_brief = { suspended };
      return { title: "", text: "", wordCount: 0 };
    },
  ];
  const waiting = await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  expect(waiting.output).toContain("【本章挂起——出发核查多轮仍未通过，本章尚未动笔】\n");
  const card = { type: "chapter_review", stage: "draft", researchSuspension: suspended };
  // There is no "accept" among the options, as there is no text to accept.
  expect(waiting.metadata).toMatchObject({ ...card, resumeOptions: ["redo", "abort"] });
  // A waiting draft would have this call refused. A suspended chapter without one holds nothing
  // that could be lost, so it gives way.
  const { metadata } = await desk.write({ episodeId: "ep-2", chapterBrief: BRIEF });
  expect(metadata).toMatchObject({ type: "chapter_review", draftContent: "ep-2：船靠了岸。" });
});

it("offers the author's own words when they accept in the chat", async () => {
  // The second round goes through an escalation, which takes one more call before the candidate
  // appears. Both ways have to end with the author's sentence, not with the one from the writer.
  for (const escalated of [false, true]) {
    if (escalated) desk.answers["route-agent"] = [{ decision: "escalate_user", reason: "拿不准" }];
    await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
    desk.runtime.correctWaitingText(desk.projectPath, { sessionId: desk.leader.id, text: "船没有靠岸。" });
    if (escalated) await desk.write({ episodeId: "ep-1" });
    // The count belongs to the corrected sentence, which has 6 characters with its full stop.
    const candidate = { title: "夜渡", content: "船没有靠岸。", wordCount: 6 };
    expect((await desk.write({ episodeId: "ep-1" })).metadata).toMatchObject({ data: { candidate } });
    // The array must have exactly this one entry, so after the second round the new candidate has
    // taken the place of the first.
    expect(listWaitingChapters(desk.projectPath)).toMatchObject([
      { isReadBack: true, isCorrected: true, data: { chapterId: "ch-1", candidate } },
    ]);
  }
});

it("has only another text wait once more after the first has landed", async () => {
  const { runtime, leader, projectPath } = desk;
  await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  const correct = (text: string) => runtime.correctWaitingText(projectPath, { sessionId: leader.id, text });
  const texts = () => listWaitingChapters(projectPath).map(({ data }) => data.candidate.content);
  correct("船没有靠岸。");
  // As the author's acceptance leaves it, before the ledgers have read the text.
  Object.assign(runtime.getChainSnapshot(leader.id) ?? {}, { status: "running" });
  forgetWaitingChapter(projectPath, { chapterId: "ch-1", episodeId: "ep-1" });
  // The same words have already landed, so sending them again must not bring them back as waiting.
  // The different sentence further down does wait.
  correct("船没有靠岸。");
  expect(texts()).toEqual([]);
  correct("船沉了。");
  expect(texts()).toEqual(["船沉了。"]);
  // The session is the same but the project is not, and a draft must not be found by its session
  // alone.
  expect(() => runtime.correctWaitingText(`${projectPath}-2`, { sessionId: leader.id, text: "雨" })).toThrow(
    "No draft",
  );
});

it("starts a chapter anew when its brief has changed, with the words that the author had put in", async () => {
  const first = await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  // The id of the first chain is held on to, so that a correction sent from an outdated page can
  // be tried at the end.
  const chainId = String(recordOf(first.metadata?.summary)?.chainId);
  const correct = (text: string) =>
    desk.runtime.correctWaitingText(desk.projectPath, { sessionId: desk.leader.id, chainId, text });
  correct("船没有靠岸。");
  desk.nodesRun.length = 0;
  let told: unknown;
  // The writer notes what feedback it was given before it returns another text, which shows
  // whether the author's words reached it.
  desk.answers["draft-writer-agent"] = [
    ({ artifacts }: RunSnapshot) => {
      told = artifacts.revision_feedback;
      return { title: "沉船", text: "船沉了。" };
    },
  ];
  const { metadata } = await desk.write({ episodeId: "ep-1", chapterBrief: { goal: "沉船" } });
  // The pattern is anchored at the end: the corrected text comes last in the feedback and nothing
  // follows it.
  expect(told).toMatch(/保留作者的字句：\n船没有靠岸。$/);
  expect(metadata?.type).toBe("chapter_review");
  const file = String(recordOf(metadata?.summary)?.correctedDraft);
  // The new draft replaces the corrected one in the run, so the author's version has to remain
  // readable in a file of its own.
  expect(readFileSync(join(desk.projectPath, file), "utf8")).toBe("船没有靠岸。");
  // The correction names the first chain, which the new one has replaced. It must fail and not
  // overwrite the new draft.
  expect(() => correct("船沉了。")).toThrow("No draft");
});

it("goes on with a chapter that broke off behind its draft, until the author has decided on that", async () => {
  const texts = () => listWaitingChapters(desk.projectPath).map(({ data }) => data.candidate.content);
  // Calls with the episode alone unless told otherwise, and reports whether the writer ran again,
  // which is the difference between taking a run up and starting over.
  const goesOn = async (parameters: object = {}) => {
    desk.nodesRun.length = 0;
    const { metadata } = await desk.write({ episodeId: "ep-1", ...parameters });
    return { isWrittenAnew: desk.nodesRun.includes("draft-writer-agent"), type: metadata?.type };
  };
  // Fails at the routing, when the draft already exists. The text has to be waiting from that
  // moment, even though the run ended with an error.
  const breakOff = async (review?: object) => {
    if (review) desk.answers["multi-review-agent"] = [review];
    desk.answers["route-agent"] = [new Error("no credit")];
    const { output } = await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
    expect(output).toContain("只传 episodeId 再调 write_chapter");
    expect(texts()).toEqual(["ep-1：船靠了岸。"]);
  };
  await breakOff();
  expect(await goesOn()).toEqual({ isWrittenAnew: false, type: "chapter_review" });
  // The run is taken up at the node that failed; the draft and its review are not paid for again.
  expect(desk.nodesRun).toEqual(["route-agent"]);
  expect(texts()).toEqual(["ep-1：船靠了岸。"]);

  desk.runtime.clearChainSnapshot(desk.leader.id);
  // This verdict comes from a review that could not be parsed, so taking the run up repeats the
  // review as well, and not the routing alone.
  await breakOff({ verdict: "escalate", reasons: ["reader-audit-parse-failure"] });
  expect(await goesOn()).toEqual({ isWrittenAnew: false, type: "chapter_review" });
  expect(desk.nodesRun).toEqual(["multi-review-agent", "route-agent"]);

  desk.runtime.clearChainSnapshot(desk.leader.id);
  await breakOff();
  // A different goal makes the old draft unfit, and the chapter is written anew.
  expect(await goesOn({ chapterBrief: { goal: "沉船" } })).toEqual({ isWrittenAnew: true, type: "chapter_review" });

  desk.runtime.clearChainSnapshot(desk.leader.id);
  await breakOff();
  settleWaitingChapter(desk.projectPath, { chapterId: "ch-1", episodeId: "ep-1" });
  expect(texts()).toEqual([]);
  // The brief is the same as before, yet the writer runs: once the author has decided on the text,
  // the broken run must not be taken up.
  expect(await goesOn({ chapterBrief: BRIEF })).toEqual({ isWrittenAnew: true, type: "chapter_review" });
});

it("goes on with the plan of a chapter that no text came of, in whatever conversation, until the author plans it anew", async () => {
  const another = desk.runtime.createSession({ agentName: "writer", projectPath: desk.projectPath });
  // Fails in the writer, so that a plan exists but no text. Without a brief it tries the kept plan
  // again.
  const breakOff = async (brief?: object) => {
    desk.answers["draft-writer-agent"] = [new Error("no credit")];
    await desk.write({ episodeId: "ep-1", chapterBrief: brief });
    desk.nodesRun.length = 0;
  };
  await breakOff(BRIEF);
  // A new card changes the settings but not the plan. The writer has to see it although the run
  // was kept from before.
  desk.plan({ asset_cards: [{ id: "c-1", type: "character", name: "贺四", summary: "船夫" }] });
  let told: unknown;
  desk.answers["draft-writer-agent"] = [
    ({ artifacts }: RunSnapshot) => {
      told = artifacts.settings_context;
      throw new Error("no credit");
    },
  ];
  await desk.write({ episodeId: "ep-1" }, another.id);
  // The writer alone runs, in another conversation than the one that made the plan, so the
  // compiled brief was taken from the kept run.
  expect(desk.nodesRun).toEqual(["draft-writer-agent"]);
  expect(told).toContain("船夫");

  await breakOff();
  // This time the outline of the episode itself changes, the kept plan no longer holds, and the
  // work begins again with the compiling of the brief.
  desk.plan({ episode_outlines: [{ id: "ep-1", index: 0, summary: "船沉了" }] });
  expect((await desk.write({ episodeId: "ep-1" })).metadata?.type).toBe("chapter_review");
  expect(desk.nodesRun[0]).toBe("brief-compiler-node");
});

it("keeps a run that another conversation has gone on with, until the author has decided on its text", async () => {
  const { runtime, leader, projectPath } = desk;
  const another = runtime.createSession({ agentName: "writer", projectPath });
  desk.answers["route-agent"] = [new Error("no credit")];
  await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  await desk.write({ episodeId: "ep-1" }, another.id);
  // Clearing the first conversation's snapshot must not remove the kept run, which by now belongs
  // to the second.
  runtime.clearChainSnapshot(leader.id);
  expect(findKeptRun(projectPath, "ep-1")).toMatchObject({ sessionId: another.id, run: { status: "paused" } });

  // Just these two functions are faked, so promises and file access go on as usual. A timer set
  // during the redo stays pending until it is fired by hand, after the author has decided; it must
  // not bring the run back.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  desk.answers["draft-writer-agent"] = [new Error("no credit")];
  const redo = { nodeId: "draft-writer-agent", feedback: "短些" };
  await runtime.runChapterChain(another.id, {}, { redo, emitChainEvent: () => undefined });
  settleWaitingChapter(projectPath, { chapterId: "ch-1", episodeId: "ep-1" });
  vi.runAllTimers();
  vi.useRealTimers();
  expect(findKeptRun(projectPath, "ep-1")).toBeUndefined();

  desk.answers["route-agent"] = [new Error("no credit")];
  await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  const runs = join(projectPath, ".brimel", "chapter-runs");
  // Copies the run file under another name, as a sync service does on a conflict. The copy still
  // holds the text after the decision and must not have it offered again.
  copyFileSync(join(runs, "ep-1.json"), join(runs, "ep-1 (冲突副本).json"));
  settleWaitingChapter(projectPath, { chapterId: "ch-1", episodeId: "ep-1" });
  offerBrokenOffText(projectPath);
  expect(listWaitingChapters(projectPath)).toEqual([]);
});

it("takes no run for broken off that another computer has at work", async () => {
  const { projectPath } = desk;
  const file = join(projectPath, ".brimel", "chapter-runs", "ep-1.json");
  let atWork = "";
  // Reads the run file in the middle of the run, to have its content as it stands while somebody
  // is at work.
  desk.answers["route-agent"] = [
    () => {
      atWork = readFileSync(file, "utf8");
      return new Error("no credit");
    },
  ];
  await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  // Put back after the run has ended, the file looks like one whose process died. With the same
  // machine in it, and nothing running, it counts as broken off.
  writeFileSync(file, atWork);
  expect(findBrokenOffRun(projectPath)?.episodeId).toBe("ep-1");
  // The same content under another machine's name and just written is taken for work in progress,
  // because this computer cannot see whether that process is alive.
  writeFileSync(file, JSON.stringify({ ...JSON.parse(atWork), machine: "another" }));
  expect(findBrokenOffRun(projectPath)).toBeUndefined();
  // An hour is 3,600,000 milliseconds. A file that has not been touched for so long is no longer
  // believed to be at work, whichever machine it names.
  const anHourAgo = new Date(Date.now() - 3_600_000);
  utimesSync(file, anHourAgo, anHourAgo);
  expect(findBrokenOffRun(projectPath)?.episodeId).toBe("ep-1");
});

it("never takes a chapter of a copied project, which has the same conversations, for one of the original", async () => {
  const { leader, projectPath } = desk;
  const copy = `${projectPath}-copy`;
  await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  cpSync(projectPath, copy, { recursive: true });
  // Loads the conversation from the copy under the same session id, which is why runs must be told
  // apart by project as well as by session.
  loadSession(leader.id, copy);
  desk.answers["draft-writer-agent"] = [{ title: "夜渡", text: "船沉了。" }];
  await desk.write({ episodeId: "ep-2", chapterBrief: BRIEF }, leader.id, copy);
  loadSession(leader.id, projectPath);
  // The first call accepts the waiting draft of ep-1, which frees the original project for ep-2.
  for (const episodeId of ["ep-1", "ep-2"]) await desk.write({ episodeId, chapterBrief: BRIEF });
  const texts = listWaitingChapters(projectPath).map(({ data }) => data.candidate.content);
  // The second text is the desk's usual one and not 船沉了, which was written for the same episode in
  // the copy.
  expect(texts).toEqual(["ep-1：船靠了岸。", "ep-2：船靠了岸。"]);
  // The sessions of the copy are released before its folder is deleted.
  releaseProjectSessions(copy);
  rmSync(copy, { recursive: true });
});

it("offers no text again on which the author has decided while the ledgers read it", async () => {
  await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  // The author's decision is made inside the node that reads the text, so it falls between the
  // acceptance and the reply.
  desk.answers["world-merge-node"] = [
    () => settleWaitingChapter(desk.projectPath, { chapterId: "ch-1", episodeId: "ep-1" }),
  ];
  const { output, metadata } = await desk.write({ episodeId: "ep-1" });
  expect(output).toContain("作者已经定了这一稿");
  // Without a type the page gets no patch or card, and so cannot offer a text that is already
  // decided on.
  expect(metadata?.type).toBeUndefined();
  expect(listWaitingChapters(desk.projectPath)).toEqual([]);
});

it("writes one chapter of a project at a time", async () => {
  const another = desk.runtime.createSession({ agentName: "writer", projectPath: desk.projectPath });
  // All three start without waiting for each other. The first holds the project; the second is
  // refused although it comes from the same conversation and wants the same episode.
  const [first, second, third] = await Promise.all([
    desk.write({ episodeId: "ep-1", chapterBrief: BRIEF }),
    desk.write({ episodeId: "ep-1", chapterBrief: { goal: "沉船" } }),
    desk.write({ episodeId: "ep-2", chapterBrief: BRIEF }, another.id),
  ]);
  expect(first.metadata?.type).toBe("chapter_review");
  expect(second.output).toEqual(busy(desk.leader.id));
  expect(third.output).toEqual(busy(desk.leader.id));
  // The first call has returned by now, but its draft still waits for the author, and that alone
  // keeps the project held.
  expect((await desk.write({ episodeId: "ep-2", chapterBrief: BRIEF }, another.id)).output).toEqual(
    busy(desk.leader.id),
  );
});

it("makes the chapter of an episode that has none, also when it is called by its number twice", async () => {
  // The episode has no chapter, and the chapter id given along with it must not stand in the way
  // of writing it.
  const { metadata } = await desk.write({ episodeId: "ep-3", chapterId: "第3章", chapterBrief: BRIEF });
  expect(metadata).toMatchObject({ type: "chapter_review", draftContent: "ep-3：船靠了岸。" });
});

it("tells the writer the author's words on the style, and the style card once there is one", async () => {
  // Two places name a style. The one in outline_v2 is expected to win, with the blanks around it
  // removed.
  desk.plan({ meta: { writing_style: "诙谐" }, outline_v2: { writing_style: " 冷峻 " } });
  const styles: unknown[] = [];
  const note = ({ artifacts }: RunSnapshot) => {
    styles.push(artifacts.style_context);
    return { title: "夜渡", text: "船靠了岸。", wordCount: 5 };
  };
  desk.answers["draft-writer-agent"] = [note, note];
  await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  mkdirSync(join(desk.projectPath, "settings"));
  writeFileSync(join(desk.projectPath, "settings", "style.md"), "## 禁则\n不解释。");
  // The changed goal makes the writer run a second time; with the old brief the call could have
  // accepted the waiting draft and shown no style at all.
  await desk.write({ episodeId: "ep-1", chapterBrief: { goal: "沉船" } });
  expect(styles).toEqual(["作者定的文风：冷峻", expect.stringContaining("不解释。")]);
});

it("says what is wrong before anything is started", async () => {
  expect(await desk.write({})).toMatchObject({ title: "write_chapter", output: expect.stringMatching(/^Error: /) });
  desk.plan({ scene_graph: { nodes: [] } });
  const refusal = async () => (await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF })).output;
  expect(await refusal()).toContain("（needs_plot）");

  const scene = (id: string, chapter: number, more: object = {}) => ({
    ...{ id, storyTime: chapter, presentationOrder: { chapter, pos: 0 }, ...more },
  });
  const creative_brief = { rawRequirement: "写江" };
  // Seen from index 0, s0 is 0 chapters away and s9 is 9, so s0 comes first although it stands
  // second here. The scene without a title appears by its id, and the one that has an episode is
  // left out.
  const nodes = [scene("s9", 9), scene("s0", 0, { title: "雾里" }), scene("taken", 0, { episodeId: "ep-2" })];
  const episode_outlines = [{ id: "ep-1", index: 0, title: "渡口" }];
  desk.plan({ creative_brief, episode_outlines, scene_graph: { nodes } });
  expect(await refusal()).toMatch(/（needs_chapter_brief）.*\n.*：雾里（s0）、s9。.*episodeId「ep-1」/);
  // A text without an episode would be written, paid for and never become a chapter.
  const scene_graph = { nodes: [scene("s0", 0, { episodeId: "ep-1" })] };
  desk.plan({ creative_brief, scene_graph, episode_outlines: [], novel: {} });
  expect(await refusal()).toMatch(/^集纲里还没有「ep-1」这一集/);
  // Holds for all the refusals above: not one node has run for them.
  expect(desk.nodesRun).toEqual([]);
});

it("tells the page and the leader of a run that failed, and frees the project", async () => {
  // The chain itself throws here, unlike the failing node below, so no node is there to report the
  // error and the page has to learn of it from the event for the whole run.
  vi.spyOn(desk.runtime, "runChapterChain").mockRejectedValueOnce(new Error("no chain"));
  const broken = await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  expect(broken).toMatchObject({ title: "write_chapter: ep-1", output: "Chapter chain failed: no chain" });
  expect(desk.chainEvents).toMatchObject([{ data: { nodeId: "__chain_run__", status: "error" } }]);

  desk.answers["draft-writer-agent"] = [new Error("provider gone")];
  const failed = await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF });
  expect(failed.output).toMatch(/provider gone/);
  expect(desk.chainEvents.at(-1)?.data).toMatchObject({ nodeId: "__chain_run__", status: "error" });
  // Shows that neither failure has left the project held: the next call is not refused and gets as
  // far as a draft.
  expect((await desk.write({ episodeId: "ep-1", chapterBrief: BRIEF })).metadata?.type).toBe("chapter_review");
});
