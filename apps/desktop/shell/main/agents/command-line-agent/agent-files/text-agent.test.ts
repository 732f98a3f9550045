import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { ApiKeyEntry } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createTextAgent } from "./text-agent";

let home: string;
let file: string;
let consentFile: string;
let keys: ApiKeyEntry[];
let logged: string[];

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "text-agent-"));
  file = join(home, ".gemini/config/agents/tessary-text/agent.md");
  consentFile = join(home, ".brimel/agy-text-agent/consent.json");
  keys = [{ id: "k", name: "命令行", protocol: "antigravity-cli", cliExecutable: "/agy", models: [] }];
  logged = [];
});
afterEach(() => rmSync(home, { recursive: true }));

/** As a fresh start of the application has it. */
function start() {
  const note = (_facts: unknown, message?: string) => void logged.push(message ?? "");
  const agent = createTextAgent({ home, readModelConfig: () => ({ keys }), log: { info: note, warn: note } });
  agent.reconcileAtStartup();
  return agent;
}

function write(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

const OLDER = "旧\n<!-- tessary-agent-content-v1:0123456789ab -->\n";

it("is installed for whoever has a command-line key, and brought up to date", () => {
  const [key] = keys.splice(0);
  expect(start().resolveTextAgent()).toBeUndefined();
  expect(existsSync(file)).toBe(false);

  if (key) keys.push(key);
  expect(start().resolveTextAgent()).toBe("tessary-text");
  const current = readFileSync(file, "utf8");

  write(file, OLDER);
  expect(start().buildTextAgentStatusView()).toMatchObject({
    enabled: true,
    cliKeyPresent: true,
    fileState: "current",
  });
  expect(readFileSync(file, "utf8")).toBe(current);
  expect(logged).toEqual([`文本 Agent 已注入：${file}`, `文本 Agent 已更新至当前版本：${file}`]);
});

it("stays off once the author has turned it off", () => {
  const agent = start();
  expect(agent.disable()).toMatchObject({ ok: true, view: { enabled: false, fileState: "missing" } });
  expect(agent.resolveTextAgent()).toBeUndefined();
  write(file, OLDER);
  expect(start().buildTextAgentStatusView().fileState).toBe("stale");
  expect(agent.enable()).toMatchObject({ ok: true, view: { enabled: true, fileState: "current" } });
  expect(JSON.parse(readFileSync(consentFile, "utf8"))).toEqual({ version: 1 });
});

it("never touches an agent of the author's that has its name", () => {
  write(file, "我的");
  const agent = start();
  expect(agent.resolveTextAgent()).toBeUndefined();
  expect(agent.enable()).toEqual({ ok: false, error: "foreign-conflict" });
  expect(agent.disable()).toMatchObject({ ok: true, view: { fileState: "foreign" } });
  expect(readFileSync(file, "utf8")).toBe("我的");
});

it("counts as off while nobody can tell what the author chose", () => {
  for (const broken of ["[]", '{"consent":"allowed"}', "{"]) {
    write(consentFile, broken);
    logged = [];
    const agent = start();
    expect([agent.buildTextAgentStatusView().enabled, agent.resolveTextAgent()]).toEqual([false, undefined]);
    expect(logged).toEqual([expect.stringContaining("同意状态文件损坏")]);
    expect(existsSync(file)).toBe(false);
  }
  expect(start().enable()).toMatchObject({ ok: true, view: { enabled: true } });
});

it("says when a change could not be stored", () => {
  const agent = start();
  write(join(home, ".brimel/agy-text-agent"), "");
  expect(agent.disable()).toEqual({ ok: false, error: "operation-failed" });
  expect(existsSync(file)).toBe(true);
  rmSync(join(home, ".brimel"), { recursive: true });
  rmSync(join(home, ".gemini"), { recursive: true });
  writeFileSync(join(home, ".gemini"), "");
  expect(agent.enable()).toEqual({ ok: false, error: "operation-failed" });
});

it("finds other agents that claim its name", () => {
  const agent = start();
  const folder = (name: string) => join(home, ".gemini/config/agents", name);
  const claim = "---\nname: tessary-text\n---\n";
  write(join(folder("copy"), "agent.md"), claim);
  write(join(folder("other"), "agent.md"), "---\nname: other\n---\n");
  write(join(folder("large"), "agent.md"), claim + " ".repeat(2 * 1024 * 1024));
  write(folder("notes.txt"), claim);
  write(join(home, "elsewhere", "agent.md"), claim);
  symlinkSync(join(home, "elsewhere"), folder("linked"));
  expect(agent.buildTextAgentStatusView()).toMatchObject({
    fileState: "current",
    shadowedBy: [join(folder("copy"), "agent.md"), join(folder("linked"), "agent.md")],
  });
});
