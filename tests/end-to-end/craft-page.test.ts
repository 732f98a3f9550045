/*
 * Takes one lecture from import to retrieval in the built application, with a scripted model
 * server standing behind it. The script turns three planted claims into cards; the test then
 * merges one, rewrites and checks another, and types a counterexample into the last just before
 * closing the window. A second start on the same home reads the cards back and lets the agent look
 * one up. The steps depend on each other, because each works on what the earlier ones left in that
 * home.
 */
import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startBuiltApplication, temporaryHome } from "../support/built-application";
import { type ScriptedReply, startModelServer } from "../support/model-server";
import { createProject } from "../support/project-in-window";
import { sampleNovel } from "../support/sample-project";
import { storeModelKey } from "../support/stored-model-key";

const RULE = "翻盘之前，先让读者憋足一口气，把不公平写到具体的人和事上，再让主角拿前面出现过的东西回击。";
/**
 * The second claim differs from the first by one word, 主角 against 配角, which makes it the near
 * duplicate to be merged. The third shares nothing with them and must stay a card of its own.
 */
const CLAIMS = [RULE, RULE.replace("主角", "配角"), "每个人物都要有自己的口头禅。"];

test("a lecture becomes craft cards, which the author corrects, judges and traces to their source", async () => {
  const home = temporaryHome();
  // Vitest runs these hooks in reverse order of registration, so the home registered first is
  // deleted last, after the application and the server have let go of it.
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const server = await startModelServer({ dimensions: 1024 });
  onTestFinished(server.close);
  storeModelKey(home, server, "writer-large", "embedder");
  server.answer(({ endpoint, prompt }): ScriptedReply | undefined => {
    if (endpoint !== "chat") return undefined;
    if (!prompt.includes("【正文片段")) {
      const term = '{"proposedTerm":{"category":"qingxu","name":"先抑后扬"},"confidence":0.7}';
      return prompt.includes("termId") ? term : '{"dispute":false,"reason":"说的是一件事"}';
    }
    const lists = { points: [], scenarios: [], counterexamples: [], tags: [] };
    const claims = CLAIMS.flatMap((text) => {
      // The paragraph number is read from the prompt itself: a claim after 【P7】 gives the range 7
      // to 8. A claim that is not in this excerpt gives NaN, and the empty array makes flatMap
      // drop it.
      const start = Number(new RegExp(`【P(\\d+)】\\s*${text}`).exec(prompt)?.[1]);
      return start ? { ...lists, quote: text, condensed: text, paraRange: { start, end: start + 1 } } : [];
    });
    return JSON.stringify(claims);
  });
  const start = async () => {
    const application = await startBuiltApplication({ home });
    onTestFinished(application.kill);
    return application;
  };
  const application = await start();
  const { page } = application;
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const field = (name: string) => page.getByRole("textbox", { name, exact: true });
  await createProject(page, "长夜");
  await press("材料");
  const lecture = join(home, "写作课.txt");
  writeFileSync(lecture, [sampleNovel({ chapters: 2 }), ...CLAIMS].join("\n\n"));
  await page.evaluate(async (path) => {
    const api = window.brimelDesktop;
    const [{ projectId = "" } = {}] = await api.listRegisteredProjects();
    await api.importMaterials({ scope: "project", projectId, absolutePaths: [path] });
  }, lecture);
  await press("蒸馏");
  await page.getByRole("button", { name: "已蒸馏·产出 2" }).click();

  await press("重复候选主张");
  await press("并入");
  await page.getByText("已并入").waitFor();

  await press("每个人物都要有自己的口头禅");
  await field("主张（保义浓缩）").fill("口头禅要在关键一刻变调。");
  await press("标记已核");
  await page.getByText("已核——该卡已进入检索面").waitFor();
  await press("打开原文定位");
  // The jump has to select the lecture's own sentence, not the claim as it was just reworded.
  await expect.poll(() => page.evaluate(() => getSelection()?.toString())).toBe(CLAIMS[2]);

  // The window closes in the middle of a word.
  await press("手艺");
  await press("返回");
  await press("翻盘之前，先让读者憋足一口气，把不公平写到具体的人和事上，再…");
  await field("反例（每行一条）").click();
  await page.keyboard.type("连着三章只受");
  await application.close();

  const { page: again } = await start();
  const stored = await again.evaluate(async () => {
    const { craftCardList, craftCardGet } = window.brimelDesktop;
    return Promise.all((await craftCardList({})).map(async ({ cardId }) => (await craftCardGet({ cardId }))?.claim));
  });
  expect(stored.map((claim) => claim?.counterexamples)).toContainEqual(["连着三章只受"]);
  server.answer(({ body, endpoint }): ScriptedReply | undefined => {
    if (endpoint !== "chat") return undefined;
    // A tool result as the last message means the search has run, so the final words follow;
    // otherwise the model asks for the search first.
    const found = body.messages?.at(-1)?.role === "tool";
    return found ? "看到了。" : { toolCalls: [{ name: "query_craft", input: { query: "口头禅怎么用" } }] };
  });
  const composer = again.getByPlaceholder("向 Agent 提问");
  await composer.fill("口头禅怎么用？");
  await composer.press("Enter");
  await again.getByText("看到了。").waitFor();
  // The last request ends with the tool result, which must carry the corrected wording of the
  // card.
  const found = server.requests.at(-1)?.body.messages?.at(-1)?.content;
  expect(found).toContain("主张：口头禅要在关键一刻变调。");
});
