/*
 * Plays the writing of one chapter in the built application with scripted agent roles, then asks
 * the ledgers about it. Setup makes a project of twelve chapters, a model server and the roles on
 * top of it, and starts the application last, because it finds the server's address in the key
 * file. The test registers the project, runs the chain for the last chapter, and then lets a
 * leader session call the query tools. Answers, tool outputs and log entries go to the console.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { type ProjectDocument, recordsIn, type SessionToolResult, type WorldOverview } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { ACCEPTED, type ChapterRoles, PLAN_PASSES, playChapterRoles } from "../support/chapter-roles";
import { type ModelServer, startModelServer } from "../support/model-server";
import { makeSampleProject } from "../support/sample-project";
import { useShippedPrompts } from "../support/shipped-prompts";

useShippedPrompts();

let home: string;
let folder: string;
let project: ProjectDocument;
let server: ModelServer;
let roles: ChapterRoles;
let application: RunningApplication;

beforeEach(async () => {
  home = temporaryHome();
  folder = join(home, "Documents", "Tessary", "雾江灯谱");
  project = makeSampleProject({ folder, chapters: 12 });
  server = await startModelServer();
  roles = await playChapterRoles(server);
  // These two roles answer from lists of four equal replies, so that repeated calls find one
  // ready.
  roles.replies["brief-reviewer-agent"] = Array(4).fill(PLAN_PASSES);
  roles.replies["route-agent"] = Array(4).fill(ACCEPTED);
  const keyFile = join(home, ".brimel", "model", "keys", "key_001.yaml");
  mkdirSync(dirname(keyFile), { recursive: true });
  const model = "models.0.id: writer-large\nmodels.0.capability: text\nmodels.0.enabled: true\n";
  // The server has picked its address by now, so the key file can name it. The key file must be
  // complete before the application starts.
  writeFileSync(keyFile, `id: key_001\nbaseUrl: ${server.address}\napiKey: sk-clear\n${model}`);
  application = await startBuiltApplication({ home });
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

test("x", async () => {
  // The function given to `evaluate` runs in the window and cannot see the variables of the test,
  // so the folder is handed over as an argument. The other calls below do the same.
  const register = () => application.page.evaluate(async (projectPath) => {
    const r = await window.brimelDesktop.ensureProjectRegistration({ name: "雾江灯谱", type: "novel", localFingerprint: projectPath });
    return r;
  }, folder);
  const registration = await register();
  console.log(registration);
  const projectId = (registration as any).projectId ?? (registration as any).id;
  // The ids keep the order of the outline, so index 11 is the last of the twelve chapters.
  const episodes = project.episode_outlines!.map(e => e.id);
  const run = (episodeId: string, autonomy: string) => application.page.evaluate(
    async ({ projectPath, episodeId, autonomy }) => {
      const api = window.brimelDesktop;
      let sessionId = "";
      // Each event overwrites the session id, so what comes back is the session of the last event
      // heard. Without any event it stays an empty string.
      const end = api.onAgentStreamEvent((event) => { sessionId = event.sessionId; });
      const answer = await api.runChapterChain({ projectPath, episodeId, chapterBrief: { goal: "船靠岸之前把信对上" }, autonomy: autonomy as never });
      end();
      return { answer, sessionId };
    }, { projectPath: folder, episodeId, autonomy });
  console.time("last");
  const last = await run(episodes[11]!, "auto");
  console.timeEnd("last");
  console.log(JSON.stringify(last.answer).slice(0, 3000));
  const overview = () => application.page.evaluate((projectId) => window.brimelDesktop.worldOverview({ projectId }), projectId);
  console.log(JSON.stringify(await overview()));
  // leader
  const leader = await application.page.evaluate(async (projectPath) => (await window.brimelDesktop.createAgentSession({ agentName: "writer", projectPath, mode: "auto" })).id, folder);
  // Scripts two replies, the tool calls and then a closing sentence, and sends one message to use
  // them up. The results are read from the stored session, which also holds those of earlier
  // rounds, so the last ones are cut off the end: two calls give the last two results. It needs at
  // least one call, since `slice(-0)` would return the whole list.
  const useTools = async (...toolCalls: { name: string; input: object }[]) => {
    server.script({ toolCalls: toolCalls.map((c, i) => ({ ...c, id: `c${i}` })) }, "好了。");
    await application.page.evaluate((m) => window.brimelDesktop.streamAgentMessage(m), { sessionId: leader, content: "查一查。" });
    const session = await application.page.evaluate((i) => window.brimelDesktop.getAgentSession(i.leader, i.folder), { leader, folder });
    return session!.messages.flatMap(({ toolResults = [] }) => toolResults).slice(-toolCalls.length);
  };
  // The tools do not agree on the name of the chapter argument: it is `episodeId`, `episode_id` or
  // a list called `episodeIds`.
  const results = await useTools({ name: "query_cognition", input: { characterSubjectId: "character:贺四" } }, { name: "query_promise", input: { episodeId: episodes[11] } }, { name: "query_mentions", input: { episode_id: episodes[11] } }, { name: "chapter_list", input: {} }, { name: "query_chapter_summary", input: { episodeIds: [episodes[11]] } });
  for (const r of results) console.log(r.output.slice(0, 2500));
  // Keeps the log lines whose level is 40 or 50 and cuts the text at 6000 characters.
  console.log(application.log().split("\n").filter((l) => /"level":(40|50)/.test(l)).join("\n").slice(0, 6000));
});
