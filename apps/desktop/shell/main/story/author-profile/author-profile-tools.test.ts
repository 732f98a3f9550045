/*
 * Tests the profile notes along their three ways in: the append function itself, the agent's tool,
 * and the channel by which the page applies a note. All of them end at one file below a temporary
 * home, which each test gets afresh. Expected texts are compared down to the line breaks, since
 * these separate the entries.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { createAnsweredChannels } from "../../../../../../tests/support/answered-channels";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { registerAuthorProfileIpc } from "./author-profile-channels";
import { createAuthorProfileTools } from "./author-profile-tools";
import { appendAuthorProfileNote } from "./profile-notes";

const { log } = createRecordedLog();
const update = createAuthorProfileTools({ log }).get("author_profile_update");
const call = async (params: object) =>
  update?.({ params, projectDir: "/nowhere", sessionId: "s", abort: new AbortController().signal });
/**
 * Months count from 0, so this is 3 March, in local time.
 */
const evening = new Date(2025, 2, 3, 21, 5);

let home: string;
let file: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "author-profile-"));
  file = join(home, ".brimel", "author_profile.md");
  // Node takes the home folder from HOME on POSIX systems and from USERPROFILE on Windows.
  vi.stubEnv("HOME", home).stubEnv("USERPROFILE", home);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

it("adds dated entries one blank line apart, and no line of a note opens one of its own", () => {
  expect(appendAuthorProfileNote(log, " 喜欢短句\n## 标题\n  # 甲 # 乙 ", evening)).toEqual({
    ok: true,
    filePath: file,
  });
  // Only marks at the start of a line are escaped: "  # 甲 # 乙" keeps its blanks and its second
  // mark.
  const first = "## 2025-03-03 21:05\n喜欢短句\n\\#\\# 标题\n  \\# 甲 # 乙\n";
  expect(readFileSync(file, "utf8")).toBe(first);
  // The handwritten text ends without a line break, so the next entry is set off by two; the one
  // after follows a finished line and needs one. "\# 甲" starts with a backslash and is not escaped
  // again.
  writeFileSync(file, `${first}作者手写`);
  appendAuthorProfileNote(log, "\\# 甲", evening);
  appendAuthorProfileNote(log, "夜里写作", evening);
  expect(readFileSync(file, "utf8")).toBe(
    `${first}作者手写\n\n## 2025-03-03 21:05\n\\# 甲\n\n## 2025-03-03 21:05\n夜里写作\n`,
  );
  expect(appendAuthorProfileNote(log, " \n ")).toEqual({ ok: false, reason: "note 为空（纯空白）" });
});

it("shows the author the last entry, and the new one after it", async () => {
  // The string "true" is not the literal true, so the tool proposes and leaves the file alone.
  const proposal = async () => (await call({ note: "# 新手", autoApply: "true" }))?.metadata;
  expect(await proposal()).toEqual({
    type: "author_profile_patch",
    note: "\\# 新手",
    before: "",
    filePath: file,
    after: expect.stringMatching(/^## \d{4}-\d\d-\d\d \d\d:\d\d\n\\# 新手$/),
  });
  appendAuthorProfileNote(log, "旧一", evening);
  expect(await proposal()).toMatchObject({ before: "## 2025-03-03 21:05\n旧一" });
  appendAuthorProfileNote(log, "旧二", evening);
  expect(await proposal()).toMatchObject({
    before: "## 2025-03-03 21:05\n旧二",
    after: expect.stringMatching(/^## 2025-03-03 21:05\n旧二\n\n## .*\n\\# 新手$/),
  });
  // Text without a heading is no entry, so there is nothing to show before the new one.
  writeFileSync(file, "只有手写\n");
  expect(await proposal()).toMatchObject({ before: "" });
});

it("writes at once when it may, and says when it could not", async () => {
  expect((await call({ note: 3 }))?.output).toMatch(/^作者档案更新已跳过：note 缺失或为空。/);
  expect((await call({ note: "夜猫子", autoApply: true }))?.metadata).toMatchObject({ applied: true, filePath: file });
  expect(readFileSync(file, "utf8")).toMatch(/\n夜猫子\n$/);

  // A folder in the file's place makes reading fail whatever the user's permissions are.
  rmSync(file);
  mkdirSync(file);
  expect((await call({ note: "夜猫子" }))?.output).toMatch(/^作者档案更新被拒：无法读取当前档案（/);
  expect(await call({ note: "夜猫子", autoApply: true })).toMatchObject({
    output: expect.stringMatching(/^作者档案自动记录失败：无法读取当前档案（.*本次笔记未写入，可稍后重试。$/),
    metadata: { ok: false, error: expect.stringContaining("Not a regular file") },
  });
});

it("takes a note that the author has accepted on the page", async () => {
  const { channels, ask } = createAnsweredChannels();
  registerAuthorProfileIpc(channels, { log });
  // The schema turns down 4001 characters before the profile is touched.
  const apply = (note: string) => ask("author-profile:apply", { note });
  expect(await apply("长".repeat(4001))).toEqual({
    ok: false,
    reason: expect.stringMatching(/^invalid input \(note: /),
  });
  expect(await apply("夜里写作")).toEqual({ ok: true, filePath: file });
  expect(readFileSync(file, "utf8")).toMatch(/\n夜里写作\n$/);
});
