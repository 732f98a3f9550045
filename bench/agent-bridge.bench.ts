import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildBridgeFaceEntries, registerBuiltinTools, toolRegistry } from "@tessary/desktop-agent";
import { bridgeHomeDirFor, prepareBridgeHome } from "../apps/desktop/shell/main/agents/command-line-agent/bridge/home";
import { createAgyBridgeRegistry } from "../apps/desktop/shell/main/agents/command-line-agent/bridge/registry";
import { readLines } from "../apps/desktop/shell/main/agents/command-line-agent/read-lines";
import { longestStep, measure, record } from "./measure";

registerBuiltinTools();
await measure(
  "the tools of one turn on the bridge",
  () => JSON.stringify(buildBridgeFaceEntries(toolRegistry.all(), "auto")),
  {
    limitMs: 5,
  },
);

// What a chapter's whole run can leave in the reply of one call.
const metadata = { rounds: Array.from({ length: 100 }, () => "夜色落在长街上。".repeat(4600)) };
const registry = createAgyBridgeRegistry({
  log: console,
  executeCall: async () => ({ ok: true, output: "写好了", metadata }),
});
const { pipeName, token } = await registry.openSession({
  sessionId: "bench",
  projectDir: "",
  permissionMode: "auto",
  face: [],
});
const pipe = connect(pipeName);
const replies = readLines((line) => void pipe.emit("reply", line));
pipe.on("data", replies.push);
const ask = async (frame: object) => {
  const reply = once(pipe, "reply");
  pipe.write(`${JSON.stringify(frame)}\n`);
  await reply;
};
await ask({ op: "hello", token });
await measure(
  "a call whose reply has 3.7 million characters",
  () => ask({ op: "call", id: 1, toolId: "write_chapter" }),
  {
    limitMs: 200,
    baseline: () => JSON.parse(JSON.stringify(metadata)),
  },
);
pipe.destroy();
registry.disposeAll();

// What the agent keeps in its folder: 300 MB in 3,000 files.
const realHome = mkdtempSync(join(tmpdir(), "bench-home-"));
try {
  const content = Buffer.alloc(100_000, "x");
  for (let at = 0; at < 3000; at++) {
    const folder = join(realHome, ".gemini", `part-${at % 30}`);
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, String(at)), content);
  }
  const homeRoot = join(realHome, "homes");
  const prepare = (sessionId: string) =>
    prepareBridgeHome(
      { homeDir: bridgeHomeDirFor(homeRoot, sessionId), sessionId, pipeName: "", token: "", tools: [] },
      { homeRoot, realHome, mcpServerPath: "", execPath: "" },
    );
  const name = "preparing a home for the agent, 300 MB in 3,000 files";
  await measure(name, () => prepare("first"), { limitMs: 5000, rounds: 1 });
  record({ name: `${name}, longest stop`, took: await longestStep(() => prepare("second")), limitMs: 50 });
} finally {
  rmSync(realHome, { recursive: true, force: true });
}
