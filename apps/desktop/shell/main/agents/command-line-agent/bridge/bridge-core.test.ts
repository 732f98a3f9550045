import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { buildToolServer } from "../../../../../../../scripts/build/tool-server.mjs";
import {
  type CommandLineAgentInTest,
  installCommandLineAgent,
} from "../../../../../../../tests/support/command-line-agent/install-agent";
import type { TurnSession } from "../turn/turn-session";
import { type AgyBridgeCore, createAgyBridgeCore } from "./bridge-core";
import type { BridgeSessionRequest } from "./bridge-session";
import { type AgyBridgeRegistry, createAgyBridgeRegistry } from "./registry";

const log = { warn: () => undefined };

let folder: string;
let agent: CommandLineAgentInTest;
let registry: AgyBridgeRegistry;
let core: AgyBridgeCore;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "bridge-core-"));
  agent = installCommandLineAgent(join(folder, "bin", "agy"));
  mkdirSync(join(folder, ".gemini"));
  const application = join(folder, "application");
  await buildToolServer(join(application, "agy-bridge"));
  writeFileSync(join(application, "package.json"), '{"type":"module"}');
  registry = createAgyBridgeRegistry({
    log,
    executeCall: async ({ projectDir }, toolId) => ({ ok: true, output: `${toolId} in ${projectDir}` }),
  });
  core = createAgyBridgeCore({
    registry,
    log,
    realHome: folder,
    mcpServerPath: join(application, "agy-bridge", "mcpServer.js"),
  });
});
afterEach(async () => {
  core.pool.dispose();
  registry.disposeAll();
  await vi.waitFor(() => expect(existsSync(core.homeDirFor("s"))).toBe(false), 20_000);
  rmSync(folder, { recursive: true });
});

async function runTurn(permissionMode: BridgeSessionRequest["permissionMode"], ...names: string[]): Promise<string> {
  const tools = names.map((name) => ({ name, description: "", inputSchema: {} }));
  const { pipeName, token } = await core.openBridgeSession({
    sessionId: "s",
    projectDir: "/novel",
    permissionMode,
    face: tools,
  });
  const homeDir = core.homeDirFor("s");
  const spec = {
    executable: agent.executable,
    args: ["--agent", "tessary-bridge"],
    env: { HOME: homeDir, USERPROFILE: homeDir },
    homeDir,
    homeOwner: "s",
    homeToken: token,
    prepareHome: () => core.writeHomePayload({ homeDir, sessionId: "s", pipeName, token, tools }),
  };
  const key = { sessionKey: names.join(), keyId: "k", modelId: "m" };
  return core.pool.runTurn(key, spec, undefined, async (session: TurnSession) => {
    const result = new Promise<string>((resolve, reject) => {
      session.setExitObserver(() => reject(new Error("the agent has gone")));
      session.setLineTap((line) => line.includes('"result"') && resolve(line));
    });
    await session.writeLine(JSON.stringify({ event: "user", message: { content: "写" } }));
    return result;
  });
}

it("lets the agent call the tools of its session, and those of the new one after a change", async () => {
  agent.behave({ replies: [[{ call: "search" }, { call: "present_result" }]] });
  await runTurn("auto", "search", "present_result");
  // It comes through the pipe and waits for no answer, so that the agent's result may overtake it.
  await expect.poll(() => registry.getSession("s")?.presentResult).toMatchObject({ called: true });
  await runTurn("suggest", "search");
  const heard = agent.entries().filter(({ event }) => event === "tool" || event === "tools");
  expect(heard).toMatchObject([
    { names: ["search", "present_result"] },
    { name: "search", reply: { result: { content: [{ text: "search in /novel" }] } } },
    { name: "present_result" },
    { names: ["search"] },
    { name: "search", reply: { result: { content: [{ text: "search in /novel" }] } } },
    { name: "present_result" },
  ]);
});
