import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { registerBuiltinTools, setExecuteToolFn, toolRegistry } from "@tessary/desktop-agent";
import { afterAll, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createAllowedPaths } from "../../ground/path-safety/allowed-paths";
import type { ToolHandler } from "../../workspace/tool-calls/tool-handler";
import { createToolHandlers, type ToolHandlerNeeds } from "./handler-table";
import { createToolDispatcher } from "./tool-dispatcher";

const home = mkdtempSync(join(tmpdir(), "tool-dispatcher-"));
const projectDir = join(home, "Documents", "Tessary", "长夜");
const { log } = createRecordedLog();
const allowedPaths = createAllowedPaths(home);
// All that the file tools need. The others are made, but not called here.
const storyHandlers = createToolHandlers({ toolEvents: { notifyUI: () => undefined } } as unknown as ToolHandlerNeeds);
const dispatcher = (handlers: ReadonlyMap<string, ToolHandler> = storyHandlers) =>
  createToolDispatcher({ handlers, allowedPaths, log }).handleToolExecute;
const call = (toolId: string, params: unknown = {}, abort = new AbortController().signal) => ({
  toolId,
  params,
  projectDir,
  sessionId: "s",
  abort,
});

beforeEach(() => mkdirSync(projectDir, { recursive: true }));
afterAll(() => rmSync(home, { recursive: true }));

it("has a handler for every tool that agents are offered", async () => {
  registerBuiltinTools();
  const execute = dispatcher();
  setExecuteToolFn((toolId, params, context) => execute({ toolId, params, ...context }));
  const forwarded = toolRegistry.ids().filter((id) => !toolRegistry.getLocalToolDefinition(id));
  expect(forwarded.filter((id) => !storyHandlers.has(id))).toEqual([]);

  const context = { sessionId: "s", projectPath: projectDir, abort: new AbortController().signal };
  const run = (id: string, parameters: unknown) => toolRegistry.get(id)?.execute(parameters, context);
  await run("write_file", { filePath: "notes/线索.md", content: "雨停了。" });
  expect(await run("search", { query: "雨" })).toMatchObject({ output: "notes/线索.md:1: 雨停了。" });
  await expect(run("read_file", null)).rejects.toThrow("filePath must be a string");
});

it("refuses a folder outside the allowed ones before it looks at the tool", async () => {
  await expect(dispatcher()({ ...call("none"), projectDir: home })).rejects.toThrow("Path outside allowed scope");
  await expect(dispatcher()(call("write_chapter"))).rejects.toThrow("Unknown tool: write_chapter");
});

it("runs nothing for a stopped run, and gives it no reply", async () => {
  const stop = new AbortController();
  const params = { filePath: "a.md", content: "在写" };
  const handlers = new Map<string, ToolHandler>([
    [
      "write_file",
      async (given) => {
        const reply = await storyHandlers.get("write_file")?.(given);
        stop.abort(new Error("the window closed"));
        return reply ?? { title: "", output: "" };
      },
    ],
  ]);
  await expect(dispatcher(handlers)(call("write_file", params, stop.signal))).rejects.toThrow("the window closed");
  expect(readFileSync(join(projectDir, "a.md"), "utf8")).toBe("在写");

  const late = call("write_file", { ...params, filePath: "b.md" }, AbortSignal.abort("no error"));
  await expect(dispatcher()(late)).rejects.toMatchObject({ name: "AbortError", message: "Aborted" });
  expect(existsSync(join(projectDir, "b.md"))).toBe(false);
});
