/*
 * Exercises the version tools against a real repository in a temporary folder. Before each test a
 * new project with two chapters is written, but no repository is made, so a test that needs one
 * calls initRepo itself. Calls go through the map that createVersionTools returns, and the events
 * that the versioning pushes collect in told.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { ToolEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { textThreadsInPlace } from "../../../../../../tests/support/text-threads-in-place";
import { createToolEvents } from "../../ground/channels/tool-events";
import { createFileMoves } from "../local-history/move-into-place";
import type { ToolHandlers } from "../tool-calls/checked-handler";
import { createGitVersioning, type GitVersioning } from "./git-versioning";
import { createVersionTools } from "./version-tools";

const { log } = createRecordedLog();
let home: string;
let projectDir: string;
let gitVersioning: GitVersioning;
let tools: ToolHandlers;
let told: ToolEvent[];

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), "version-tools-"));
  projectDir = join(home, "长夜");
  told = [];
  const toolEvents = createToolEvents({ push: (_channel, event) => void told.push(event as ToolEvent) });
  gitVersioning = createGitVersioning({
    fileMoves: createFileMoves(home, log),
    toolEvents,
    textThreads: textThreadsInPlace(),
    log,
  });
  tools = createVersionTools({ gitVersioning });
  write("chapters/ch-1.md", "雨");
  write("chapters/ch-2.md", "灯");
});
afterEach(() => rmSync(home, { recursive: true }));

function write(path: string, text: string) {
  mkdirSync(dirname(join(projectDir, path)), { recursive: true });
  writeFileSync(join(projectDir, path), text);
}
/**
 * Fails the test when no tool has this id, so that a mistyped id cannot pass as an empty reply.
 */
async function call(toolId: string, params: object = {}) {
  const reply = await tools.get(toolId)?.({ params, projectDir, sessionId: "s", abort: new AbortController().signal });
  return reply ?? expect.fail(toolId);
}

it("shows what changed, and records it under the agent's name", async () => {
  await gitVersioning.initRepo(projectDir);
  expect(await call("git_status")).toEqual({
    title: "git_status",
    output: "工作区干净，没有待提交的改动。",
    metadata: { count: 0 },
  });
  expect((await call("git_diff")).output).toBe("没有变更。");

  write("chapters/ch-1.md", "雨停了");
  write("new.md", "");
  write(".brimel/sessions/a.json", "{}");
  rmSync(join(projectDir, "chapters/ch-2.md"));
  // H stands for the last version, W for the folder and S for the index. The deleted chapter has
  // W:0 but still S:1, because nothing has been staged yet. The new file is in neither version nor
  // index, hence H:0 W:2 S:0. The session under .brimel is a system path and gets no row.
  const changed = "chapters/ch-1.md [H:1 W:2 S:1]\nchapters/ch-2.md [H:1 W:0 S:1]\nnew.md [H:0 W:2 S:0]";
  expect(await call("git_status")).toMatchObject({ output: changed, metadata: { count: 3 } });
  expect(await call("git_diff", { filepath: "new.md" })).toMatchObject({ output: "new.md [H:0 W:2 S:0]" });

  // Drops what was told so far, so that the check below sees the events of this commit alone.
  told.length = 0;
  const { output, metadata } = await call("git_commit", { message: "初稿\n\n写完了" });
  const oid = String(metadata?.oid);
  expect(output).toBe(`已保存版本节点：${oid.slice(0, 7)} —— 初稿\n\n写完了`);
  expect(told).toEqual([{ type: "git:changed", projectPath: projectDir }]);
  // A file that is asked for by path is listed even when it is unchanged, here with all three
  // figures at 1.
  expect((await call("git_diff", { filepath: "new.md" })).output).toBe("new.md [H:1 W:1 S:1]");

  // Nothing has changed since the first commit, and a version is recorded all the same.
  await call("git_commit", { message: "再存", author: { name: "林晚", email: "lin@example.org" } });
  const log = await call("git_log", { depth: 2 });
  expect(log).toMatchObject({ title: "git_log", metadata: { count: 2 } });
  expect(log.output).toMatch(new RegExp(`^[0-9a-f]{7} 再存 \\(林晚\\)\n${oid.slice(0, 7)} 初稿 \\(Tessary Agent\\)$`));
  // A depth that is no number falls back to the default instead of failing. The three are the
  // version from initRepo and the two commits above.
  expect((await call("git_log", { depth: "两" })).metadata).toEqual({ count: 3 });
});

it("records nothing that would damage the history, and says what a project without one lacks", async () => {
  for (const tool of ["git_status", "git_log", "git_diff", "git_commit"]) {
    expect(await call(tool)).toMatchObject({
      output: expect.stringMatching(/^项目还没有开启版本管理。/),
      metadata: { ok: false },
    });
  }
  await gitVersioning.initRepo(projectDir);
  // Git keeps the author on a line of its own in the version's header, so the text after this line
  // break would be read as a further header line.
  const author = { name: "林\nparent 0", email: "lin@example.org" };
  await expect(call("git_commit", {})).rejects.toThrow("message must be a string");
  await expect(call("git_commit", { message: "" })).rejects.toThrow("请给这个版本写一句说明。");
  await expect(call("git_commit", { message: "存", author })).rejects.toThrow("不能包含尖括号或换行");
  await expect(call("git_commit", { message: "存", author: { name: "林" } })).rejects.toThrow("author.email must be");
  // The one version is that of initRepo: none of the refused calls left anything behind.
  expect((await call("git_log")).metadata).toEqual({ count: 1 });
});
