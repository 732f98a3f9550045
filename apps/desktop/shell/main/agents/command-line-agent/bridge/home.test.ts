import { execFileSync } from "node:child_process";
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../../tests/support/recorded-log";
import { assertFakeHomePath, bridgeHomeDirFor, prepareBridgeHome } from "./home";
import { sweepStaleAgyTempSessionDirs, sweepStaleBridgeHomes } from "./leftovers";

let folder: string;
let realHome: string;
let homeRoot: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "bridge-home-"));
  realHome = join(folder, "author");
  homeRoot = join(realHome, ".brimel", "homes");
  write("antigravity-cli/login.json", "secret");
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

function write(path: string, text: string): string {
  const file = join(realHome, ".gemini", path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
  return file;
}

const homeOf = (sessionId: string) => bridgeHomeDirFor(homeRoot, sessionId);
const prepare = (sessionId: string, homeDir = homeOf(sessionId)) =>
  prepareBridgeHome(
    { homeDir, sessionId, pipeName: "/pipe", token: "t", tools: [] },
    { homeRoot, realHome, mcpServerPath: "/app/mcpServer.js", execPath: "/app/node" },
  );
const readJson = (...path: string[]) => JSON.parse(readFileSync(join(homeOf("s 1"), ...path), "utf8"));

it("copies the author's settings and login, with our tools allowed and no other tool server", async () => {
  const settings = write("antigravity-cli/settings.json", '{"theme":"dark","permissions":{"allow":["read"]}}');
  write("config/mcp_config.json", '{"mcpServers":{"other":{}}}');
  chmodSync(write("config/read-only.md", "x"), 0o400);
  await prepare("s 1");
  await prepare("s 1");
  expect(readJson(".gemini", "antigravity-cli", "settings.json")).toEqual({
    theme: "dark",
    permissions: { allow: ["read", "mcp(novel-writing/*)"] },
  });
  expect(readJson(".gemini", "config", "mcp_config.json").mcpServers).toEqual({
    "novel-writing": {
      command: "/app/node",
      args: ["/app/mcpServer.js"],
      env: {
        BRIMEL_BRIDGE_PIPE: "/pipe",
        BRIMEL_BRIDGE_TOKEN: "t",
        BRIMEL_BRIDGE_TOOLS_JSON: join(homeOf("s 1"), "bridge", "tools.json"),
      },
    },
  });
  expect(readJson("marker.json")).toMatchObject({ pid: process.pid, sessionId: "s 1" });
  expect(readFileSync(settings, "utf8")).not.toContain("novel-writing");
  if (process.platform !== "win32") expect(statSync(homeRoot).mode & 0o777).toBe(0o700);
});

it.skipIf(process.platform === "win32")("leaves behind logs and what programs at work have left there", async () => {
  const gemini = join(realHome, ".gemini");
  write("antigravity-cli/log/cli-20260101_000000.log", "old");
  write("antigravity-cli/cli-20260101_000000.log", "old");
  symlinkSync(join(gemini, "antigravity-cli", "log", "cli-20260101_000000.log"), join(gemini, "latest"));
  symlinkSync("/nowhere", join(gemini, "broken"));
  symlinkSync(realHome, join(gemini, "up"));
  symlinkSync(homeRoot, join(gemini, "homes"));
  symlinkSync(gemini, join(gemini, "antigravity-cli", "self"));
  execFileSync("mkfifo", [join(gemini, "fifo")]);
  const socket = createServer().listen(join(gemini, "socket"));
  mkdirSync(join(folder, "dotfiles"));
  writeFileSync(join(folder, "dotfiles", "rules.md"), "kept");
  symlinkSync(join(folder, "dotfiles"), join(gemini, "rules"));

  await prepare("s 1");
  socket.close();
  const copy = join(homeOf("s 1"), ".gemini");
  expect(readdirSync(copy).sort()).toEqual(["antigravity-cli", "config", "rules"]);
  expect(readdirSync(join(copy, "antigravity-cli")).sort()).toEqual(["login.json", "settings.json"]);
  expect(readFileSync(join(copy, "rules", "rules.md"), "utf8")).toBe("kept");
});

it("refuses what it cannot prepare, and leaves nothing half done", async () => {
  const settings = write("antigravity-cli/settings.json", "{broken");
  await expect(prepare("s 1")).rejects.toThrow(settings);
  expect(readFileSync(settings, "utf8")).toBe("{broken");
  writeFileSync(settings, "");
  await prepare("s 1");
  await expect(prepare("s/1"), "another session whose folder has the same name").rejects.toThrow("已归属另一会话");
  expect(existsSync(homeOf("s 1"))).toBe(true);

  write("config/agents/mine/agent.md", "---\nname: tessary-bridge\n---\n");
  await expect(prepare("s 2")).rejects.toThrow("同名 agent 遮蔽");
  expect(existsSync(homeOf("s 2"))).toBe(false);
  rmSync(join(realHome, ".gemini"), { recursive: true });
  await expect(prepare("s 2")).rejects.toThrow("agy 配置目录不存在");
});

it("never takes the author's own folders for a home", () => {
  const refusal = (home: string, root: string) => () => assertFakeHomePath(home, root, "/home/a");
  expect(refusal("/root", "/root")).toThrow("之内");
  expect(refusal("/root/../x", "/root")).toThrow("之内");
  expect(refusal("/home/a", "/home")).toThrow("真实用户目录");
  expect(refusal("/home/a/.gemini", "/home/a")).toThrow("不得等于或包含真实 agy 凭据目录");
  expect(refusal("/home/a/.gemini/x", "/home/a/.gemini")).toThrow("不得位于真实 agy 凭据目录之内");
  expect(refusal("/home/a/.brimel/x", "/home/a/.brimel")).not.toThrow();
  expect(() => bridgeHomeDirFor("/root", "..")).toThrow('invalid bridge session id for home dir: ".."');
});

const DAY_MS = 86_400_000;
const changeTime = (path: string, daysAgo: number) => {
  const time = new Date(Date.now() - daysAgo * DAY_MS);
  utimesSync(path, time, time);
};

it("removes the homes that no session will use again", async () => {
  const makeHome = (name: string, marker?: object, daysAgo = 0) => {
    const home = join(homeRoot, name);
    mkdirSync(home, { recursive: true });
    if (marker) {
      writeFileSync(join(home, "marker.json"), JSON.stringify(marker));
      changeTime(join(home, "marker.json"), daysAgo);
    }
    changeTime(home, daysAgo);
  };
  makeHome("unfinished");
  makeHome("dead", { pid: 3, sessionId: "x" });
  makeHome("own-closed", { pid: 1, sessionId: "closed" });
  makeHome("own-open", { pid: 1, sessionId: "open" });
  makeHome("foreign", { pid: 2, sessionId: "x" }, 6);
  makeHome("foreign-forgotten", { pid: 2, sessionId: "x" }, 8);
  writeFileSync(join(homeRoot, "file"), "");
  const warnings: string[] = [];
  const { removed, skipped } = await sweepStaleBridgeHomes({
    homeRoot,
    activeSessionIds: ["open"],
    ownPid: 1,
    isPidAlive: (pid) => pid < 3,
    warn: (message) => warnings.push(message),
  });
  expect(readdirSync(homeRoot).sort()).toEqual(["foreign", "own-open"]);
  expect([removed.length, skipped.length, warnings.length]).toEqual([5, 2, 4]);
});

it("removes the working folders that have lost their process", () => {
  const temporary = join(folder, "tmp");
  const make = (name: string, fileDaysAgo?: number) => {
    mkdirSync(join(temporary, name), { recursive: true });
    if (fileDaysAgo === undefined) return;
    writeFileSync(join(temporary, name, "file"), "");
    changeTime(join(temporary, name, "file"), fileDaysAgo);
    changeTime(join(temporary, name), fileDaysAgo);
  };
  make("agy-abc123");
  make("agy-old123", 2);
  make("agy-new123", 0);
  make("agy-abc12");
  make("agy-abc1234");
  sweepStaleAgyTempSessionDirs(createRecordedLog().log, temporary);
  expect(readdirSync(temporary).sort()).toEqual(["agy-abc12", "agy-abc1234", "agy-new123"]);
});
