/*
 * Plays two runs of the program over one chapter and checks that a text known only from the
 * earlier run ends up in the project's history.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createLastTexts } from "./last-texts";

it("finds a text that a backup has replaced also when the author writes into the older one first", async () => {
  const home = mkdtempSync(join(tmpdir(), "last-texts-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const project = join(home, "长夜");
  const file = join(project, "chapters", "001.md");
  mkdirSync(join(project, "chapters"), { recursive: true });
  writeFileSync(join(project, "project.yaml"), "");
  // Each start has an empty memory, as after a restart; only the copies in home carry over.
  const start = () => createLastTexts(home, createRecordedLog().log);
  const save = (texts: ReturnType<typeof start>, text: string) => {
    writeFileSync(file, text);
    texts.keep(file);
  };
  save(start(), "雨停了。她还站在桥上。");
  const texts = start();
  // The first save of this run finds the older copy and moves it into the history. The next one
  // merely replaces its own run's copy, so the history holds one text.
  save(texts, "雨停了。天亮了。");
  save(texts, "雨停了。天亮了。灯灭了。");
  expect(await texts.takeReplaced(project)).toEqual([join("chapters", "001.md")]);
  const history = join(project, ".brimel", "history", "chapters", "001.md");
  expect(readdirSync(history).map((name) => readFileSync(join(history, name), "utf8"))).toEqual([
    "雨停了。她还站在桥上。",
  ]);
});
