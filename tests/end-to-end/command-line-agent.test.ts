/*
 * Installs a scripted command-line agent in a fresh home and lets the built application converse
 * through it, first over the desktop API and then through the window. `agent.behave` sets the
 * replies to come, and `agent.turns`, `agent.starts` and `agent.entries` tell what the agent was
 * given and which processes ran. A script has to be set before the message it answers. Both tests
 * close the application and check that it leaves no process and no temporary folder behind.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentStreamEvent, ProjectDocument } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import {
  type AgentStep,
  type CommandLineAgentInTest,
  installCommandLineAgent,
} from "../support/command-line-agent/install-agent";
import { openProject } from "../support/project-in-window";
import { makeSampleProject } from "../support/sample-project";

let home: string;
let folder: string;
let project: ProjectDocument;
let temporary: string;
let agent: CommandLineAgentInTest;
let application: RunningApplication;

beforeEach(async () => {
  home = temporaryHome();
  folder = join(home, "Documents", "Tessary", "雾江灯谱");
  // A temporary folder of its own, so that what is left in it at the end can come from this
  // application alone.
  temporary = join(home, "tmp");
  mkdirSync(temporary);
  project = makeSampleProject({ folder, chapters: 3 });
  // Has to precede `start`, which passes on the agent's environment.
  agent = installCommandLineAgent(join(home, ".local", "bin", "agy"));
  application = await start();
});
afterEach(async () => {
  await application.kill();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

const start = () => startBuiltApplication({ home, env: { ...agent.environment, TMPDIR: temporary } });

/** As the settings page does it: the agent is found without a path, and its models become those of a key. */
const useAgentForDialogue = () =>
  application.page.evaluate(async () => {
    const api = window.brimelDesktop;
    // No path is given, so the application has to find the executable by itself.
    const found = await api.listCliModels({});
    if (!found.ok) throw new Error(found.error);
    const [model] = found.models;
    const key = { id: "key_001", name: "命令行", protocol: "antigravity-cli" as const, apiKey: "" };
    await api.saveModelConfig({
      keys: [
        {
          ...key,
          cliExecutable: found.resolvedExecutable,
          models: found.models.map((listed) => ({ ...listed, enabled: true })),
        },
      ],
      taskModels: { dialogue: { keyId: key.id, modelId: model?.id ?? "" } },
    });
    return found;
  });

/**
 * The id is all that the tests keep of the session. Its messages are read back through the API.
 */
const createSession = (): Promise<string> =>
  application.page.evaluate(async (projectPath) => {
    const api = window.brimelDesktop;
    await api.ensureProjectRegistration({ name: "雾江灯谱", type: "novel", localFingerprint: projectPath });
    return (await api.createAgentSession({ agentName: "writer", projectPath, mode: "auto" })).id;
  }, folder);

/**
 * Listening begins before the message is sent, so that no early piece is missed. The texts are
 * those of the assistant events, in the order they came.
 */
const say = (sessionId: string, content: string) =>
  application.page.evaluate(
    async (message) => {
      const events: AgentStreamEvent[] = [];
      const endListening = window.brimelDesktop.onAgentStreamEvent((event) => void events.push(event));
      const answer = await window.brimelDesktop.streamAgentMessage(message);
      endListening();
      const texts = events.flatMap((event) => (event.type === "assistant" ? event.data.content : []));
      return { answer, texts };
    },
    { sessionId, content },
  );

test("the command-line agent answers a conversation as plain text, on one process that is told only what is new", async () => {
  expect(await useAgentForDialogue()).toMatchObject({
    resolvedExecutable: agent.executable,
    models: [{ id: "writer-large", alias: "大笔" }],
  });
  // Without consent the agent gets no tools, and the conversation is plain text.
  await application.page.evaluate(() => window.brimelDesktop.agyBridgeSetConsent({ consent: "declined" }));
  const sessionId = await createSession();
  // One inner list for each turn. The two pieces of the first turn must arrive as the single text
  // "雾起了。".
  agent.behave({ replies: [[{ text: "雾起" }, { text: "了。" }], [{ text: "灯灭了。" }]] });
  expect(await say(sessionId, "写第一句。")).toEqual({ answer: { status: "completed" }, texts: ["雾起了。"] });
  expect((await say(sessionId, "写第二句。")).texts).toEqual(["灯灭了。"]);
  const [first, second] = agent.turns();
  // The same process answers again and remembers the first turn, so the second message need not
  // repeat it.
  expect(second?.pid).toBe(first?.pid);
  expect(second?.content).toContain("写第二句。");
  expect(second?.content).not.toContain("写第一句。");

  // The third turn breaks off after some text, with a message on stderr and exit code 2. The list
  // after it is for the process that has to take over.
  agent.behave({
    replies: [[{ text: "说到一半" }, { stderr: "panic: out of memory\n" }, { exit: 2 }], [{ text: "好。" }]],
  });
  const broken = await say(sessionId, "写第三句。");
  expect(broken.answer).toMatchObject({ status: "error", message: expect.stringContaining("panic: out of memory") });
  const session = await application.page.evaluate(
    ({ sessionId, folder }) => window.brimelDesktop.getAgentSession(sessionId, folder),
    { sessionId, folder },
  );
  // What had come before the crash is kept in the session, marked as unfinished.
  expect(session?.messages.at(-1)).toMatchObject({ kind: "aborted_partial", content: "说到一半" });
  expect((await say(sessionId, "再来。")).texts).toEqual(["好。"]);

  const pids = new Set(agent.starts().map(({ pid }) => pid));
  await application.close();
  // Signal 0 reaches nobody. It merely asks whether the process exists, and ESRCH says that it
  // does not.
  for (const pid of pids) expect(() => process.kill(pid, 0)).toThrow("ESRCH");
  expect(readdirSync(temporary).filter((name) => name.startsWith("agy-"))).toEqual([]);
});

test("once the author has agreed, the agent keeps its tools and its memory through every change", async () => {
  // Stands for the author's own settings of the agent. The end of the test checks that nothing was
  // added to them.
  const ownFolder = join(home, ".gemini");
  mkdirSync(ownFolder);
  writeFileSync(join(ownFolder, "login.json"), "{}");
  await useAgentForDialogue();
  const { page } = application;
  await openProject(page, folder);

  const conversation = page.getByRole("log");
  const ask = async (content: string) => {
    await page.getByPlaceholder("向 Agent 提问").fill(content);
    await page.getByPlaceholder("向 Agent 提问").press("Enter");
  };
  /** Whatever else the application asks of it meanwhile is answered without tools. */
  const answerWith = (
    text: string,
    tool: string,
    input: object = {},
    withoutTools: AgentStep[] = [{ text: "灯在江底" }],
  ) => agent.behave({ replies: [[{ text: "先看看。" }, { call: tool, arguments: input }, { text }]], withoutTools });
  // The mode decides whether a change waits for the author or is carried out at once.
  const allowChanges = async (mode: string) => {
    await page.getByRole("combobox", { name: /执行权限/ }).click();
    await page.getByRole("option", { name: mode }).click();
  };

  // The first message brings up the question about the tools. It is sent again below, once consent
  // is given and the tools are there.
  await ask("改简介。");
  const question = page.getByRole("dialog", { name: "开启 MCP 工具桥？" });
  await question.getByRole("button", { name: "立即授权" }).click();
  await question.waitFor({ state: "hidden" });
  answerWith("简介等你看。", "overview_update", { logline: "灯灭了。" });
  await ask("改简介。");
  await conversation.getByText("先看看。简介等你看。").waitFor();
  // In the mode set at first, the change is laid before the author, with a button to apply it.
  await page.getByRole("button", { name: "应用选中" }).waitFor();

  await allowChanges("全权");
  const chapter = { episodeId: project.episode_outlines?.at(-1)?.id, chapterBrief: { goal: "靠岸" } };
  // The silent step leaves the chapter's own question unanswered, so the tool call is still open
  // when the author presses stop.
  answerWith("写好了。", "write_chapter", chapter, [{ isSilent: true }]);
  await ask("写最后一章。");
  const directorIsAsked = () => agent.turns().some(({ content }) => content.includes("现在安排这一章"));
  // Stopping makes sense here once the work inside the tool has begun, and this turn is the sign
  // of it.
  await expect.poll(directorIsAsked).toBe(true);
  // Set before the press, so that the message after the stop already meets this script.
  answerWith("接着来。", "list_files");
  await page.getByRole("button", { name: "停止" }).click();
  await ask("先不写了。");
  await conversation.getByText("先看看。接着来。").waitFor();

  // The request for a summary comes without tools, so it gets the default answer "灯在江底".
  await page.getByRole("button", { name: "压缩上下文" }).click();
  await page.getByText(/上下文已自动压缩/).waitFor();
  answerWith("记得。", "list_files");
  await ask("灯在哪里？");
  await conversation.getByText("先看看。记得。").waitFor();
  // After the compaction the agent is told the summary and the project's settings in place of the
  // old messages. "改简介。" from the start must be gone.
  const told = agent.turns().at(-1)?.content;
  expect(told).toContain("灯在江底");
  expect(told, "the project's own settings").toContain("过江带灯");
  expect(told).not.toContain("改简介。");

  const calls = agent.entries().flatMap(({ event, name, reply }) => (event === "tool" ? [[name, reply]] : []));
  const worked = { result: { content: [{ text: expect.stringContaining("project.yaml") }] } };
  // These are the calls after the stop and after the compaction. Both replies list project.yaml,
  // so the tools outlived both changes.
  expect(calls.slice(-2)).toMatchObject([
    ["list_files", worked],
    ["list_files", worked],
  ]);
  await application.close();
  for (const { pid } of agent.starts()) expect(() => process.kill(pid, 0)).toThrow("ESRCH");
  expect(readdirSync(temporary).filter((name) => name.startsWith("agy-"))).toEqual([]);
  expect(readdirSync(join(home, ".brimel", "agy-bridge", "home"))).toEqual([]);
  expect(readdirSync(ownFolder)).toEqual(["login.json"]);

  // Assigned to the shared variable, so that afterEach ends this second run too. It opens on the
  // same home and must show the conversation again, tool calls included.
  application = await start();
  const restored = application.page.getByRole("log");
  await restored.getByText("先看看。记得。").waitFor();
  await restored.getByText("列出文件").last().waitFor();
});
