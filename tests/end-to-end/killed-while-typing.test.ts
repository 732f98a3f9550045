/*
 * Types into a running application without a pause while something else writes to the same files,
 * and judges by the disk instead of the window. The outline goal and the asset card must reach
 * project.yaml itself. Text for a chapter that was rewritten or deleted outside must reach a copy
 * under .brimel/unsaved. The process is then killed, and a second start has to show both chapters
 * with their alert and the unsaved words.
 */
import { readdirSync, readFileSync, rmSync, unlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ProjectDocument } from "@tessary/shared-contracts";
import { dump, load } from "js-yaml";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { editorOf, openFile, openProject } from "../support/project-in-window";
import { makeSampleProject } from "../support/sample-project";

test("what the author types is on the disk although they never pause, whoever else writes there", async () => {
  const home = temporaryHome();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const folder = join(home, "Documents", "Tessary", "雾江灯谱");
  makeSampleProject({ folder, chapters: 2, charactersPerChapter: 300 });
  const projectFile = join(folder, "project.yaml");
  // Parses the file anew on each call, because both the application and the timer below keep
  // replacing it.
  const storedProject = () => load(readFileSync(projectFile, "utf8")) as ProjectDocument;
  const { page, kill } = await startBuiltApplication({ home });
  onTestFinished(kill);
  await openProject(page, folder);
  await page.getByRole("contentinfo").waitFor();

  /** Types until the text has arrived, without the pause that a save usually waits for. */
  const typeUntil = async (isKept: (words: string) => boolean) => {
    // At most 299 strokes, 50 ms apart, make about fifteen seconds. The condition asks for ten
    // characters in a row, so the loop ends at the tenth stroke or later.
    for (let word = 1; word < 300; word++) {
      await page.keyboard.type("灯", { delay: 50 });
      if (isKept("灯".repeat(10))) return;
    }
    throw new Error("Fifteen seconds of typing lie only in the window");
  };

  await page.getByRole("button", { name: "大纲" }).first().click();
  await page.getByRole("textbox", { name: "主线目标" }).click();
  const goal = storedProject().outline_v2?.phases[0]?.goal ?? "";
  let turns = 0;
  // The other writer changes one goal but writes the whole file back. With the goal "g", the file
  // gets g1, g2, g3 in turn.
  const others = setInterval(() => {
    const project = storedProject();
    const phase = project.outline_v2?.phases[0];
    if (phase) phase.goal = `${goal}${++turns}`;
    writeFileSync(projectFile, dump(project, { lineWidth: -1, noRefs: true }));
  }, 1000);
  // Three outside writes must have happened while the typed words are in the same file.
  await typeUntil((words) => turns > 2 && (storedProject().outline_v2?.main_goal?.includes(words) ?? false));
  // Stops the count, so that the window and the file are compared with a number that no longer
  // moves.
  clearInterval(others);
  await expect.poll(() => page.getByRole("textbox", { name: "阶段目标" }).first().inputValue()).toBe(`${goal}${turns}`);
  expect(storedProject().outline_v2?.phases[0]?.goal).toBe(`${goal}${turns}`);

  await page.getByRole("button", { name: "设定" }).first().click();
  await page.getByRole("button", { name: /^道具/ }).click();
  await page.getByText("黄铜铃").first().click();
  await page.getByRole("textbox", { name: "运作原理" }).click();
  await typeUntil((words) => JSON.stringify(storedProject().asset_cards).includes(words));

  const chapters = readdirSync(join(folder, "chapters"));
  const [changed = "", deleted = ""] = chapters;
  for (const chapter of chapters) {
    await openFile(page, chapter);
    await editorOf(page, chapter).click();
    await page.keyboard.type("我写的。");
    const file = join(folder, "chapters", chapter);
    // One chapter is rewritten and the other removed, which covers both ways a file can change
    // under its editor.
    if (chapter === changed) writeFileSync(file, "别人写的。\n");
    else unlinkSync(file);
    await page.getByRole("alert").filter({ hasText: "文件已" }).waitFor();
    const unsaved = join(folder, ".brimel", "unsaved");
    // The copy may lie under whichever machine's folder; readOr turns a missing file into empty
    // text, so the search goes on.
    await typeUntil((words) =>
      readdirSync(unsaved).some((machine) => readOr("", join(unsaved, machine, "chapters", chapter)).includes(words)),
    );
  }
  await kill();

  const again = await startBuiltApplication({ home });
  onTestFinished(again.kill);
  for (const chapter of [changed, deleted]) {
    await again.page.getByRole("tab", { name: chapter }).click();
    await again.page.getByRole("alert").filter({ hasText: "文件已" }).waitFor();
    await again.page.getByRole("textbox", { name: chapter }).getByText("我写的。灯灯灯").waitFor();
  }
  expect(readFileSync(join(folder, "chapters", changed), "utf8")).toBe("别人写的。\n");
});

function readOr(otherwise: string, file: string): string {
  try {
    return readFileSync(file, "utf8");
  } catch {
    return otherwise;
  }
}
