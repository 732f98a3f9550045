/*
 * Follows reference texts through the materials page: import from files and from a local web page,
 * correction of chapters, entry of origins, deletion, and a restart that shows what was kept. Most
 * steps go through the window, while settings and the final reading use its bridge. The names
 * given to rows change along the way, so later steps look for the new name. The final list is the
 * sum of what was imported, renamed, refused as a duplicate and deleted.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { startPageServer } from "../support/page-server";
import { createProject } from "../support/project-in-window";
import { sampleNovel } from "../support/sample-project";

/**
 * The sentence of ten characters is repeated 20 times, which gives the article a body of 200
 * characters. The title, site name included, becomes the name of the material.
 */
const WIKI_PAGE = `<!doctype html><title>灯塔 - 海事百科</title><article><h1>灯塔</h1><p>${"灯塔为夜里的船指路。".repeat(20)}</p></article>`;

test("the author keeps reference texts: from files and the web, with corrected chapters and origins", async () => {
  const wiki = await startPageServer({ "/灯塔": WIKI_PAGE });
  onTestFinished(wiki.close);
  const home = temporaryHome();
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  // Used for both runs; they share the home, and each registers its own kill in case the test
  // fails halfway.
  const start = async () => {
    const application = await startBuiltApplication({ home });
    onTestFinished(application.kill);
    return application;
  };
  const application = await start();
  const { page } = application;
  // The function runs inside the window and cannot see the test's variables, so the origin is
  // passed in. The loaded net and docParser settings are handed back as they were, and the local
  // server is entered as a wiki site.
  await page.evaluate(async (origin) => {
    const api = window.brimelDesktop;
    const { net, docParser } = await api.loadResearchConfig();
    const site = { id: "sea", name: "海事百科", apiBaseUrl: origin, searchKind: "fulltext" } as const;
    await api.saveResearchConfig({
      net,
      docParser,
      search: { searxngLocalhostProbe: false, wikiSitesOverrides: [site] },
    });
  }, wiki.origin);
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const row = (name: string) => page.getByRole("article", { name, exact: true });
  const act = (name: string, action: string) => row(name).getByRole("button", { name: action, exact: true }).click();
  await createProject(page, "长夜");
  await press("材料");

  // Two files can be imported; the picture has an unsupported format and the last text is empty,
  // hence two imported and two messages.
  const files = {
    "渡口.txt": sampleNovel({ chapters: 4, charactersPerChapter: 600 }),
    "讲义.md": "先压后扬。",
    "图.png": "",
    "空.txt": "",
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(home, name), text);
  // Listening starts before the click, since the event could otherwise pass unnoticed.
  const chosen = page.waitForEvent("filechooser");
  await press("选择文件…");
  await chosen;
  // The paths are set on the file input through the DevTools protocol. DOM.querySelector returns
  // an object with a nodeId, which is spread into the next command to say which input is meant.
  const devTools = await page.context().newCDPSession(page);
  const { root } = await devTools.send("DOM.getDocument");
  const picker = { nodeId: root.nodeId, selector: "input[accept*=epub]" };
  await devTools.send("DOM.setFileInputFiles", {
    ...(await devTools.send("DOM.querySelector", picker)),
    files: Object.keys(files).map((name) => join(home, name)),
  });
  await page.getByText("已导入 2 份").waitFor();
  await page.getByText("图.png — 不支持的格式").waitFor();
  await page.getByText("空.txt — 文件是空的").waitFor();

  // The tab is not saved before the text is ingested again.
  const folder = join(home, "Documents", "Tessary", "长夜", "materials");
  await row("渡口").getByText("4 章").waitFor();
  await act("渡口", "打开派生 .md");
  // Three clicks select the whole marker line, so the typing replaces it with one that has a
  // title.
  await page.getByRole("textbox", { name: "渡口.md" }).getByText("<!-- mat-chapter").click({ clickCount: 3 });
  await page.keyboard.type('<!-- mat-chapter title="引子" -->\n');
  await press("材料");
  await act("渡口", "重摄取");
  // The file is read without polling, so this label has to appear first.
  await row("渡口").getByText("人工校对").waitFor();
  expect(readFileSync(join(folder, ".derived/渡口.md"), "utf8")).toMatch(/^<!-- mat-chapter title="引子" -->\n/);

  await act("讲义", "出处信息");
  const form = page.getByRole("region", { name: "出处信息" });
  await form.getByRole("combobox", { name: "来源类别" }).click();
  await page.getByRole("option", { name: "讲义", exact: true }).click();
  // The material and the category have the same name; the second occurrence in the row is the
  // category.
  await row("讲义").getByText("讲义").nth(1).waitFor();
  // The trailing space is deliberate: the stored name is later expected without it.
  await form.getByRole("textbox", { name: "标题" }).fill("情绪课 ");
  await form.getByRole("textbox", { name: "作者" }).fill("林深");
  await row("情绪课").waitFor();

  await press("在线导入");
  const dialog = page.getByRole("dialog", { name: "在线导入" });
  await dialog.getByRole("combobox", { name: "导入到" }).click();
  await page.getByRole("option", { name: "本项目" }).click();
  // The same address is entered twice. The first round imports the page, the second must recognise
  // unchanged content and add nothing.
  for (const answer of ["已导入", "已存在（内容未变，跳过）"]) {
    await dialog.getByRole("textbox", { name: "网址" }).fill(` ${wiki.origin}/灯塔`);
    await page.keyboard.press("Enter");
    await dialog.getByText(answer, { exact: true }).waitFor();
  }
  await dialog.getByRole("button", { name: "关闭" }).click();
  await row("灯塔 - 海事百科").getByText("百科社区").waitFor();

  // An empty file that was not imported still has a row, and it can be deleted just as a proper
  // material can.
  for (const name of ["空", "渡口"]) {
    await act(name, "删除");
    await page.getByRole("alertdialog").getByRole("button", { name: "删除" }).click();
    await row(name).waitFor({ state: "detached" });
  }
  expect(existsSync(join(folder, "渡口.txt"))).toBe(false);

  // The window closes with the cursor in a field.
  await form.getByRole("textbox", { name: "简介" }).fill("压到读者难受为止");
  await application.close();
  const again = await start();
  const stored = await again.page.evaluate(async () => {
    const { listRegisteredProjects, listMaterials, getMaterial } = window.brimelDesktop;
    // The home has one project, so the first entry is the right one; the defaults turn an empty
    // list into an empty id.
    const [{ projectId = "" } = {}] = await listRegisteredProjects();
    const materials = await listMaterials({ scope: "project", projectId });
    return Promise.all(materials.map(async ({ materialId }) => (await getMaterial({ materialId }))?.material));
  });
  // Sorted because the order of the list is not what is tested. The lecture under its new name and
  // the web page remain.
  expect(stored.map((material) => material?.name).sort()).toEqual(["情绪课", "灯塔 - 海事百科"]);
  expect(stored.find((material) => material?.name === "情绪课")?.provenance).toMatchObject({
    medium: "lecture",
    author: "林深",
    description: "压到读者难受为止",
  });
});
