/*
 * Runs conversations with the leader in the built application against a scripted model server, on
 * a fresh sample project for each test. Messages go through the page's desktop API; what comes
 * back is checked in the streamed events, in the stored session, in the requests the server
 * received and in the project's files. The tests cover a long conversation that is compacted and
 * outlives a kill, turns that fail or are stopped, and one set of changes run in suggest and in
 * auto mode. Files and model settings must be in place before the application starts.
 */
import { appendFileSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import {
  type AgentSession,
  type AgentStreamEvent,
  type PermissionMode,
  type ProjectDocument,
  relationshipGraphSchema,
  type ToolEvent,
} from "@tessary/shared-contracts";
import { dump, load } from "js-yaml";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { type ModelServer, type ScriptedReply, startModelServer } from "../support/model-server";
import { makeSampleProject } from "../support/sample-project";
import { storeModelKey } from "../support/stored-model-key";

let home: string;
let folder: string;
let server: ModelServer;
let application: RunningApplication;

beforeEach(async () => {
  home = temporaryHome();
  folder = join(home, "Documents", "Tessary", "雾江灯谱");
  makeSampleProject({ folder, chapters: 12 });
  server = await startModelServer();
  storeModelKey(home, server);
  // A window that a conversation outgrows. It counts once the author has given the model to the dialogue.
  const settings = join(home, ".brimel", "model");
  appendFileSync(join(settings, "keys", "key_001.yaml"), "models.0.defaults.contextWindow: 200000\n");
  writeFileSync(join(settings, "task-models.yaml"), "dialogue.keyId: key_001\ndialogue.modelId: writer-large\n");
  application = await startBuiltApplication({ home });
});
afterEach(async () => {
  // The process ends first, so it no longer uses the server or the home directory when they go.
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

const createSession = (mode: PermissionMode = "auto"): Promise<string> =>
  application.page.evaluate(
    async ({ projectPath, mode }) => {
      // This callback runs in the page and can't see the variables of the test process; whatever
      // it needs is passed in as the argument.
      const api = window.brimelDesktop;
      await api.ensureProjectRegistration({ name: "雾江灯谱", type: "novel", localFingerprint: projectPath });
      return (await api.createAgentSession({ agentName: "writer", projectPath, mode })).id;
    },
    { projectPath: folder, mode },
  );

const readSession = (sessionId: string): Promise<AgentSession> =>
  application.page.evaluate(
    async ({ sessionId, folder }) => {
      const session = await window.brimelDesktop.getAgentSession(sessionId, folder);
      // Rejects for a missing session, so a poll or an assertion doesn't go on with an empty
      // value.
      if (!session) throw new Error("The session is gone");
      return session;
    },
    { sessionId, folder },
  );

/** What the page hears of one message, up to the answer of its request. `stopAt`: the author then presses stop. */
const say = (sessionId: string, content: string, stopAt?: AgentStreamEvent["type"]) =>
  application.page.evaluate(
    async ({ stopAt, ...message }) => {
      const api = window.brimelDesktop;
      const events: AgentStreamEvent[] = [];
      // Listening starts before the message is sent, so that the first events are heard too.
      const endListening = api.onAgentStreamEvent((event) => {
        events.push(event);
        // The stop is not awaited: the listener must return while the message's own request is
        // still open.
        if (event.type === stopAt) void api.abortAgentRun(message.sessionId);
      });
      const answer = await api.streamAgentMessage(message);
      endListening();
      return { answer, events };
    },
    { sessionId, content, stopAt },
  );

/** The order of events, with the pieces of one answer as one. */
function road(events: readonly AgentStreamEvent[]): string[] {
  const names = events.map(({ type, data }) => (type === "child" ? `child ${data.event.type}` : type));
  // Drops a delta that follows the same name: delta, delta, assistant becomes delta, assistant.
  // Two tool events in a row stay two, because other names are kept even when they repeat.
  return names.filter((name, at) => !name.endsWith("delta") || name !== names[at - 1]);
}

test("the leader answers a long conversation with tools and a child agent, and a killed process loses none of it", async () => {
  const sessionId = await createSession();
  const summary = "- 镇子在河边，夜里点灯。";
  // A request that offers no tools is taken as the one that asks for a summary; the leader's and
  // the child's requests do offer them.
  server.answer(({ body }) => (body.tools ? "记下了。" : summary));
  // Eleven characters 7000 times make 77,000 a draft, so seven drafts bring about 539,000
  // characters into a window of 200,000 tokens.
  const draft = "河边的镇子，夜里点灯。".repeat(7000);
  const drafts: AgentStreamEvent[] = [];
  for (let at = 1; at <= 7; at++) drafts.push(...(await say(sessionId, `第 ${at} 稿：${draft}`)).events);
  expect(road(drafts)).toContain("compaction");

  const question = "灯的设定前后一致吗？";
  const twoTools = [
    { id: "files", name: "list_files", input: {} },
    { id: "document", name: "read_file", input: { filePath: "project.yaml", limit: 3 } },
  ];
  const task = { agentType: "continuity-checker", prompt: "查每一章的灯。" };
  // Counts the tool results in the latest request, which tells the script how far the turn is:
  // none leads to the two tools, two to the child agent, and three to the closing answer. The
  // drafts before used no tools, so the count starts at zero.
  const toolsDone = () => server.requests.at(-1)?.body.messages?.filter(({ role }) => role === "tool").length;
  server.answer(({ prompt, body }): ScriptedReply => {
    if (!body.tools) return summary;
    // The child sees its task without the author's question. A later request of the leader may
    // contain both, and must fall through to the counts below.
    if (prompt.includes(task.prompt) && !prompt.includes(question)) return "第三章的灯是灭的。";
    if (toolsDone() === 0) return { text: "我先看看。", toolCalls: twoTools };
    if (toolsDone() === 2) return { toolCalls: [{ id: "child", name: "spawn_agent", input: task }] };
    return "不一致：第三章的灯是灭的。";
  });
  const { answer, events } = await say(sessionId, question);

  expect(answer).toEqual({ status: "completed" });
  // Three rounds with the model, each opened by context-usage. The first reports its two tools
  // separately; in the second, the child's events come before the result of the call that started
  // it.
  expect(road(events)).toEqual([
    ...["context-usage", "delta", "assistant", "tool", "tool"],
    ...["context-usage", "delta", "assistant", "child started", "child delta", "child assistant", "tool"],
    ...["context-usage", "delta", "assistant", "done"],
  ]);
  const results = events.flatMap((event) => (event.type === "tool" ? event.data.results : []));
  expect(results.map(({ toolCallId, output }) => [toolCallId, output.split("\n")[0]])).toEqual([
    ["files", "chapters/"],
    ["document", "1\tmeta:"],
    ["child", "第三章的灯是灭的。"],
  ]);
  // The summary has to reach the model in the last round as well, after three tool results have
  // been added.
  expect(server.requests.at(-1)?.prompt).toContain("镇子在河边，夜里点灯。\n");

  const { messages } = await readSession(sessionId);
  // The reply stalls after four characters, so the turn is still open when the process is killed.
  server.answer(() => ({ text: "好的，我这就", breakOff: { afterCharacters: 4, how: "stalled" } }));
  void say(sessionId, "那就改第三章。").catch(() => undefined);
  // Waits until the session has stored something of the new turn; a kill before that would leave
  // nothing to restore.
  await expect.poll(async () => (await readSession(sessionId)).messages.length).toBeGreaterThan(messages.length);
  await application.kill();

  application = await startBuiltApplication({ home });
  await expect.poll(async () => (await readSession(sessionId)).status).toBe("idle");
  const restored = await readSession(sessionId);
  // The old messages must come back unchanged, and the author's last message must stand directly
  // behind them, although its answer was cut off.
  expect(restored.messages.slice(0, messages.length)).toEqual(messages);
  expect(restored.messages.at(messages.length)?.content).toBe("那就改第三章。");
  server.answer(() => "接着改。");
  expect((await say(sessionId, "继续。")).answer).toEqual({ status: "completed" });
});

test("a turn that fails says why and keeps what had arrived, and the next message works", async () => {
  const sessionId = await createSession();
  const readMissing = { toolCalls: [{ name: "read_file", input: { filePath: "chapters/没有.md" } }] };
  const lastMessages = async (count: number) =>
    (await readSession(sessionId)).messages.slice(-count).map(({ kind, content }) => [kind, content]);
  // A completed turn after each failure shows that the session is not stuck in its error or
  // stopped state.
  const goOn = async () => {
    server.script("好，接着来。");
    expect((await say(sessionId, "继续。")).answer).toEqual({ status: "completed" });
  };

  server.answer(() => ({ status: 401 }));
  const refused = await say(sessionId, "你好。");
  expect(refused.answer).toMatchObject({ status: "error", message: expect.stringContaining("Incorrect API key") });
  expect(refused.events.at(-1)).toMatchObject({ type: "error", data: { message: expect.stringContaining("API key") } });
  expect(await readSession(sessionId)).toMatchObject({ status: "error" });
  await goOn();

  // Four characters are exactly the first sentence, 第一句。, so that is the text which has to be kept
  // as a partial answer.
  server.script({ text: "第一句。第二句。", breakOff: { afterCharacters: 4, how: "connection-lost" } });
  expect((await say(sessionId, "写两句。")).answer).toMatchObject({ status: "error" });
  expect(await lastMessages(1)).toEqual([["aborted_partial", "第一句。"]]);
  await goOn();

  // A tool that fails does not fail the turn: its error goes to the model as a result, and the
  // second reply ends the turn normally.
  server.script(readMissing, "没有这一章。");
  expect((await say(sessionId, "读一下。")).answer).toEqual({ status: "completed" });
  expect(await lastMessages(2)).toEqual([
    [undefined, "Error: 未找到文件：chapters/没有.md"],
    [undefined, "没有这一章。"],
  ]);

  // The request after the tool result gets no reply, so the turn can end only through the stop
  // that say sends on the tool event.
  server.script(readMissing, { connection: "silent" });
  const stopped = await say(sessionId, "再读一下。", "tool");
  expect(stopped.answer).toMatchObject({ status: "aborted" });
  expect(stopped.events.at(-1)).toMatchObject({ type: "done", data: { status: "aborted" } });
  // Nothing of an answer had arrived, so the tool's error stays the last message and no partial
  // one follows it.
  expect(await lastMessages(1)).toEqual([[undefined, "Error: 未找到文件：chapters/没有.md"]]);
  await goOn();
});

test("the leader proposes changes of the plan and the manuscript, and makes them where it may; a locked field stays", async () => {
  const files = ["project.yaml", "settings/lamp-house.md", "chapters/第01章-送灯到望潮码头.md"];
  const textOf = (file = "") => readFileSync(join(folder, file), "utf8");
  const readPlan = () => load(textOf("project.yaml")) as ProjectDocument;
  const locked = { version: 1, source: "user", locked: true, dependsOn: [], stale: false } as const;
  const edge = (at: number) => ({ id: `edge-${at}`, from: "宋闻", to: `镇民${at}`, relationType: "alliance" });
  const relationship_graph = relationshipGraphSchema.parse({ edges: Array.from({ length: 40 }, (_, at) => edge(at)) });
  const planned = { ...readPlan(), relationship_graph, field_metadata: { pacing_curve: locked } };
  writeFileSync(join(folder, "project.yaml"), dump(planned));
  // Taken after the prepared plan is written, so the comparisons below measure the leader's
  // changes and not this setup.
  const before = files.map(textOf);

  const [card] = planned.asset_cards ?? [];
  const [episode] = planned.episode_outlines ?? [];
  // Every call carries these flags in both modes. What differs between the two runs is therefore
  // the session's mode alone.
  const confirmed = { autoApply: true, selfReviewConfirmed: true };
  const insertion = "\n\n灯油只在初九添。";
  const relation = { field: "relationship_graph", action: "merge", fieldVersion: 0, generatedBy: "story-sync-agent" };
  // The tool's name serves as the call's id too, so a result can be matched to its tool by
  // toolCallId.
  const toolCalls = Object.entries({
    asset_cards_update: { actions: [{ op: "update_card", cardId: card?.id, patch: { summary: "不再送灯。" } }] },
    episode_outlines_update: { actions: [{ op: "update_episode", episodeId: episode?.id, patch: { title: "封灯" } }] },
    pacing_curve_update: { actions: [{ op: "add_point", point: { refId: episode?.id, intensity: 9 } }] },
    setting_md_update: {
      settingId: "lamp-house",
      actions: [{ op: "insert_after", anchor: { quote: "## 眼下" }, insertion }],
    },
    story_sync_apply: { runId: "run-1", patches: [{ ...relation, data: { edges: [edge(40)] } }] },
    chapter_write: { chapterId: "第01章-送灯到望潮码头", content: "灯封了。" },
  }).map(([name, input]) => ({ id: name, name, input: { ...input, ...confirmed } }));
  const ask = async (mode: PermissionMode) => {
    server.script({ toolCalls }, "改好了。");
    const { events } = await say(await createSession(mode), "灯行封灯，照着改。");
    return events.flatMap((event) => (event.type === "tool" ? event.data.results : []));
  };
  // The handle refers to an array that stays in the page and keeps growing. Each jsonValue call
  // copies its state at that moment: empty after the suggestions, filled after the run in auto
  // mode.
  const heard = await application.page.evaluateHandle(() => {
    const events: ToolEvent[] = [];
    window.brimelDesktop.onToolEvent((event) => void events.push(event));
    return events;
  });

  const proposed = await ask("suggest");
  // Results with a typed patch are compared by that type, the others by their output. Writing a
  // chapter is refused outright in this mode instead of becoming a proposal.
  expect(proposed.map(({ toolCallId, output, metadata }) => [toolCallId, metadata?.type ?? output])).toEqual([
    ["asset_cards_update", "field_patch"],
    ["episode_outlines_update", "field_patch"],
    ["pacing_curve_update", "field_patch"],
    ["setting_md_update", "setting_md_patch"],
    ["story_sync_apply", expect.stringContaining("请在补丁面板审阅")],
    ["chapter_write", 'Error: tool "chapter_write" requires auto mode'],
  ]);
  expect(files.map(textOf)).toEqual(before);
  expect(await heard.jsonValue()).toEqual([]);

  const done = await ask("auto");
  // Of the six calls, the locked pacing curve must be the one that reports a failure; the others
  // go through despite it.
  expect(done.filter(({ metadata }) => metadata?.ok === false).map(({ output }) => output)).toEqual([
    "节奏曲线自动生效失败：Field pacing_curve is locked and cannot be edited。操作已通过校验，但未做任何改动。",
  ]);
  const plan = readPlan();
  expect(plan.asset_cards?.[0]).toEqual({ ...card, summary: "不再送灯。" });
  expect(plan.episode_outlines?.map(({ title }) => title).slice(0, 2)).toEqual([
    "封灯",
    planned.episode_outlines?.[1]?.title,
  ]);
  expect(plan.pacing_curve).toEqual(planned.pacing_curve);
  // The plan held edge-0 to edge-39 and the patch brings edge-40 alone. A merge that replaced the
  // list would leave one edge instead of 41.
  expect(plan.relationship_graph?.edges.map(({ id }) => id)).toEqual(
    Array.from({ length: 41 }, (_, at) => edge(at).id),
  );
  const [, setting, chapter] = files.map(textOf);
  expect(setting).toBe(before[1]?.replace("## 眼下", `## 眼下${insertion}`));
  // The call passed bare text, yet the file must keep its header with the chapter's order.
  expect(chapter).toBe("---\norder: 0\n---\n灯封了。");
  const history = readdirSync(join(folder, ".brimel", "history"), { recursive: true, withFileTypes: true });
  const versions = history.filter((entry) => entry.isFile() && entry.name !== "last-saved.md");
  const copies = versions.map(({ parentPath, name }) => join(parentPath, name));
  // The history must hold the setting and the chapter as they were before. Index 0, the plan, is
  // left out, and both sides are sorted because the folder's order doesn't matter.
  expect(copies.map((file) => readFileSync(file, "utf8")).sort()).toEqual(before.slice(1).sort());
  const told = new Set((await heard.jsonValue()).map(({ type }) => type));
  expect([...told]).toEqual(expect.arrayContaining(["chapter:changed", "file:changed", "outline:changed"]));
});
