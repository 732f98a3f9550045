import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, test } from "vitest";
import { inspectAgyCliLog } from "./agent-log";
import { agyCliLogDirFor, agyCliLogLinkPathFor, bridgeHomeDirFor } from "./home";

let homeRoot: string;
let home: string;
beforeEach(() => {
  homeRoot = mkdtempSync(join(tmpdir(), "agent-log-"));
  home = bridgeHomeDirFor(homeRoot, "s");
  mkdirSync(agyCliLogDirFor(home), { recursive: true });
});
afterEach(() => rmSync(homeRoot, { recursive: true }));

const started = (agent: boolean, script: boolean) =>
  `conversation_manager.go:12] Starting new conversation (agent=${agent})\nserver.go:34] Creating new cascade trajectory (agentScript=${script})\n`;
const inspect = (sessionId = "s") => inspectAgyCliLog({ homeRoot, sessionId });

test.each([
  [started(false, false) + started(true, true), "agent-loaded"],
  [started(false, false), "agent-not-loaded"],
  [started(true, false), "unknown"],
  [`${started(true, true)}Agent "tessary-bridge" not found, falling back to default`, "agent-fallback"],
])("the agent's own log tells whether it took our instructions (%#)", (text, state) => {
  writeFileSync(agyCliLogLinkPathFor(home), text);
  expect(inspect()).toMatchObject({ state });
});

it("reads the latest log where no link names one", () => {
  expect(inspect()).toMatchObject({ state: "unknown", logDir: agyCliLogDirFor(home) });
  writeFileSync(join(agyCliLogDirFor(home), "cli-20260101_000000.log"), started(false, false));
  writeFileSync(join(agyCliLogDirFor(home), "cli-20260102_000000.log"), started(true, true));
  expect(inspect()).toMatchObject({ state: "agent-loaded" });
  expect(inspect("..")).toMatchObject({ state: "unknown", detail: "假宿路径段派生拒绝（sessionId 非法）" });
});
