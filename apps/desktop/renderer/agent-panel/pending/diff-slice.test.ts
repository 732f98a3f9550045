import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { BrimelDesktop } from "@tessary/shared-contracts";
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { type StoreInMemory, startStoreInMemory } from "../../../../../tests/support/store-in-memory";
import { runProjectResets } from "../../store/project-reset";
import { useToastStore } from "../../store/toasts";
import { rememberSessionProject } from "../events/session-memory";
import type { ChapterDiff, PassageDiff } from "../records";

let home: string;
let project: string;
let window: StoreInMemory;
/** Members that a test lays over the desktop API. */
let changed: Partial<BrimelDesktop>;

beforeEach(async () => {
  home = realpathSync(mkdtempSync(join(tmpdir(), "pending-diffs-")));
  changed = {};
  window = await startStoreInMemory(home, (desktop) => ({
    writeFile: (...args) => (changed.writeFile ?? desktop.writeFile)(...args),
    deleteEntry: (...args) => (changed.deleteEntry ?? desktop.deleteEntry)(...args),
    resolveAgentConfirmation: (...args) =>
      (changed.resolveAgentConfirmation ?? desktop.resolveAgentConfirmation)(...args),
  }));
  project = join(home, "Documents", "Tessary", "长夜");
  window.store.setState({
    currentProject: { path: project, name: "长夜", type: "novel" },
    agentSessionId: "s",
    resolvedLocale: "zh-CN",
  });
  useToastStore.setState({ toasts: [] });
});
afterEach(() => {
  window.application.quit();
  rmSync(home, { recursive: true });
});

const state = () => window.store.getState();
const at = (file: string) => `${project}/${file}`;
const onDisk = (file: string) => readFileSync(at(file), "utf8");
const versionsOf = (file: string) => {
  const versions = at(`.brimel/history/${file}`);
  return readdirSync(versions).map((name) => readFileSync(join(versions, name), "utf8"));
};
const tabOf = (file: string) => state().openFiles.find(({ path }) => path === at(file));
const pending = () => (state().pendingDiffsBySession.s ?? []).map(({ id }) => id);
const toasts = () => useToastStore.getState().toasts.map(({ message }) => message);

function write(file: string, text: string) {
  mkdirSync(dirname(at(file)), { recursive: true });
  writeFileSync(at(file), text);
}

/** An agent replaces a chapter and lays the write before the author. */
function agentWrites(id: string, content: string): ChapterDiff {
  const previousContent = existsSync(at("chapters/c1.md")) ? onDisk("chapters/c1.md") : null;
  write("chapters/c1.md", content);
  const diff: ChapterDiff = {
    kind: "chapter",
    id,
    toolId: "chapter_write",
    fileName: "c1.md",
    chapterId: "c1",
    content,
    previousContent,
    existedBefore: previousContent !== null,
    filePath: "chapters/c1.md",
  };
  state().pushPendingDiff("s", diff);
  return diff;
}

function agentProposes(originalText: string, replacement: string, more: Partial<PassageDiff> = {}) {
  const source = { sourceType: "chapter", chapterId: "c1" } as const;
  state().pushPendingDiff("s", {
    kind: "passage",
    id: "p",
    toolId: "rewrite_passage",
    originalText,
    replacement,
    ...source,
    ...more,
  });
}

const refuseWrites = () => {
  changed = { writeFile: async () => false };
};

describe("accepting what an agent has written", () => {
  test("keeps what the author has changed since, and shows the file", async () => {
    write("chapters/c1.md", "旧");
    agentWrites("w", "新");
    write("chapters/c1.md", "新，又改");
    await state().acceptDiff("s", "w");
    expect([onDisk("chapters/c1.md"), tabOf("chapters/c1.md")?.content, pending()]).toEqual([
      "新，又改",
      "新，又改",
      [],
    ]);
  });

  test("writes it again where it was taken back, beside what is being typed", async () => {
    write("chapters/c1.md", "旧");
    agentWrites("w", "新");
    write("chapters/c1.md", "旧");
    state().openFile(at("chapters/c1.md"), "c1.md", "旧");
    state().updateFileContent(at("chapters/c1.md"), "旧，正在写");
    await state().acceptDiff("s", "w");
    expect(onDisk("chapters/c1.md")).toBe("新");
    expect(tabOf("chapters/c1.md")).toMatchObject({ content: "旧，正在写", externalState: "changed" });
  });

  test("stays pending when it cannot be written", async () => {
    agentWrites("w", "新");
    rmSync(at("chapters/c1.md"));
    refuseWrites();
    await state().acceptDiff("s", "w");
    expect([pending(), toasts()]).toEqual([["w"], ["保存失败：c1.md"]]);
  });
});

describe("accepting a rewritten passage", () => {
  test("changes a chapter that is not open, and opens it", async () => {
    write("chapters/c1.md", "雨停了。他走了。");
    agentProposes("雨停了。", "天晴了。");
    await Promise.all([state().acceptDiff("s", "p"), state().acceptDiff("s", "p")]);
    expect([onDisk("chapters/c1.md"), tabOf("chapters/c1.md")?.content, pending()]).toEqual([
      ...["天晴了。他走了。", "天晴了。他走了。"],
      [],
    ]);
  });

  test("leaves the former text to the history, however soon after another copy", async () => {
    write("project.yaml", "meta: {}\n");
    await window.desktop.writeFile(at("chapters/c1.md"), "雨。");
    await window.desktop.writeFile(at("chapters/c1.md"), "雨停了。");
    await window.desktop.writeFile(at("chapters/c1.md"), "雨停了。他走了。");
    agentProposes("雨停了。", "天晴了。");
    await state().acceptDiff("s", "p");
    expect(versionsOf("chapters/c1.md")).toContain("雨停了。他走了。");
  });

  test("goes into what the author is typing", async () => {
    write("chapters/c1.md", "雨停了。");
    state().openFile(at("chapters/c1.md"), "c1.md", "雨停了。");
    state().updateFileContent(at("chapters/c1.md"), "前夜。雨停了。");
    agentProposes("雨停了。", "天晴了。");
    await state().acceptDiff("s", "p");
    expect(onDisk("chapters/c1.md")).toBe("前夜。天晴了。");
  });

  test("stays pending, and names the file, when that cannot be read or written", async () => {
    agentProposes("雨停了。", "天晴了。", { sourceType: "file", chapterId: undefined, filePath: "./notes/大纲.md" });
    await state().acceptDiff("s", "p");
    write("notes/大纲.md", "雨停了。");
    refuseWrites();
    await state().acceptDiff("s", "p");
    expect([pending(), toasts()]).toEqual([["p"], ["打开文档失败：大纲.md", "保存失败：大纲.md"]]);
    expect(tabOf("notes/大纲.md")).toMatchObject({ content: "雨停了。", savedContent: "雨停了。" });
    // Otherwise it would be taken for the author's own words after a crash.
    expect(await window.desktop.listUnsavedTexts(project)).toEqual([]);
    changed = {};
    await state().acceptDiff("s", "p");
    expect([onDisk("notes/大纲.md"), pending()]).toEqual(["天晴了。", []]);
  });

  test("asks where it belongs, and takes the answer only while that place still reads as shown", async () => {
    write("chapters/c1.md", "他笑了。夜深了。他笑了。");
    agentProposes("他笑了", "他哭了");
    await state().acceptDiff("s", "p");
    const places = () => state().pendingPassageResolveBySession.s?.candidates.map(({ from }) => from);
    expect(places()).toEqual([0, 8]);

    state().updateFileContent(at("chapters/c1.md"), "清晨，他笑了。夜深了。他笑了。");
    await state().resolvePassageAt("s", "p", 1);
    expect([places(), pending()]).toEqual([[3, 11], ["p"]]);
    await state().resolvePassageAt("s", "p", 1);
    expect([onDisk("chapters/c1.md"), places(), pending()]).toEqual(["清晨，他笑了。夜深了。他哭了。", undefined, []]);
  });

  test("finds the place in the message with which the author had asked", async () => {
    write("chapters/c1.md", "他笑了。夜深了。他笑了。");
    const anchor = { quote: "他笑了", prefix: "夜深了。", suffix: "。", rangeHint: { from: 8, to: 11 } };
    const reference = { type: "selection", id: "r", label: "", text: "他笑了", sourceType: "chapter", chapterId: "c1" };
    window.store.setState({
      agentMessages: [
        { id: "m", role: "user", content: "", createdAt: 1, references: [{ ...reference, anchor } as never] },
      ],
    });
    agentProposes("他笑了", "他哭了");
    await state().acceptDiff("s", "p");
    expect(onDisk("chapters/c1.md")).toBe("他笑了。夜深了。他哭了。");
  });

  test("a rejected one changes nothing and takes its question along", async () => {
    write("chapters/c1.md", "他笑了。他笑了。");
    agentProposes("他笑了", "他哭了");
    await state().acceptDiff("s", "p");
    await state().rejectDiff("s", "p");
    expect([state().pendingPassageResolveBySession, pending(), onDisk("chapters/c1.md")]).toEqual([
      {},
      [],
      "他笑了。他笑了。",
    ]);
  });
});

describe("rejecting what an agent has written", () => {
  test("deletes a new file with its tab, and brings back an old one's text", async () => {
    agentWrites("w", "新");
    state().openFile(at("chapters/c1.md"), "c1.md", "新");
    await state().rejectDiff("s", "w");
    expect([existsSync(at("chapters/c1.md")), state().openFiles]).toEqual([false, []]);

    write("chapters/c1.md", "旧");
    agentWrites("w", "新");
    state().openFile(at("chapters/c1.md"), "c1.md", "新");
    await state().rejectDiff("s", "w");
    expect([onDisk("chapters/c1.md"), tabOf("chapters/c1.md")?.content]).toEqual(["旧", "旧"]);
  });

  test.each([[false], [true]])(
    "leaves to the history what the author has typed since, in a former file: %s",
    async (isFormer) => {
      write("project.yaml", "meta: {}\n");
      if (isFormer) write("chapters/c1.md", "旧");
      agentWrites("w", "新");
      state().openFile(at("chapters/c1.md"), "c1.md", "新");
      state().updateFileContent(at("chapters/c1.md"), "新。雾先散了。");
      await state().rejectDiff("s", "w");
      expect(existsSync(at("chapters/c1.md"))).toBe(isFormer);
      expect(versionsOf("chapters/c1.md")).toContain("新。雾先散了。");
    },
  );

  test.each(["older first", "newer first"])("of two writes ends at the text from before both: %s", async (order) => {
    write("chapters/c1.md", "原文");
    agentWrites("w1", "一稿");
    agentWrites("w2", "二稿");
    const [first, second] = order === "older first" ? ["w1", "w2"] : ["w2", "w1"];
    await state().rejectDiff("s", first!);
    expect(onDisk("chapters/c1.md")).toBe(order === "older first" ? "二稿" : "一稿");
    await state().rejectDiff("s", second!);
    expect(onDisk("chapters/c1.md")).toBe("原文");
  });

  test("comes back to its place when the write cannot be undone", async () => {
    write("chapters/c1.md", "旧");
    agentWrites("w", "新");
    agentProposes("新", "更新");
    refuseWrites();
    await state().rejectDiff("s", "w");
    expect([pending(), toasts(), onDisk("chapters/c1.md")]).toEqual([["w", "p"], ["保存失败：c1.md"], "新"]);
  });

  test("spares what the author has been typing since before the write", async () => {
    write("chapters/c1.md", "旧");
    state().openFile(at("chapters/c1.md"), "c1.md", "旧");
    state().updateFileContent(at("chapters/c1.md"), "旧，正在写");
    agentWrites("w", "新");
    state().reconcileExternalFile(at("chapters/c1.md"), "新", "旧");
    await state().rejectDiff("s", "w");
    expect([onDisk("chapters/c1.md"), tabOf("chapters/c1.md")?.content]).toEqual(["旧", "旧，正在写"]);
  });

  test("leaves a write without a record of what was there before", async () => {
    const diff = agentWrites("w", "新");
    state().clearSessionPending("s");
    state().pushPendingDiff("s", { ...diff, existedBefore: undefined });
    await state().rejectDiff("s", "w");
    expect([pending(), onDisk("chapters/c1.md")]).toEqual([[], "新"]);
  });
});

test("an answer to a tool call that cannot be delivered leaves the conversation idle", async () => {
  const confirm = { sessionId: "s", callId: "c", name: "git_commit", input: {}, createdAt: 1 };
  const answers: unknown[] = [];
  changed = {
    async resolveAgentConfirmation(...answer) {
      answers.push(answer);
      if (answers.length > 1) throw new Error("no such confirmation");
      return { callId: "c", approved: true };
    },
  };
  state().setPendingToolConfirm("s", confirm);
  await state().confirmPendingTool("s");
  expect([state().agentRunStates.s?.phase, state().activeSessionRunning, toasts()]).toEqual(["running", true, []]);

  state().setPendingToolConfirm("s", confirm);
  await state().rejectPendingTool("s");
  await state().rejectPendingTool("s");
  expect(answers).toEqual([
    ["s", "c", true],
    ["s", "c", false],
  ]);
  expect([state().agentRunStates.s?.phase, state().activeSessionRunning]).toEqual(["idle", false]);
  expect(toasts()).toEqual(["确认未送达（任务可能已结束或确认已过期），状态已还原"]);
  expect(state().pendingToolConfirmBySession).toEqual({});
});

test("another project keeps what waits in conversations of known projects", () => {
  rememberSessionProject("known", "/p");
  const diff = {
    kind: "passage",
    id: "p",
    toolId: "t",
    sourceType: "file",
    originalText: "a",
    replacement: "b",
  } as const;
  state().pushPendingDiff("known", diff);
  state().pushPendingDiff("unknown", diff);
  runProjectResets();
  expect(Object.keys(state().pendingDiffsBySession)).toEqual(["known"]);
});
