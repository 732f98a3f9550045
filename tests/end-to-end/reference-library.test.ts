/*
 * Runs the built application against a scripted model server and follows reference material from
 * import to search. Each test gets a fresh home, project, model server and application through the
 * shared variables, which are set before it and torn down after it. The tests call the application
 * directly to change something, then let the leader agent call a query tool and read its output,
 * so they judge what an agent would find. Indexing goes on in the background, which is why many
 * checks poll with a long timeout.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentStreamEvent } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { pdfFile } from "../support/document-files";
import { type ModelServer, type ScriptedReply, startModelServer } from "../support/model-server";
import { startPageServer } from "../support/page-server";
import { makeSampleProject, sampleNovel } from "../support/sample-project";
import { storeModelKey } from "../support/stored-model-key";

const PATIENCE = { timeout: 30_000 };

let home: string;
let folder: string;
let server: ModelServer;
let application: RunningApplication;

beforeEach(async () => {
  home = temporaryHome();
  folder = join(home, "Documents", "Tessary", "长夜");
  makeSampleProject({ folder, chapters: 3 });
  server = await startModelServer({ dimensions: 1024 });
  // The key has to lie in the home before the application starts, and it needs the address of the
  // running server, which fixes the order of these steps.
  storeModelKey(home, server, "writer", "embedder", "another");
  application = await startBuiltApplication({ home });
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** What the leader reads when it calls the tool. */
async function leaderFinds(name: string, input: object): Promise<string> {
  // The reply depends on the last message alone: anything but a tool result is answered with the
  // tool call, and a tool result with a closing sentence. So the agent makes one round of the tool
  // and stops. Requests to other endpoints, such as embeddings, get no scripted reply here.
  server.answer(({ body, endpoint }): ScriptedReply | undefined => {
    if (endpoint !== "chat") return undefined;
    return body.messages?.at(-1)?.role === "tool" ? "看到了。" : { toolCalls: [{ name, input }] };
  });
  const events = await application.page.evaluate(async (projectPath) => {
    const api = window.brimelDesktop;
    const { id } = await api.createAgentSession({ agentName: "writer", projectPath, mode: "auto" });
    const events: AgentStreamEvent[] = [];
    // Listening begins before the message is sent, so that no early event is lost, and ends once
    // the call has returned.
    const endListening = api.onAgentStreamEvent((event) => void events.push(event));
    await api.streamAgentMessage({ sessionId: id, content: "查一查。" });
    endListening();
    return events;
  }, folder);
  // Only tool events carry results. Their outputs are joined with commas into one string, which is
  // empty if the tool did not run, so a `not.toContain` check on it would then pass too.
  return events
    .flatMap((event) => (event.type === "tool" ? event.data.results : []))
    .map(({ output }) => output)
    .join();
}

/**
 * Gives the contents of the stored versions, not their names, because the tests ask whether a
 * certain text was kept. A path without a history folder gives an empty list.
 */
const versionsOf = (path: string): string[] => {
  const versions = join(folder, ".brimel/history/materials", path);
  return existsSync(versions) ? readdirSync(versions).map((name) => readFileSync(join(versions, name), "utf8")) : [];
};

test("materials stay as the author corrects them, follow their sources, and are found until they are deleted", async () => {
  const pages: Record<string, string> = { "/talk": page("作者说，开头要让人坐立不安。") };
  const web = await startPageServer(pages);
  onTestFinished(web.close);
  const registration = { name: "长夜", type: "novel", localFingerprint: folder } as const;
  const { projectId } = await application.ask("ensureProjectRegistration", registration);
  await application.ask("watchProject", folder);
  const lane = { scope: "project", projectId } as const;
  const find = (query: string) => leaderFinds("query_story", { query, k: 1 });
  // A material that is not in the list gives undefined rather than 0, and the check after deletion
  // relies on this difference.
  const chaptersOf = async (name: string) =>
    (await application.ask("listMaterials", lane)).find((material) => material.name === name)?.chapterCount;

  const novel = sampleNovel({ seed: 3, chapters: 8, charactersPerChapter: 900 });
  // The sample novel has eight chapters and the appended heading makes a ninth, which is the
  // number the search result names below. The appended sentence is what the later steps correct,
  // replace and search for.
  const files = {
    "渡口.txt": `${novel}\n第九章 归人\n老船工把铜哨埋在柳树底下。\n`,
    "讲座.srt": "1\n00:00:01,000 --> 00:00:02,000\n嗯大家好\n",
    "论文.pdf": pdfFile([Array(9).fill("码头的号子分上水和下水两种。").join("\n")]),
  };
  for (const [name, content] of Object.entries(files)) writeFileSync(join(home, name), content);
  // The subtitle file holds only a greeting. The sentence about 伏笔 comes from this reply, so
  // finding it later under 讲座 shows that the model's version of the transcript was indexed.
  server.answer(({ endpoint }) => (endpoint === "chat" ? "大家好，今天讲伏笔。" : undefined));
  const absolutePaths = Object.keys(files).map((name) => join(home, name));
  const imported = await application.ask("importMaterials", { ...lane, absolutePaths });
  expect(imported).toMatchObject({ ok: true, imported: [{}, {}, {}], rejected: [], failed: [] });

  const url = `${web.origin}/talk`;
  const importPage = () => application.ask("importOnlineMaterial", { ...lane, url, category: "author-interview" });
  // The page server runs on this computer, and its address is refused at first. The empty list of
  // visits shows that the refusal came before any request went out.
  expect(await importPage()).toMatchObject({ ok: false, error: "fetch-failed" });
  expect(web.visits).toEqual([]);
  // What the author has configured may lie on this computer.
  const { net, docParser } = await application.ask("loadResearchConfig");
  // Naming the same origin as a search address is what lets the second import through. The other
  // two parts of the configuration are handed back as they were loaded.
  const search = { searxngLocalhostProbe: false, searxngUrls: [web.origin] };
  await application.ask("saveResearchConfig", { net, docParser, search });
  const online = await importPage();
  if (!online.ok) throw new Error(online.message);
  // Materials are indexed one after the other, and this was the last.
  await expect.poll(() => find("开头要让人坐立不安"), PATIENCE).toContain("## 访谈·");
  expect(await find("老船工把铜哨埋在柳树底下")).toContain("## 渡口·第 9 章 (material)");
  expect(await find("大家好，今天讲伏笔")).toContain("## 讲座·");
  expect(await find("码头的号子分上水和下水两种")).toContain("## 论文·");

  // The author corrects a sentence and sets a chapter mark.
  const materialId =
    (await application.ask("listMaterials", lane)).find(({ name }) => name === "渡口")?.materialId ?? "";
  const derived = (await application.ask("getMaterial", { materialId }))?.derivedAbsPath ?? "";
  // The edit changes the sentence and puts a chapter mark after it, with text behind the mark, so
  // the nine chapters become ten.
  const corrected = readFileSync(derived, "utf8").replace(
    "老船工把铜哨埋在柳树底下。",
    "老船工把银哨埋在槐树底下。\n\n<!-- mat-chapter -->\n\n水退了。",
  );
  await application.ask("writeFile", derived, corrected);
  await expect.poll(() => chaptersOf("渡口"), PATIENCE).toBe(10);
  expect(await find("老船工把银哨埋在槐树底下")).toContain("银哨");
  // Ingesting again from an unchanged source must leave the corrected text in place, byte for
  // byte.
  expect(await application.ask("reingestMaterial", { materialId })).toMatchObject({ ok: true });
  expect(readFileSync(derived, "utf8")).toBe(corrected);

  // The copy is made while the correction is still current. The original changes after this, so
  // the last line of the test can tell whether the copy kept its own state.
  const copy = await application.ask("duplicateProject", folder, "副本");
  if (!copy.ok) throw new Error(copy.error);
  // Now the source itself changes. The derived text is made anew from it, the chapter mark goes
  // and the count falls from ten back to nine, while the author's corrected text must turn up
  // among the stored versions.
  writeFileSync(join(folder, "materials", "渡口.txt"), `${novel}\n第九章 归人\n老船工把木哨丢进了江心。\n`);
  await expect.poll(() => chaptersOf("渡口"), PATIENCE).toBe(9);
  await expect.poll(() => find("老船工把木哨丢进了江心"), PATIENCE).toContain("木哨");
  expect(versionsOf(".derived/渡口.md")).toContain(corrected);

  const pageFile = join(folder, online.sourcePath);
  // The remark is added to the imported page on disk. Importing the same address again must keep
  // the material's id, take over the new text and put the remarked file into the history.
  const remarked = `${readFileSync(pageFile, "utf8")}\n我的批注。\n`;
  writeFileSync(pageFile, remarked);
  pages["/talk"] = page("作者改口说，开头只要一盏灯。");
  expect(await importPage()).toMatchObject({ ok: true, materialId: online.materialId });
  expect(versionsOf(online.sourcePath.slice("materials/".length))).toContain(remarked);
  await expect.poll(() => find("开头只要一盏灯"), PATIENCE).toContain("一盏灯");

  expect(await application.ask("deleteMaterial", { materialId })).toMatchObject({
    removedSourceFile: true,
    removedDerivedFile: true,
  });
  // After deletion the material is no longer listed and its derived file is gone, but one version
  // of the source remains in the history.
  expect([await chaptersOf("渡口"), existsSync(derived), versionsOf("渡口.txt").length]).toEqual([undefined, false, 1]);
  expect(await find("老船工把木哨丢进了江心")).not.toContain("木哨");

  const { path, projectId: copyId } = copy.project;
  await application.ask("watchProject", path);
  const listCopy = () => application.ask("listMaterials", { scope: "project", projectId: copyId });
  // Four materials are the three files and the online page. The copy has a project id of its own,
  // so its list fills only after it is watched.
  await expect.poll(async () => (await listCopy()).length, PATIENCE).toBe(4);
  const kept = { name: "访谈", medium: "interview" };
  expect(await listCopy()).toEqual(expect.arrayContaining([expect.objectContaining(kept)]));
  expect(readFileSync(join(path, "materials", ".derived", "渡口.md"), "utf8")).toBe(corrected);
});

test("a lecture becomes craft cards, and the leader finds the verified one alone, whichever model embeds it", async () => {
  const rule = "翻盘之前，先让读者憋足一口气，把不公平写到具体的人和事上，再让主角拿前面出现过的东西回击。";
  // The second rule differs from the first by one word, so it should be taken for a near
  // duplicate, while the third is about something else. That is why two new cards and one merge
  // review are expected from three claims.
  const said = [rule, rule.replace("主角", "配角"), "每个人物都要有自己的口头禅。"];
  const lecture = join(home, "写作课.txt");
  writeFileSync(lecture, said.join("\n\n"));
  const imported = await application.ask("importMaterials", { scope: "global", absolutePaths: [lecture] });
  const materialIds = imported.ok ? imported.imported.flatMap(({ materialId }) => materialId ?? []) : [];
  // One function plays several roles and tells them apart by the prompt. A prompt with a text
  // passage gets the list of claims. Without one, a prompt that mentions `termId` gets a proposed
  // term, and the rest get the verdict that there is no dispute.
  server.answer(({ endpoint, prompt }) => {
    if (endpoint !== "chat") return undefined;
    if (!prompt.includes("【正文片段")) {
      const term = '{"proposedTerm":{"category":"qingxu","name":"先抑后扬"},"confidence":0.7}';
      return prompt.includes("termId") ? term : '{"dispute":false,"reason":"说的是一件事"}';
    }
    const lists = { points: [], scenarios: [], counterexamples: [], tags: [] };
    // The lecture is written with a blank line between the sentences, so each claim is one
    // paragraph. The third one, at index 2, gets a range with start 2 and end 3.
    const claims = said.map((text, at) => ({
      ...lists,
      quote: text,
      condensed: text,
      paraRange: { start: at, end: at + 1 },
    }));
    return JSON.stringify(claims);
  });
  expect(await application.ask("craftDistillRun", { materialIds })).toMatchObject({ queued: materialIds });
  const ledger = async () => (await application.ask("craftDistillStatus", { materialIds }))[0];
  await expect.poll(ledger, PATIENCE).toMatchObject({ status: "done", stats: { newCards: 2, mergeReviews: 1 } });

  const [review] = await application.ask("craftMergeReviewList", {});
  if (!review) throw new Error("Nothing waits for the author");
  const { reviewId, existingCardId: cardId } = review;
  // The merge comes first and the verification second, both on the card that existed before the
  // review, so the verified card carries both quotations.
  expect(await application.ask("craftMergeReviewResolve", { reviewId, action: "merge" })).toMatchObject({ ok: true });
  expect(await application.ask("craftCardReview", { cardId, action: "verify" })).toMatchObject({ ok: true });
  const cardsFound = async () => {
    // The query also names 口头禅, the subject of the card that stays unverified. If unverified cards
    // were returned, a second block would show up.
    const found = await leaderFinds("query_craft", { query: `${rule} 口头禅` });
    return found.split("\n\n").filter((block) => block.includes("主张："));
  };
  // The `s` flag lets the dots run across line breaks, since a card fills several lines. The
  // pattern asks for two numbered quotations, the trace of the merge, and the array of one allows
  // no other card.
  const found = [expect.stringMatching(/^## 翻盘之前.*主张：翻盘之前.*1\. 「翻盘之前.*材料「写作课」.*2\. 「/s)];
  expect(await cardsFound()).toEqual(found);

  await application.page.evaluate(async () => {
    const api = window.brimelDesktop;
    const embeddingModel = { keyId: "key_001", modelId: "another" };
    await api.saveModelConfig({ ...(await api.loadModelConfig()), embeddingModel });
  });
  // The log line marks the end of the rebuild with the other model. Searching earlier could still
  // meet the old index.
  await expect.poll(() => application.log(), PATIENCE).toContain("craft reindexAllCraft: done");
  expect(await cardsFound()).toEqual(found);
  await application.close();

  // The requests are cleared after the application has closed, so what is counted belongs to the
  // next start. Assigning the new instance to the shared variable lets `afterEach` stop it.
  server.requests.length = 0;
  storeModelKey(home, server, "writer", "embedder", "another");
  application = await startBuiltApplication({ home });
  // An empty list proves something only once the start has got far enough, hence the wait for the
  // watcher.
  await expect.poll(() => application.log(), PATIENCE).toContain("material watcher (global) started");
  expect(server.requests).toEqual([]);
});

const page = (text: string) =>
  `<!doctype html><title>访谈</title><article><h1>访谈</h1><p>${text}</p><p>${"后来他谈到写作的日常。".repeat(30)}</p></article>`;
