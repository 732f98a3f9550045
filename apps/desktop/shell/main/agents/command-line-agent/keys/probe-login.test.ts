/*
 * Runs the key probes against a test agent installed in a temporary folder, while configuration,
 * notices and log live in memory. Each test starts with a fresh agent, key list and set of probes.
 * The probes read `keys` through `readModelConfig`, so a test changes the configuration by
 * changing that array, and `notices` gathers what the interface would be told. The last test
 * starts no process and judges made-up runs directly.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ApiKeyEntry, ToolEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import {
  type CommandLineAgentInTest,
  installCommandLineAgent,
} from "../../../../../../../tests/support/command-line-agent/install-agent";
import { classifyCliProbeOutcome, createKeyProbes, type KeyProbes } from "./probe-login";

let home: string;
let agent: CommandLineAgentInTest;
let keys: ApiKeyEntry[];
let notices: ToolEvent[];
let probes: KeyProbes;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "probe-"));
  agent = installCommandLineAgent(join(home, "agy"));
  const key = { protocol: "antigravity-cli" as const, cliExecutable: agent.executable, models: [] };
  // Two keys share one executable and the third has another protocol, so the sweep must take a and
  // b and leave c alone.
  keys = [
    { ...key, id: "a", name: "甲" },
    { ...key, id: "b", name: "乙" },
    { id: "c", name: "丙", protocol: "openai-compatible", models: [] },
  ];
  notices = [];
  probes = createKeyProbes({
    readModelConfig: () => ({ keys }),
    toolEvents: { notifyUI: (event) => void notices.push(event) },
    log: { info: () => undefined, warn: () => undefined },
  });
});
afterEach(() => rmSync(home, { recursive: true }));

const expired = { login: { stderr: "You are not logged in.", exitCode: 1 } };

it("tells the author of dead logins once, and again after they have been seen in another state", async () => {
  agent.behave(expired);
  await probes.probeConfiguredCliKeysOnStartup();
  const [a, b] = [
    { keyId: "a", keyName: "甲" },
    { keyId: "b", keyName: "乙" },
  ];
  const atStart = { type: "cli:auth-dead", keys: [a, b] };
  expect(notices).toEqual([atStart]);
  // The padded id has to be trimmed to find the key. Its login was known to be dead already, so no
  // second notice follows.
  expect(await probes.runCliProbeForKey(" a ")).toMatchObject({ keyId: "a", status: "auth-dead" });
  expect(notices).toHaveLength(1);

  // One good probe in between makes the next dead login news again. Only a is named, since b was
  // not probed anew.
  agent.behave({});
  expect(await probes.runCliProbeForKey("a")).toMatchObject({ status: "ok" });
  agent.behave(expired);
  await probes.runCliProbeForKey("a");
  expect(notices).toEqual([atStart, { type: "cli:auth-dead", keys: [a] }]);

  // This is the very array that `readModelConfig` hands out, so a vanishes from the answer
  // although its snapshot is still remembered.
  keys.shift();
  expect(Object.keys(probes.latestProbeStatus())).toEqual(["b"]);
});

it("asks once when two want to know at the same time", async () => {
  const [first, second] = await Promise.all([probes.runCliProbeForKey("a"), probes.runCliProbeForKey("a")]);
  // The same object and not merely an equal one: both calls wait for a single run.
  expect(second).toBe(first);
  expect(agent.starts().map(({ args }) => args)).toEqual([["-p", "hi"]]);
});

it("refuses what is no key of a command-line agent", async () => {
  expect(await probes.runCliProbeForKey("  ")).toMatchObject({ keyId: "", status: "error" });
  expect(await probes.runCliProbeForKey("c")).toMatchObject({ detail: expect.stringContaining("for id 'c'") });
  // The blank id leaves no snapshot behind, whereas the refusal for c is recorded.
  expect(Object.keys(probes.latestProbeStatus())).toEqual(["c"]);
  expect(agent.starts()).toEqual([]);
});

it("judges a probe by how it ended and by its standard error", () => {
  const outcome = (run: object) => classifyCliProbeOutcome({ stdout: "", stderr: "", ...run });
  const failure = { message: "Command failed", wasKilled: false, hasTimedOut: false };
  expect(outcome({ stdout: "You are not logged in." })).toEqual({ status: "ok" });
  expect(outcome({ stdout: " \n" })).toMatchObject({ detail: expect.stringContaining("nothing proves") });
  expect(outcome({ stdout: "hi", stderr: "login required" })).toEqual({ status: "auth-dead" });
  expect(outcome({ stdout: "no network\n", failure })).toMatchObject({ detail: "Command failed\nno network" });
  // The reason takes 25 characters and the line feed one, so 474 of the 900 x remain within the
  // limit of 500.
  const stuck = outcome({ stderr: "x".repeat(900), failure: { ...failure, hasTimedOut: true } });
  expect(stuck).toMatchObject({ status: "error", detail: expect.stringMatching(/^probe timed out after 30s\nx+$/) });
  expect(stuck.detail).toHaveLength(500);
});
