/*
 * Runs the feedback tools on a real database in a temporary directory, and the agent's feedback
 * node on those tools through toolRegistry. The one test is a sequence: no tools registered, then
 * tools without a registered project, then a project with rows, then a damaged row. Each stage
 * needs the state that the one before it left, so the blocks can't change places.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createFeedbackLedgerNode, logger, type RunSnapshot, toolRegistry } from "@tessary/desktop-agent";
import { afterAll, expect, it } from "vitest";
import { z } from "zod";
import { createRecordedLog } from "../../../../../../tests/support/recorded-log";
import { createDatabase } from "../../ground/database/connection";
import { createProjectRepository } from "../../workspace/project-registry/project-repository";
import { createFeedbackTools } from "./feedback-tools";

logger.level = "silent";
const home = mkdtempSync(join(tmpdir(), "feedback-"));
const projectDir = join(home, "长夜");
const { log } = createRecordedLog();
const database = createDatabase({ dataHome: home, resourcesDir: home, log });
const projectRepository = createProjectRepository(database);
const tools = new Map(createFeedbackTools({ database, projectRepository, log }));
const call = async (id: string, params: unknown) =>
  tools.get(id)?.({ params, projectDir, sessionId: "", abort: new AbortController().signal });
const read = (artifactKey?: string) => call("feedback_ledger_read", { episodeId: "e1", artifactKey });

// The database closes first, since some platforms refuse to delete a file that is still open.
afterAll(() => {
  database.closeForGood();
  rmSync(home, { recursive: true });
});

it("keeps the last reviews of an episode's run for the next chapter", async () => {
  // The snapshot holds only what this test needs, hence the cast through unknown.
  const keep = async (artifacts: object) => {
    const run = { runId: "r1", projectPath: projectDir, artifacts } as unknown as RunSnapshot;
    return (await createFeedbackLedgerNode().run({ requirement: "", run })).artifact;
  };
  // Three artifacts can be kept here. The empty completeness result is counted among them but is
  // not written, which is why the best outcome below is 2/3.
  const chapter = {
    chapter_brief_input: { episodeId: "e1" },
    "review.latest": { verdict: "pass" },
    emotion_verify_result: { flags: [] },
    completeness_verify_result: [],
  };
  expect(await keep(chapter)).toMatchObject({ episodeId: "e1", written: [], summary: "skip: tool not registered" });
  for (const id of tools.keys()) {
    const execute = async (params: unknown) => (await call(id, params)) ?? { title: "", output: "" };
    toolRegistry.register({ id, class: "read", description: "", parameters: z.object({}), execute });
  }
  // Without chapter_brief_input there is no episode to file the artifacts under.
  expect(await keep({})).toMatchObject({ episodeId: null, summary: "skip: no episodeId" });
  // The tools exist now, but the project is not in the database yet, so all three writes are
  // refused and the node still finishes.
  expect(await keep(chapter)).toMatchObject({
    written: [],
    summary: "0/3 artifacts persisted to feedback ledger",
  });

  const { projectId } = projectRepository.ensureProject({ name: "长夜", type: "novel", localFingerprint: projectDir });
  expect(await read()).toMatchObject({
    output: "未找到反馈账本记录（episode=e1）。",
    metadata: { ok: true, count: 0 },
  });
  const written = ["review.latest", "emotion_verify_result"];
  // The first run stores the verdict "revise" and the second "pass". Reading back two entries,
  // with "pass" as the review, shows that the second run replaced the rows.
  expect(await keep({ ...chapter, "review.latest": { verdict: "revise" } })).toMatchObject({ written });
  expect(await keep(chapter)).toEqual({
    runId: "r1",
    episodeId: "e1",
    written,
    summary: "2/3 artifacts persisted to feedback ledger",
  });

  const producedAt = expect.stringMatching(/^\d{4}-.+\.\d{3}Z$/);
  const review = { episodeId: "e1", artifactKey: "review.latest", payload: { verdict: "pass" }, producedAt };
  expect((await read())?.metadata).toMatchObject({ count: 2, entries: expect.arrayContaining([review]) });
  expect(await read("review.latest")).toEqual({
    title: "feedback_ledger_read: e1/review.latest",
    output: '## e1/review.latest\n```json\n{\n  "verdict": "pass"\n}\n```',
    metadata: { ok: true, episodeId: "e1", artifactKey: "review.latest", entry: review },
  });
  expect((await read("completeness_verify_result"))?.metadata).toMatchObject({ entry: null });

  // The text is valid JSON but an array, so this checks the shape of the record and not just the
  // parsing.
  database.getDb().prepare("UPDATE tessary_feedback_ledger SET payload = '[1]' WHERE project_id = ?").run(projectId);
  const damaged = await read("review.latest");
  expect(damaged?.metadata?.entry).toEqual({
    episodeId: "e1",
    artifactKey: "review.latest",
    corruptPayload: true,
    producedAt,
  });
  // The entry exists, so the output keeps its heading and prints null for the payload instead of
  // saying that nothing was found.
  expect(damaged?.output).toContain("\nnull\n");
});
