/*
 * Runs the handlers from `createMemoryTools` against a real project folder and checks their
 * replies, the files they leave and the events they tell. Both tests share the one project opened
 * at load, which is planned before the first test and closed after the last. Within a test the
 * calls build on each other, so their order matters.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { openPlannedProject } from "../../../../../../tests/support/planned-project";
import { createMemoryTools } from "./memory-tools";

const { projectDir, plan, call, told, close } = openPlannedProject(createMemoryTools);
const notes = join(projectDir, "story-memory.yaml");

beforeAll(() => plan({}));
afterAll(close);

it("replaces the notes and keeps what they held", async () => {
  expect((await call("memory_query", {})).output).toBe("未找到故事记忆文件（story-memory.yaml）。");
  await call("memory_update", { content: "灯塔: 空的\nLin: 畏光\n" });
  await expect(call("memory_update", {})).rejects.toThrow("content must be a string");
  // The match ignores case and returns whole lines. It also shows that the rejected update just
  // before left the notes as they were.
  expect(await call("memory_query", { query: "LIN" })).toEqual({
    title: "memory_query: LIN",
    output: "Lin: 畏光",
    metadata: { count: 1 },
  });
  expect((await call("memory_query", { query: "海" })).output).toBe("未找到与「海」相关的记忆条目。");

  // An empty string is valid content, unlike a missing one, and clears the notes.
  expect((await call("memory_update", { content: "" })).output).toBe("故事记忆已更新（0 字符）。");
  expect(readFileSync(notes, "utf8")).toBe("");
  const history = join(projectDir, ".brimel/history/story-memory.yaml");
  // A single copy is expected: the first update had nothing to keep, and the rejected one never
  // reached the write.
  expect(readdirSync(history).map((name) => readFileSync(join(history, name), "utf8"))).toEqual([
    "灯塔: 空的\nLin: 畏光\n",
  ]);
  expect(told.slice(0, 2)).toEqual([
    { type: "memory:changed", projectPath: projectDir },
    { type: "file:changed", projectPath: projectDir, path: "story-memory.yaml" },
  ]);
});

it("answers the project's skills by their names", async () => {
  const skill = async (name: string) => (await call("skill", { name })).output;
  expect(await skill("节奏")).toBe("未找到技能「节奏」。当前没有可用技能。");
  const folder = join(projectDir, ".brimel/skills");
  mkdirSync(folder, { recursive: true });
  // An empty folder gets another answer than a folder that does not exist.
  expect(await skill("节奏")).toBe("未找到技能「节奏」。可用技能：无");
  writeFileSync(join(folder, "对白.md"), "少用副词。");
  expect(await skill("对白")).toBe("少用副词。");
  expect(await skill("节奏")).toBe("未找到技能「节奏」。可用技能：对白");

  const secret = join(projectDir, "../secret.md");
  writeFileSync(secret, "别人的文字");
  // The link itself lies in the skills folder and is found by name, but what it points to lies
  // outside the project.
  symlinkSync(secret, join(folder, "外.md"));
  await expect(skill("外")).rejects.toThrow("Path escapes project directory");
});
