import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentStreamEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { type CommandLineAgentInTest, installCommandLineAgent } from "../support/command-line-agent/install-agent";
import { makeSampleProject } from "../support/sample-project";

let home: string;
let folder: string;
let temporary: string;
let agent: CommandLineAgentInTest;
let application: RunningApplication;

beforeEach(async () => {
  home = temporaryHome();
  folder = join(home, "Documents", "Tessary", "雾江灯谱");
  temporary = join(home, "tmp");
  mkdirSync(temporary);
  makeSampleProject({ folder, chapters: 3 });
  agent = installCommandLineAgent(join(home, ".local", "bin", "agy"));
  application = await startBuiltApplication({ home, env: { ...agent.environment, TMPDIR: temporary } });
});
afterEach(async () => {
  await application.kill();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** As the settings page does it: the agent is found without a path, and its models become those of a key. */
const useAgentForDialogue = () =>
  application.page.evaluate(async () => {
    const api = window.brimelDesktop;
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

const createSession = (): Promise<string> =>
  application.page.evaluate(async (projectPath) => {
    const api = window.brimelDesktop;
    await api.ensureProjectRegistration({ name: "雾江灯谱", type: "novel", localFingerprint: projectPath });
    return (await api.createAgentSession({ agentName: "writer", projectPath, mode: "auto" })).id;
  }, folder);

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
  await application.page.evaluate(() => window.brimelDesktop.agyBridgeSetConsent({ consent: "declined" }));
  const sessionId = await createSession();
  agent.behave({ replies: [[{ text: "雾起" }, { text: "了。" }], [{ text: "灯灭了。" }]] });
  expect(await say(sessionId, "写第一句。")).toEqual({ answer: { status: "completed" }, texts: ["雾起了。"] });
  expect((await say(sessionId, "写第二句。")).texts).toEqual(["灯灭了。"]);
  const [first, second] = agent.turns();
  expect(second?.pid).toBe(first?.pid);
  expect(second?.content).toContain("写第二句。");
  expect(second?.content).not.toContain("写第一句。");

  agent.behave({
    replies: [[{ text: "说到一半" }, { stderr: "panic: out of memory\n" }, { exit: 2 }], [{ text: "好。" }]],
  });
  const broken = await say(sessionId, "写第三句。");
  expect(broken.answer).toMatchObject({ status: "error", message: expect.stringContaining("panic: out of memory") });
  const session = await application.page.evaluate(
    ({ sessionId, folder }) => window.brimelDesktop.getAgentSession(sessionId, folder),
    { sessionId, folder },
  );
  expect(session?.messages.at(-1)).toMatchObject({ kind: "aborted_partial", content: "说到一半" });
  expect((await say(sessionId, "再来。")).texts).toEqual(["好。"]);

  const pids = new Set(agent.starts().map(({ pid }) => pid));
  await application.close();
  for (const pid of pids) expect(() => process.kill(pid, 0)).toThrow("ESRCH");
  expect(readdirSync(temporary).filter((name) => name.startsWith("agy-"))).toEqual([]);
});

test("once the author has agreed, the command-line agent works with the project's own tools", async () => {
  const login = join(home, ".gemini", "login.json");
  mkdirSync(join(home, ".gemini"));
  writeFileSync(login, "{}");
  await useAgentForDialogue();
  const sessionId = await createSession();
  agent.behave({ replies: [[{ call: "list_files" }, { text: "都看过了。" }]] });
  const asked = await say(sessionId, "看看项目。");
  expect(asked.answer).toMatchObject({ message: expect.stringMatching(/^agy_bridge_consent\|state=missing-consent/) });

  await application.page.evaluate(() => window.brimelDesktop.agyBridgeSetConsent({ consent: "allowed" }));
  expect(await say(sessionId, "看看项目。")).toMatchObject({
    answer: { status: "completed" },
    texts: ["", "都看过了。"],
  });
  const session = await application.page.evaluate(
    ({ sessionId, folder }) => window.brimelDesktop.getAgentSession(sessionId, folder),
    { sessionId, folder },
  );
  const listed = { toolName: "list_files", output: expect.stringContaining("project.yaml") };
  expect(session?.messages.at(-2)).toMatchObject({ role: "tool", toolResults: [listed] });

  await application.close();
  expect(readdirSync(temporary).filter((name) => name.startsWith("agy-"))).toEqual([]);
  expect(readdirSync(join(home, ".brimel", "agy-bridge", "home"))).toEqual([]);
  expect(readFileSync(login, "utf8")).toBe("{}");
});
