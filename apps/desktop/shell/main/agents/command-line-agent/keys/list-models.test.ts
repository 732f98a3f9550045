/*
 * Runs model discovery against a small agent installed for the test, and checks the list of places
 * to look in. Each test gets its own temporary home, and the agent's answers are set before each
 * discovery that depends on them.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import {
  type CommandLineAgentInTest,
  installCommandLineAgent,
} from "../../../../../../../tests/support/command-line-agent/install-agent";
import { defaultAgyExecutableCandidates, discoverCliModels } from "./list-models";

const log = { warn: () => undefined };
let home: string;
let agent: CommandLineAgentInTest;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "cli-models-"));
  // One of the places that discovery tries by itself, so `discover()` finds the agent without
  // being given a path.
  agent = installCommandLineAgent(join(home, ".local", "bin", "agy"));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const discover = (executable?: string) => discoverCliModels(executable, { home, log });

it("finds an installed agent and reads its models", async () => {
  // Mixes a heading, both kinds of line ends, an alias after a tab, a repeated model and a blank
  // line. Two models remain, and only the first has an alias.
  agent.behave({ models: { stdout: "Available models:\r\nwriter-x\t大笔 \r\ngpt-5\nwriter-x\n\n" } });
  const answer = { ok: true, resolvedExecutable: agent.executable };
  expect(await discover()).toMatchObject({ ...answer, models: [{ id: "writer-x", alias: "大笔" }, { id: "gpt-5" }] });
  // Blanks around a given path are ignored.
  expect(await discover(` ${agent.executable} `)).toMatchObject(answer);
});

it("says what is in the way", async () => {
  // A folder cannot be run, hence EACCES. A path that was given is the only one tried.
  expect(await discover(home)).toEqual({ ok: false, error: "executable-not-found", detail: `tried: ${home} (EACCES)` });

  agent.behave({ models: { stdout: "You are not logged in.", exitCode: 1 } });
  expect(await discover()).toEqual({ ok: false, error: "not-logged-in" });

  // The output is longer than 600 characters, and the detail is cut to 500.
  agent.behave({ models: { stderr: `no network ${"x".repeat(600)}`, exitCode: 1 } });
  const failed = await discover();
  expect(failed).toMatchObject({ error: "discovery-failed", detail: expect.stringContaining("no network") });
  expect(failed).toHaveProperty("detail.length", 500);

  // Running is not enough: output without a single readable model is a failure too.
  agent.behave({ models: { stdout: "No models.\n" } });
  expect(await discover()).toMatchObject({
    error: "discovery-failed",
    detail: expect.stringContaining("no parseable"),
  });

  rmSync(agent.executable);
  // The bare name `agy` is looked up through PATH, so PATH must point to a folder without an agent
  // for the last try to fail as well.
  vi.stubEnv("PATH", home);
  const detail = `tried: ${agent.executable} (ENOENT), /usr/local/bin/agy (ENOENT), agy (ENOENT)`;
  expect(await discover()).toEqual({ ok: false, error: "executable-not-found", detail });
});

it("looks where each system installs programs", () => {
  const candidates = (platform: NodeJS.Platform, env = {}) => defaultAgyExecutableCandidates(platform, env, "/home/a");
  expect(candidates("darwin")).toEqual([
    "/opt/homebrew/bin/agy",
    "/usr/local/bin/agy",
    "/home/a/.local/bin/agy",
    "agy",
  ]);
  // The variable takes precedence over the home folder.
  expect(candidates("win32", { LOCALAPPDATA: "D:\\Local" })).toEqual(["D:\\Local\\agy\\bin\\agy.exe", "agy.exe"]);
  // Without the variable, the path is built from the home folder, with Windows separators whatever
  // system runs the test.
  expect(candidates("win32")[0]).toBe("\\home\\a\\AppData\\Local\\agy\\bin\\agy.exe");
  // A system without known places leaves only the bare name.
  expect(candidates("freebsd")).toEqual(["agy"]);
});
