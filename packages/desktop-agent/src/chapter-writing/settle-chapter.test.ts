/*
 * Tests what becomes of a text once the chain is through with it: landed in a file, offered as a
 * candidate, kept after a failure, or dropped. Each test queues answers for single nodes by their
 * id, calls write_chapter through the desk, and then looks at the reply, at the nodes that ran or
 * at the calls to the landing function. That function is one mock shared by the whole file, so no
 * test lands a chapter with the real one.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { says } from "../../../../tests/support/agent-runtime";
import { BRIEF, type ChapterDesk, openChapterDesk } from "../../../../tests/support/chapter-desk";
import { setLandChapterFn } from "../chapter-runs/land-chapter-function";
import type { RunSnapshot } from "../contracts/chapter-chain";
import type { LandChapter } from "../contracts/production-functions";

let desk: ChapterDesk;
const landChapter = vi.fn<LandChapter>();
// Registered a single time for the file, which is why the mock below is reset and not replaced by
// a new one.
setLandChapterFn(landChapter);

beforeEach(() => {
  desk = openChapterDesk();
  // The reset also drops implementations and queued rejections that an earlier test has left, so
  // that each test begins with a landing that succeeds.
  landChapter.mockReset().mockResolvedValue({ chapterId: "ch-1", path: "正文/渡口.md", text: "" });
});
afterEach(() => {
  vi.restoreAllMocks();
  desk.close();
});

const write = (episodeId: string) => desk.write({ episodeId, chapterBrief: BRIEF });
/** Also past the author's last look at the text. */
async function writeToTheEnd(episodeId: string) {
  // Where the first call stops at the review card, the second one accepts the draft. In auto mode
  // the first call already goes to the end, and calling again would start another run.
  const reply = await write(episodeId);
  return reply.metadata?.type === "chapter_review" ? write(episodeId) : reply;
}

// In auto mode the landing gets the whole text. In suggest mode it gets an empty one, which makes
// a chapter with just a heading, and the text itself goes to the author as a candidate.
it.each([
  ["auto", "ep-3：船靠了岸。", "auto 档正文已随文件直落"],
  ["suggest", "", "骨架章——正文随候选在工作台审阅落盘"],
] as const)("makes the missing chapter of an accepted text in mode %s", async (mode, content, how) => {
  desk.runtime.setSessionPermissionMode(desk.leader.id, mode);
  // Gives back the text as a file would hold it: with content, the heading, a blank line and the
  // text; with empty content, the heading and its line break alone.
  landChapter.mockImplementation(async (_, { candidate }) => ({
    chapterId: "第03章-夜渡",
    path: "chapters/第03章-夜渡.md",
    text: `# 夜渡\n${candidate.content && `\n${candidate.content}`}`,
  }));
  const { output, metadata } = await writeToTheEnd("ep-3");
  // One call is expected in suggest mode too, although writing took two: the pause before the
  // acceptance must not make a chapter. The word count stays at 10 even where the content is
  // empty, because it belongs to the text and not to the bare chapter.
  expect(landChapter).toHaveBeenCalledExactlyOnceWith(
    desk.projectPath,
    expect.objectContaining({ episodeId: "ep-3", candidate: { title: "夜渡", content, wordCount: 10 } }),
    { isReadBack: true },
  );
  expect(output).toContain(`已自动建章 chapters/第03章-夜渡.md 并经磁盘派生登记（章未注册救场）：${how}。`);
  const created = {
    chapterId: "第03章-夜渡",
    candidate: { title: "夜渡", content: "# 夜渡\n\nep-3：船靠了岸。", wordCount: 10 },
  };
  // What stands in its file is offered no more.
  if (mode === "auto") expect(metadata).toMatchObject({ summary: { chapter_accept: created } });
  else expect(metadata).toMatchObject({ field: "chapter_candidate", data: created });
});

it("makes no chapter of a text that nobody has accepted", async () => {
  // An escalated text has not been accepted by anyone, and ep-3 has no chapter that could take it
  // as a candidate either.
  desk.answers["route-agent"] = [{ decision: "escalate_user", reason: "拿不准" }];
  const escalated = await write("ep-3");
  expect(escalated.output).toContain("灰区裁决：但无章节候选（这一集还没有章节");

  // The second way to end without a chapter: the author accepts, but the turn is stopped while the
  // ledgers read the text.
  desk.answers["world-merge-node"] = [() => desk.stop.abort()];
  expect((await desk.write({ episodeId: "ep-3" })).metadata).not.toHaveProperty("type");
  expect(landChapter).not.toHaveBeenCalled();
});

it("saves an accepted text that could not be read back, and says where it is", async () => {
  // Several failures are queued because more than one of the writes below gets as far as this
  // node.
  desk.answers["world-merge-node"] = [1, 2, 3, 4].map(() => new Error("disk full"));
  const landed = await write("ep-1");
  // The flag is false because the ledgers failed to read the text, and the chapter is landed all
  // the same, so that the final draft does not hang on the extraction.
  expect(landChapter).toHaveBeenCalledExactlyOnceWith(
    desk.projectPath,
    expect.objectContaining({ chapterId: "ch-1", candidate: expect.objectContaining({ content: "ep-1：船靠了岸。" }) }),
    { isReadBack: false },
  );
  expect(landed.output).toContain("——正文已先落盘 正文/渡口.md（终稿不随提取中断丢失）。");

  // Now the landing fails as well, and the reply has to name the one place where the text still
  // is.
  landChapter.mockRejectedValueOnce(new Error("disk full"));
  expect((await write("ep-1")).output).toContain("——正文仍在链快照与摘要中（draftText），未被丢弃。");

  desk.runtime.setSessionPermissionMode(desk.leader.id, "readonly");
  // Forgets the earlier calls but keeps the behaviour, so the last check speaks for the readonly
  // mode alone.
  landChapter.mockClear();
  await write("ep-1");
  expect((await writeToTheEnd("ep-1")).output).toContain("——正文仍在链快照与摘要中（draftText），未被丢弃。");
  expect(landChapter).not.toHaveBeenCalled();
});

it("says where a written text lies that came into no chapter", async () => {
  // Rejects for the rest of the test, unlike the single rejection used above.
  landChapter.mockRejectedValue(new Error("disk full"));
  expect((await write("ep-3")).output).toContain("——新章的文件没有写成（disk full），写好的这一稿存在 .brimel");
  desk.answers["route-agent"] = [new Error("provider gone")];
  const broken = (await write("ep-1")).output;
  // Takes the path out of the reply itself. If the sentence is missing, the path is empty and
  // reading it fails the test.
  const [, file = ""] = /没有落盘——写好的这一稿存在 (.*)。/.exec(broken) ?? [];
  expect(readFileSync(join(desk.projectPath, file), "utf8")).toBe("ep-1：船靠了岸。");
});

it("offers the director's plans to the author, by the version that was read", async () => {
  desk.runtime.setSessionPermissionMode(desk.leader.id, "suggest");
  desk.plan({ field_metadata: { info_release_map: { version: 4 } } });
  const directive = { mode: "sustain_unknown", actions: ["withhold"] };
  // The model's answer is plain text holding JSON, with one entry for the scene of ep-1; the patch
  // addresses it by an id made of "director:" and that scene.
  desk.generate.mockResolvedValue(says(JSON.stringify({ entries: [{ sceneRef: "s-ep-1", directive }] })));
  const { output, metadata } = await write("ep-1");
  expect(metadata?.infoReleasePatch).toMatchObject({
    type: "field_patch",
    field: "info_release_map",
    action: "edit",
    fieldVersion: 5,
    data: [{ path: ["entries", { id: "director:s-ep-1" }], value: { directive } }],
  });
  expect(output).toContain("\n\n已生成信息释放计划（info_release_map，1 条 entry）--导演产出的信息操控指令");
});

it("gives up an escalated text without a word when the turn was stopped", async () => {
  // The stop comes while the node is still at work, and its decision arrives after it. Were the
  // stop not looked at again, the run would act on that decision, and another node would follow.
  desk.answers["route-agent"] = [
    () => {
      desk.stop.abort();
      return { decision: "escalate_user", reason: "拿不准" };
    },
  ];
  Object.assign(desk.leader, { participationGear: "hands_off", trustAdjudication: true, hardEscalatePolicy: "auto" });
  await write("ep-1");
  expect(desk.nodesRun.at(-1)).toBe("route-agent");
});

it("skips a suspended chapter once, and then does what the author has chosen", async () => {
  const suspended = { kind: "research_contradiction", rounds: 1 };
  // Leaves the mark of a suspension in the run's artifacts and returns an empty draft, as a writer
  // does who has not begun.
  const suspend = ({ artifacts }: RunSnapshot) => {
    artifacts.research_brief = { suspended };
    return { title: "", text: "" };
  };
  // Three suspensions serve the first three writes. The fourth finds the queue empty, gets the
  // desk's usual draft, and so ends with a candidate.
  desk.answers["draft-writer-agent"] = [suspend, suspend, suspend];
  const skipped = await write("ep-1");
  expect(skipped.output).toContain("本章已按全自动档安全自决跳过");
  expect(skipped.metadata).not.toHaveProperty("type");
  // The skip must leave no snapshot behind, or the next write would take up the old run instead of
  // starting the chapter again.
  expect(desk.runtime.getChainSnapshot(desk.leader.id)).toBeUndefined();

  const stopped = await write("ep-1");
  expect(stopped.output).toContain("\n\n本章已是第 2 次挂起");
  expect(stopped.metadata).toMatchObject({ type: "chapter_review", researchSuspension: suspended });

  // The policy is changed between the second and the third suspension: before, the author was
  // asked; now the third one in a row gives the chapter up.
  desk.leader.hardEscalatePolicy = "auto";
  const abandoned = await write("ep-1");
  expect(abandoned.output).toContain("【本章已终弃】同章连续 3 次出发核查挂起（任务卡与资料反复矛盾）");
  expect(abandoned.metadata).not.toHaveProperty("type");
  expect((await write("ep-1")).metadata).toMatchObject({ field: "chapter_candidate" });
});
