/*
 * Runs the chapter writer's node against a scripted model and checks what it returns, what it
 * leaves in the run's artifacts and what it archives on disk. The helper that performs one run
 * takes the model's replies as a list and hands back the requests, so that a test can check the
 * prompts as well as the outcome. Runs within one test share a temporary project directory, which
 * is how a later run finds the research of an earlier one for the same episode.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ResearchBrief } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { useShippedPrompts } from "../../../../../tests/support/shipped-prompts";
import { answerTools } from "../../../../../tests/support/tools-in-memory";
import type { RunSnapshot } from "../../contracts/chapter-chain";
import type { GenerateCall, GenerateReply } from "../../contracts/model-call";
import { createAbortError } from "../../runs/abort";
import { logger } from "../../runs/logger";
import { FS_ARCHIVE_IO } from "../chapter-archive";
import type { VerificationOutcome } from "./escalate-belt";
import { buildPhase1Prompt, castDeclarationPrompt } from "./phase-prompts";
import type { ResearchVerifier } from "./research-chapter";
import { WRITER_READONLY_TOOL_IDS } from "./research-tools";
import { createWriterNode, type WriterDependencies } from "./writer-node";

useShippedPrompts();

let project: string;
beforeEach(() => {
  // With a shared directory a test would find the archive that another test left for episode e1,
  // and skip the research it means to exercise.
  project = mkdtempSync(join(tmpdir(), "novel-"));
  logger.level = "silent";
  offerTools(WRITER_READONLY_TOOL_IDS);
});
afterEach(() => {
  rmSync(project, { recursive: true });
  vi.restoreAllMocks();
});

/**
 * Calling it again replaces the tools offered before; tests do so with fewer ids to take tools
 * away.
 */
const offerTools = (ids: readonly string[]) => answerTools(Object.fromEntries(ids.map((id) => [id, () => ({})])));

/** The prompts' own examples, so that each proves to be a good reply. */
const exampleOf = (prompt: string) => prompt.match(/^\{.*\}$/m)![0];
/**
 * Kept as text, since it is sent back as a model reply and altered by string replacement.
 */
const BRIEF = exampleOf(buildPhase1Prompt());
const CAST = exampleOf(castDeclarationPrompt());
const DRAFT = '{"title":"半截封皮","text":"灰堆是凉的。"}';
/**
 * What the node makes of that reply.
 */
const draft = { stateKey: "draft.initial", artifact: { title: "半截封皮", text: "灰堆是凉的。" } };

/**
 * Fields given here win over those of the example.
 */
const briefWith = (found: Partial<ResearchBrief>) => JSON.stringify({ ...JSON.parse(BRIEF), ...found });
const deviation = { scene_ref: "s1", plan_says: "下山", brief_says: "留下", reason: "腿伤" };
/**
 * A reply that asks for a tool costs one round and does not end the phase.
 */
const QUERY: Partial<GenerateReply> = { toolCalls: [{ id: "1", name: "get_entry", arguments: "{}" }] };

/** One run of the node, with the model's replies in turn. Tells what the model was asked. */
async function write(
  replies: (string | Partial<GenerateReply> | Error)[],
  artifacts: Record<string, unknown> = {},
  deps: Partial<WriterDependencies> = {},
) {
  const requests: GenerateCall[] = [];
  // Takes the replies off the caller's list. An Error among them is thrown, to play a provider
  // that fails, and so is one when the list has run out.
  const generate: WriterDependencies["generate"] = async (call) => {
    requests.push(call);
    const reply = replies.shift();
    if (reply === undefined) throw new Error("nothing left to say");
    if (reply instanceof Error) throw reply;
    // Two pieces for each reply. The four replies of the first test make eight, of which five
    // reach the listener: the text of the two research replies and of the declaration is held
    // back.
    for (const type of ["reasoning", "text"] as const) call.onDelta?.({ type, delta: "…" });
    return { content: "", finishReason: "stop", ...(typeof reply === "string" ? { content: reply } : reply) };
  };
  // The given artifacts are spread last, so a test can replace the card. Another goal leads to
  // research anew, and an empty chapter_brief_input leaves no episode, hence no archive.
  const card = { chapter_brief: { goal: "对信" }, chapter_brief_input: { episodeId: "e1" } };
  const run = { projectPath: project, artifacts: { ...card, ...artifacts } } as unknown as RunSnapshot;
  const now = () => "2026-03-01T00:00:00.000Z";
  const result = await createWriterNode({ generate, now, ...deps }).run({ requirement: "e1", run });
  // The last message is what the model had to answer at that moment.
  const prompts = requests.map(({ messages }) => messages.at(-1)!.content);
  return { result, requests, prompts, artifacts: run.artifacts };
}

/**
 * Gives one outcome for each check, in order, so the list must be as long as the number of checks
 * that the test expects.
 */
const verifierSaying =
  (...outcomes: VerificationOutcome[]): ResearchVerifier =>
  async () =>
    outcomes.shift()!;
/**
 * A failed check with one gap. The description and the hint both turn up in the prompt for the
 * next look-up.
 */
const gaps = (desc: string): VerificationOutcome => ({
  kind: "gaps",
  verdict: {
    checklist: { entities_checked: true, sources_grounded: true, gaps_cleared: false, contradictions_zero: true },
    pass: false,
    gaps: [{ desc, source_hint: "第011章" }],
    suggestions: [],
    archive_issues: [],
  },
});
const archived = () => FS_ARCHIVE_IO.read(project, "e1");

// The stale cast and suspension among the artifacts are there to be cleared. QUERY and BRIEF are
// the two research rounds, DRAFT ends the writing and CAST the declaration.
test("researches, writes and says who is there; the next run of the same card only writes", async () => {
  const onNodeDelta = vi.fn();
  const first = await write(
    [QUERY, BRIEF, DRAFT, CAST],
    { cast_declaration: {}, research_brief: { suspended: {} } },
    { taskType: "writer-draft", selfcheckModelRef: { keyId: "k", modelId: "careful" }, onNodeDelta },
  );
  expect(first.result).toEqual(draft);
  expect(first.artifacts).toMatchObject({
    research_brief: { brief: JSON.parse(BRIEF), rounds: 2, verifyRounds: 1, verified: true },
    cast_declaration: { source: "declared", declaration: { present: [{ name: "贺四" }, { card: "柳三娘" }] } },
  });
  expect(first.artifacts.research_brief).not.toHaveProperty("suspended");
  const { requests } = first;
  // Research goes to the selfcheck model under its own task type. The writer has no model
  // reference here, so the later two requests show undefined.
  expect(requests.map(({ taskType, modelRef }) => [taskType, modelRef?.modelId])).toEqual([
    ["writer-selfcheck", "careful"],
    ["writer-selfcheck", "careful"],
    ["writer-draft", undefined],
    ["writer-draft", undefined],
  ]);
  // A Set compares objects by identity, so size 1 means that the four requests open with the very
  // same message object.
  expect(new Set(requests.map(({ messages }) => messages[0])).size).toBe(1);
  // The declaration is asked for at the end of the same conversation, with the research and the
  // chapter still in it.
  expect(requests[3]?.messages.map(({ content }) => content)).toEqual(expect.arrayContaining([BRIEF, DRAFT]));
  expect(onNodeDelta.mock.calls.map(([{ phase, channel }]) => `${phase}:${channel}`)).toEqual([
    "research:reasoning",
    "research:reasoning",
    "writing:reasoning",
    "writing:text",
    "declaration:reasoning",
  ]);

  // There is no brief among the replies: had the node researched again, it would have used up
  // DRAFT for that.
  const again = await write([DRAFT, CAST]);
  expect(again.result).toEqual(draft);
  expect(again.requests[0]?.messages[1]?.content).toContain(`【上轮调查简报（复用）】`);
  expect(again.artifacts.research_brief).toMatchObject({ reused: true, verified: true });
  // Another goal changes the hash of the card, so the archived research no longer counts as that
  // of this chapter.
  const changed = await write([BRIEF, DRAFT, CAST], { chapter_brief: { goal: "上船" } });
  expect(changed.artifacts.research_brief).not.toHaveProperty("reused");
});

// Each of the first two verdicts leads to one more request, which names its gap. The third leads
// to none and becomes the suspension, so three briefs make three rounds and three checks.
test("looks up what the verifier misses, and leaves it to the author after the third time", async () => {
  const verifier = verifierSaying(gaps("手伤"), gaps("船钱"), gaps("天色"));
  const { result, prompts, artifacts } = await write([BRIEF, BRIEF, BRIEF], {}, { verifier });
  expect(prompts.slice(1)).toEqual([
    expect.stringContaining("- 手伤（线索：第011章）"),
    expect.stringContaining("- 船钱（线索：第011章）"),
  ]);
  const suspended = { kind: "verify_exhausted", rounds: 3, gaps: [{ desc: "天色", source_hint: "第011章" }] };
  expect(result).toEqual({ stateKey: "research_brief", artifact: artifacts.research_brief });
  expect(result.artifact).toMatchObject({ suspended, rounds: 3, verifyRounds: 3 });
  // The archive holds the suspension too, because the next run reads the author's answer from
  // there.
  expect(await archived()).toMatchObject({ verified: false, suspension: suspended });
});

// Approvals add up over the runs. The second run approves s1 and is stopped by s2; the third joins
// the approved s1 with the s2 just shown, so a brief that declares both passes.
test("going on with the same card approves the deviations that the author was shown, for good", async () => {
  const other = { ...deviation, scene_ref: "s2" };
  const first = await write([briefWith({ deviations: [deviation] })]);
  expect(first.result.artifact).toMatchObject({ suspended: { evidence: { deviations: [deviation] } } });

  const second = await write([briefWith({ deviations: [other] })]);
  expect(second.prompts[0]).toMatch(/【已批准的偏离（作者已决断）】\n- 场 s1.*“下山”.*“留下”（腿伤）/);
  expect(second.result.stateKey).toBe("research_brief");

  const third = await write([briefWith({ deviations: [deviation, other] }), DRAFT, CAST]);
  expect(third.result).toEqual(draft);
  expect((await archived())?.decision).toMatchObject({ cardChanged: false, approvedDeviations: [deviation, other] });

  // A changed card drops the approvals. The contradiction suspends the chapter although this
  // verifier would let the research pass.
  const contradiction = briefWith({ issues: [{ desc: "信在谁手里", severity: "contradiction" }] });
  const verifier = verifierSaying({ kind: "pass", degraded: true });
  const fourth = await write([contradiction], { chapter_brief: { goal: "上船" } }, { verifier });
  expect(fourth.prompts[0]).not.toContain("已批准的偏离");
  expect(fourth.result.artifact).toMatchObject({ suspended: { kind: "research_contradiction", rounds: 1 } });
});

test("research that could not be checked is checked in the next run", async () => {
  // The first outcome serves the first run. The next run checks the archived brief, gets a gap,
  // spends one round on it and passes at the second check.
  const verifier = vi.fn(verifierSaying({ kind: "pass", degraded: true }, gaps("手伤"), { kind: "pass" }));
  expect((await write([BRIEF, DRAFT, CAST], {}, { verifier })).result).toEqual(draft);
  expect(await archived()).toMatchObject({ verified: false, verifyDegraded: true });
  const next = await write([BRIEF, DRAFT, CAST], {}, { verifier });
  expect(next.artifacts.research_brief).toMatchObject({ reused: true, rounds: 1, verifyRounds: 2, verified: true });
  expect(await archived()).toMatchObject({ verified: true });
});

/**
 * A replacement without the global flag changes the first source alone; one blank source is enough
 * to have the brief refused.
 */
const noSource = BRIEF.replace(/"source":"[^"]*"/, '"source":" "');
// The second row needs two bad briefs, for the first attempt and its retry. Neither row has a cast
// reply, since a chapter written in one answer declares none.
test.each<[string, readonly string[], string[], string | undefined]>([
  ["there are no tools", [], [DRAFT], "research_tools_unavailable"],
  ["a fact has no source", WRITER_READONLY_TOOL_IDS, [noSource, noSource, DRAFT], "research_brief_parse_failed"],
])("writes in one answer when %s", async (_, tools, replies, reason) => {
  offerTools(tools);
  const { result, artifacts } = await write(replies, { cast_declaration: {} });
  expect(result).toEqual(draft);
  expect(artifacts.research_brief).toEqual({ degraded: true, reason });
  // The old declaration goes even though no new one takes its place.
  expect(artifacts).not.toHaveProperty("cast_declaration");
});

test("rewrites a single passage without research", async () => {
  const provenance = { rawUserInstruction: "短些", compilerNote: "" };
  // The scope is what makes this a passage. The quote is six characters long, hence the range from
  // 0 to 6.
  const revision_intent = {
    change: { summary: "短些" },
    lockedItems: [],
    rationale: { source: "user-directive", note: "" },
    provenance,
    scope: { anchor: { quote: "灰堆是凉的。", prefix: "", suffix: "", rangeHint: { from: 0, to: 6 } } },
  };
  const passage = { title: "", text: "", passageText: "灰凉了。" };
  const stored = { "draft.initial": draft.artifact, revision_intent, research_brief: { brief: {}, suspended: {} } };
  const { result, artifacts } = await write([JSON.stringify(passage)], stored);
  // Title and text stay those of the stored draft, though the reply left both empty.
  expect(result.artifact).toEqual({ ...draft.artifact, passageText: "灰凉了。" });
  // The suspension alone is taken out; the rest of the artifact stays.
  expect(artifacts.research_brief).toEqual({ brief: {} });
});

test("a chapter without any JSON around it is taken once nothing better comes, whatever the model says after it", async () => {
  // 1200 characters, so the three of the later reply cannot displace it as the longest.
  const chapter = "灰堆是凉的。".repeat(200);
  for (const next of ["写不出", new Error("quota")]) {
    const { result } = await write([BRIEF, chapter, next], { chapter_brief: {} });
    expect(result).toEqual({ stateKey: "draft.initial", artifact: { title: "", text: chapter } });
  }
  // JSON that breaks off is not taken for a plain chapter. The reply goes to a file as it came,
  // and the error names that file by its path within the project.
  const cutOff = `{"title":"灰堆","text":"${chapter}`;
  const { result } = await write([BRIEF, cutOff, new Error("quota")], { chapter_brief: {} });
  const { message, keptReply } = result.artifact as Record<string, string>;
  expect(message).toContain(keptReply);
  expect(readFileSync(join(project, keptReply ?? ""), "utf8")).toBe(cutOff);
});

test("what has come of a chapter when its provider goes away for good is kept", async () => {
  // Tells the research by its prompt and answers it. Any other request streams two pieces and
  // fails, so no whole reply ever arrives and what was streamed is all there is to keep.
  const generate: WriterDependencies["generate"] = async (call) => {
    const isResearch = call.messages.at(-1)?.content === buildPhase1Prompt();
    if (isResearch) return { content: BRIEF, finishReason: "stop" };
    for (const delta of ["灰堆", "是凉的"]) call.onDelta?.({ type: "text", delta });
    throw new Error("gateway timeout");
  };
  // The listener is needed: without one the node does not follow the stream.
  const { result } = await write([], { chapter_brief: {} }, { generate, onNodeDelta: vi.fn() });
  const { keptReply = "" } = result.artifact as Record<string, string>;
  expect(readFileSync(join(project, keptReply), "utf8")).toBe("灰堆是凉的");
});

test("a failure is told beside the draft that the run holds, never in its place", async () => {
  // The state key is the node's own id, not that of the draft, so the error cannot overwrite a
  // chapter.
  const messageOf = async (...input: Parameters<typeof write>) => {
    const { result } = await write(...input);
    expect(result).toMatchObject({ stateKey: "draft-writer-agent", artifact: { error: true } });
    return (result.artifact as { message: string }).message;
  };
  expect(await messageOf([new Error("quota")])).toBe("quota");
  // Both attempts at writing are unreadable. The second has seven characters against three, so it
  // is the one that is kept.
  const unreadable = await messageOf([BRIEF, "写不出", "{灰堆是凉的。"]);
  const [, file = ""] = /^draft-writer 阶段二（写作）失败（parse_failed：.+）。.*存在 (.+)$/.exec(unreadable) ?? [];
  expect(readFileSync(join(project, file), "utf8")).toBe("{灰堆是凉的。");
  expect(await messageOf([QUERY, QUERY], { chapter_brief: {} }, { maxRounds: 2 })).toMatch(
    /^写手查询循环熔断（tool_loop_fuse）：tool_loop_fuse.*maxRounds=2/,
  );
  // The first attempt used up what both may use.
  expect(await messageOf([QUERY, "查完了"], { chapter_brief: {} }, { maxRounds: 2 })).toContain("maxRounds=2");
  offerTools(WRITER_READONLY_TOOL_IDS.slice(1));
  // No replies are given, because the node stops before it asks the model.
  expect(await messageOf([])).toBe(
    "draft-writer 只读工具集接线缺失：query_story（registry 未解析到，检查 builtin 注册）",
  );
  offerTools(WRITER_READONLY_TOOL_IDS);
  // An abort has to leave the node as an exception; as an artifact it would look like a finished
  // run.
  await expect(write([createAbortError()], { chapter_brief: {} })).rejects.toMatchObject({ name: "AbortError" });
});

// An unreadable declaration takes two replies, the first and its retry, while a failing provider
// ends the phase at once.
test.each([
  ["cast_declaration_parse_failed", [CAST.replace(/"synopsis":"[^"]*"/, '"synopsis":" "'), "{}"]],
  ["cast_declaration_llm_failed", [new Error("quota")]],
])("the draft stands without a cast: %s", async (reason, replies) => {
  const { result, artifacts } = await write([BRIEF, DRAFT, ...replies], { chapter_brief_input: {} });
  expect(result).toEqual(draft);
  expect(artifacts.cast_declaration).toEqual({ degraded: true, reason });
  // Without an episode there is nowhere to archive the research, and the chapter is written all
  // the same.
  expect(await archived()).toBeUndefined();
});
