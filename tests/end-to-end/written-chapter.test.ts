import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { AgentStreamEvent, ProjectDocument, ResumeChapterChainInput } from "@tessary/shared-contracts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { type RunningApplication, startBuiltApplication, temporaryHome } from "../support/built-application";
import { ACCEPTED, type ChapterRoles, GUARD_PASSES, PLAN_PASSES, playChapterRoles } from "../support/chapter-roles";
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
  // With the credential in the clear, as an early version left it: it serves where the system keeps none.
  const keyFile = join(home, ".brimel", "model", "keys", "key_001.yaml");
  mkdirSync(dirname(keyFile), { recursive: true });
  const model = "models.0.id: writer-large\nmodels.0.capability: text\nmodels.0.enabled: true\n";
  writeFileSync(keyFile, `id: key_001\nbaseUrl: ${server.address}\napiKey: sk-clear\n${model}`);
  application = await startBuiltApplication({ home });
});
afterEach(async () => {
  await application.kill();
  await server.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** As the page that writes it would: the answer, and what it heard meanwhile. */
const write = (episodeId: string) =>
  application.page.evaluate(
    async ({ projectPath, episodeId }) => {
      const api = window.brimelDesktop;
      await api.ensureProjectRegistration({ name: "雾江灯谱", type: "novel", localFingerprint: projectPath });
      const events: AgentStreamEvent[] = [];
      const endListening = api.onAgentStreamEvent((event) => void events.push(event));
      const chapterBrief = { goal: "船靠岸之前把信对上" };
      const answer = await api.runChapterChain({ projectPath, episodeId, chapterBrief, autonomy: "suggest" });
      endListening();
      return { answer, events, sessionId: events[0]?.sessionId ?? "" };
    },
    { projectPath: folder, episodeId },
  );

const decide = (decision: Omit<ResumeChapterChainInput, "projectPath">) =>
  application.page.evaluate((input) => window.brimelDesktop.resumeChapterChain(input), {
    projectPath: folder,
    ...decision,
  });

test("a chapter is written until the author has the last word, and their text is the one that stands", async () => {
  const { id: episodeId } = project.episode_outlines?.at(-1) ?? { id: "" };
  const chapter = project.novel?.chapters.at(-1);
  const file = join(folder, chapter?.sections[0]?.content_file ?? "");
  const former = readFileSync(file, "utf8");
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
  roles.replies["route-agent"] = [ACCEPTED];

  const { answer, events, sessionId } = await write(episodeId);
  expect(answer).toMatchObject({ status: "paused", pausedStage: "final", errors: [] });
  const written = events.flatMap((event) =>
    event.type === "chain-delta" && event.data.phase === "writing" ? [event.data.delta] : [],
  );
  expect(written.join("")).toContain("船靠了岸。");
  expect(events.at(-1)).toMatchObject({ data: { nodeId: "__chain_run__", status: "paused", pauseKind: "final" } });
  expect(readFileSync(file, "utf8")).toBe(former);

  const editedDraft = "灯灭了。\n\n船靠了岸，没有人下来。";
  const accepted = await decide({ sessionId, action: "accept", editedDraft });
  expect(accepted).toMatchObject({ status: "completed", chapterPersisted: true, errors: [] });
  expect(readFileSync(file, "utf8")).toContain(editedDraft);
  const history = join(folder, ".brimel", "history");
  const kept = readdirSync(history, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  expect(kept.map(({ parentPath, name }) => readFileSync(join(parentPath, name), "utf8"))).toContain(former);

  writeFileSync(file, "后来又改过。");
  expect(await decide({ sessionId, action: "accept" })).toMatchObject({ status: "error" });
  expect(readFileSync(file, "utf8")).toBe("后来又改过。");
});

test("an instruction for one passage changes that passage alone, also when it takes a second lap", async () => {
  const { id: episodeId } = project.episode_outlines?.at(-1) ?? { id: "" };
  roles.replies["brief-reviewer-agent"] = [PLAN_PASSES];
  roles.replies["route-agent"] = [ACCEPTED, roles.exampleOf("route-agent"), ACCEPTED];
  const { answer, sessionId } = await write(episodeId);
  const draft = answer.draftContent ?? "";

  const selectedPassage = "灯灭了。";
  const passage = { selectedPassage, selectionFrom: 0, selectionTo: selectedPassage.length, draftText: draft };
  const compiled = await application.page.evaluate((request) => window.brimelDesktop.compileRevisionIntent(request), {
    projectPath: folder,
    sessionId,
    userInstruction: "慢一点",
    ...passage,
  });
  if (!compiled.intent) throw new Error(compiled.error);
  expect(compiled.intent.scope?.anchor).toMatchObject({ quote: selectedPassage, rangeHint: { from: 0, to: 4 } });

  const rewritten = (passageText: string) => JSON.stringify({ title: "", text: "", passageText });
  roles.replies["draft-writer-agent"] = [rewritten("灯慢慢暗下去。"), rewritten("灯芯先红了一下，才灭。")];
  roles.replies["revision-guard-agent"] = [GUARD_PASSES, GUARD_PASSES];
  const redone = await decide({ sessionId, action: "redo", revisionIntent: compiled.intent });
  expect(redone).toMatchObject({ status: "paused", pausedStage: "final", errors: [] });
  expect(redone.draftContent).toBe(draft.replace(selectedPassage, "灯芯先红了一下，才灭。"));
});
