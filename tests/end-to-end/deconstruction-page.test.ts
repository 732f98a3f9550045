/*
 * Follows a deconstruction through the window: the wizard, the checkpoints, a pause, an exhausted
 * budget, a killed process and the export of the style card. The scripted replies carry a fixed
 * token usage, and each answered prompt is noted, so the cost on the page can be compared with
 * what was really answered. The application is started twice on one home, and the second start has
 * to finish what the first left. The export at the end meets an editor with unsaved text in the
 * same card.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { type ReceivedRequest, type ScriptedReply, startModelServer } from "../support/model-server";
import { novelAnalyst } from "../support/novel-analyst";
import { createProject, editorOf, openFile } from "../support/project-in-window";
import { sampleNovel } from "../support/sample-project";
import { storeModelKey } from "../support/stored-model-key";

/** Each answer costs a thousand tokens, so that the bill can be checked. */
const USAGE = { input: 900, output: 100 };

test("the author has a novel taken apart, watches, judges and pays, and takes its style home", async () => {
  const home = temporaryHome();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const server = await startModelServer({ dimensions: 1024 });
  onTestFinished(server.close);
  storeModelKey(home, server, "writer-large", "embedder");
  const analyst = novelAnalyst();
  const paid: string[] = [];
  // Wraps the analyst's text replies with the usage and records their prompts as paid. The third
  // craftHint reply is delayed by three seconds, which leaves time to press pause while it is
  // outstanding.
  const answer = (request: ReceivedRequest): ScriptedReply | undefined => {
    const text = analyst(request);
    if (typeof text !== "string") return text;
    paid.push(request.prompt);
    return { text, usage: USAGE, firstByteAfterMs: asked("craftHint") === 3 ? 3_000 : 0 };
  };
  const asked = (mark: string) => server.requests.filter(({ prompt }) => prompt.includes(mark)).length;
  server.answer(answer);

  const start = async () => {
    const application = await startBuiltApplication({ home });
    onTestFinished(application.kill);
    return application;
  };
  const application = await start();
  // This is reassigned after the restart. The helpers below read the variable at each call, so
  // they act on the new window without being defined again.
  let { page } = application;
  const press = (name: string | RegExp) => page.getByRole("button", { name, exact: true }).click();
  const see = (text: string) => page.getByRole("main").getByText(text).first().waitFor();
  await createProject(page, "长夜");
  await press("拆书");
  const novel = join(home, "渡口.txt");
  writeFileSync(novel, sampleNovel({ chapters: 6, charactersPerChapter: 700 }));
  await page.evaluate(
    (path) => window.brimelDesktop.importMaterials({ scope: "global", absolutePaths: [path] }),
    novel,
  );

  await press("新建拆解");
  const wizard = page.getByRole("dialog", { name: "新建拆解" });
  await wizard.getByRole("combobox", { name: "材料" }).click();
  await page.getByRole("option", { name: "渡口（6 章）" }).click();
  await press(/^细拆/);
  for (const dimension of ["获客漏斗", "伏笔形态学", "风格维"]) await press(dimension);
  // At a thousand tokens an answer this budget is used up after forty answers, so the run stops
  // for money before it is complete.
  await wizard.getByRole("textbox").fill("40,000");
  await press("创建并预估成本");
  // The pass names shown with the estimate are kept, to be compared with the passes listed when
  // the job is done.
  const ordered = await wizard.getByRole("listitem").locator("span:first-child").allTextContents();
  await wizard.getByRole("button", { name: "启动拆解" }).click();

  await see("待人工确认：词典与实体——");
  // Leaving the page and coming back must not lose the checkpoint that is waiting there.
  await press("写作");
  await press("拆书");
  await see("聚合实体（");
  await press("确认并继续");
  await see("待人工确认：正典六域——");
  await press("确认并继续");

  // In the middle of the findings there is nothing to approve yet.
  await expect.poll(() => asked("craftHint")).toBe(3);
  await press("暂停");
  await see("已暂停（当前章跑完即停）");
  expect(await page.getByRole("button", { name: "确认并继续" }).count()).toBe(0);
  await press("继续");
  await see("条发现）");
  await press("确认并继续");

  await see("预算用尽");
  await press("调预算续跑");
  await page.getByRole("textbox", { name: "新预算上限（token）" }).fill("1,000,000");
  // The third chapter guide gets no reply and is not entered in the list of paid prompts, so
  // asking for it again after the restart is no double payment.
  server.answer((request) => (asked("章导读") === 3 ? { connection: "silent" } : answer(request)));
  await press("应用并续跑");
  await expect.poll(() => asked("章导读")).toBe(3);
  await application.kill();

  const card = join(home, "Documents", "Tessary", "长夜", "settings", "style.md");
  // The card is written while no application is running, so the next start finds it on disk.
  mkdirSync(dirname(card), { recursive: true });
  writeFileSync(card, "# 我的风格\n\n## ⑤ 对话\n\n让人把话说半句。\n\n## 我的笔记\n\n少用形容词。\n");
  server.answer(answer);
  ({ page } = await start());
  await press(/^渡口/);
  await press("继续");
  await see("拆解完成");
  await see("《渡口》拆书读法");
  // With 57 answered prompts the page has to say 57,000 tokens. The set in the next check then
  // shows that no prompt was answered twice.
  await see(`已耗 ${paid.length},000 tokens`);
  expect(new Set(paid).size).toBe(paid.length);
  const passes = await page.getByRole("main").getByRole("listitem").locator("span").allTextContents();
  // Both lists are sorted, so the names have to agree but their order does not matter. 计量统计 is
  // expected in addition to the passes that the estimate named.
  expect(passes.sort()).toEqual([...ordered, "计量统计"].sort());
  await page.getByRole("tab", { name: "章评" }).click();
  await press("第 6 章");
  await see("章收束");

  // The card has a sentence that is not saved yet.
  await openFile(page, "style.md");
  const editor = editorOf(page, "style.md");
  await editor.press("Control+End");
  await page.keyboard.type("月亮只写一次。");
  await press("拆书");
  await page.getByRole("tab", { name: "风格" }).click();
  await press("导出到当前项目风格卡");
  const question = page.getByRole("alertdialog");
  await question.getByText("① 声音画像、② 机械统计").waitFor();
  await question.getByRole("button", { name: "导出到当前项目风格卡" }).click();
  await page.getByText("已写入 14 节到风格卡").waitFor();
  const written = readFileSync(card, "utf8");
  // The dialogue section holds new text, while the author's notes keep their place and include the
  // sentence that was still unsaved. [^#]+ cannot cross a heading, so the match stays within one
  // section before the notes. Sections the card lacked come after them.
  expect(written).toMatch(
    /^# 我的风格\n+## ⑤ 对话\n+多用短句[^#]+## 我的笔记\n+少用形容词。月亮只写一次。\n+## ① 声音画像/,
  );
  await openFile(page, "style.md");
  await expect.poll(() => editor.textContent()).toContain("⑭ 原文附录");
});
