/*
 * Runs the ledger writer against a real temporary project folder, which is made anew before each
 * test and removed after it. The write helper hands over an engine with a single regex rule, so
 * the shared engine is not asked for. What lands on disk, or does not, is read back from that
 * folder.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { engineOf } from "../../../../tests/support/lint-rules";
import { logger } from "../runs/logger";
import { ledgerNameOf, writeLintChapterLedger } from "./chapter-ledger";

let projectPath: string;
beforeEach(() => {
  logger.level = "silent";
  projectPath = mkdtempSync(join(tmpdir(), "novel-"));
});
afterEach(() => rmSync(projectPath, { recursive: true, force: true }));

const engine = engineOf({ detector: { type: "regex", targets: ["不禁"] } });
/**
 * An explicit undefined for found would bring the default back, so the case without an engine
 * calls the writer itself.
 */
const write = (chapterId?: string, text?: string, found: typeof engine | undefined = engine) =>
  writeLintChapterLedger({ projectPath, chapterId, text, getEngine: async () => found });

it("keeps the latest report of each chapter", async () => {
  expect(await write("第01章", "他不禁笑了。")).toBe(true);
  expect(await write("第01章", "他笑了。")).toBe(true);
  const folder = join(projectPath, ".brimel", "lint");
  expect(readdirSync(folder)).toEqual(["第01章.json"]);
  const text = readFileSync(join(folder, "第01章.json"), "utf8");
  expect(JSON.parse(text)).toEqual(engine.scanText("他笑了。", { chapterId: "第01章" }));
  expect(text).toContain('\n  "chapterId"');
});

it("writes nothing without a chapter, its text, the rules or the project", async () => {
  expect(await write(" ", "灯")).toBe(false);
  expect(await write("c1", "")).toBe(false);
  expect(
    await writeLintChapterLedger({ projectPath, chapterId: "c1", text: "灯", getEngine: async () => undefined }),
  ).toBe(false);
  // A refusal must not leave even the hidden folder behind.
  expect(readdirSync(projectPath)).toEqual([]);
  rmSync(projectPath, { recursive: true });
  expect(await write("c1", "灯")).toBe(false);
  expect(existsSync(projectPath)).toBe(false);
});

// A % in the id becomes %25, so an id cannot spell out the escape of another one.
it.each([
  ["第01章.5", "第01章.5"],
  ["../a\\b%*\u0001", "..%2Fa%5Cb%25%2A%01"],
  ["Con.1", "%Con.1"],
  ["com10", "com10"],
  ["Full-Report", "%Full-Report"],
])("names the file of %j", (chapterId, name) => {
  expect(ledgerNameOf(chapterId)).toBe(name);
});
