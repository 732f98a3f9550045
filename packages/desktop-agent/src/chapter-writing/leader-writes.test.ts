/*
 * Plays one chapter through an in-memory application whose model is a scripted local server: the
 * leader calls the tool, the text comes back as a review card, and the author's acceptance puts it
 * into the chapter's file. The hooks give the test its own home folder, server and application,
 * shared through the variables below. The key and the project are set up before the session, and
 * the replies are queued before the message that uses them.
 */
import { mkdtempSync, readFileSync, realpathSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type ApplicationInMemory, startApplicationInMemory } from "../../../../tests/support/application-in-memory";
import { ACCEPTED, PLAN_PASSES, playChapterRoles } from "../../../../tests/support/chapter-roles";
import { type ModelServer, startModelServer } from "../../../../tests/support/model-server";
import { makeSampleProject } from "../../../../tests/support/sample-project";
import { useShippedPrompts } from "../../../../tests/support/shipped-prompts";
import { logger } from "../runs/logger";

useShippedPrompts();

let home: string;
let application: ApplicationInMemory;
let server: ModelServer;

beforeEach(async () => {
  logger.level = "silent";
  // The temporary folder can itself be a symbolic link, as on macOS; resolving it first keeps
  // paths built from it equal to resolved ones.
  home = realpathSync(mkdtempSync(join(tmpdir(), "leader-writes-")));
  server = await startModelServer();
  application = await startApplicationInMemory(home);
});
// The folder goes last, after the application and the server that may still use it have been
// stopped.
afterEach(async () => {
  application.quit();
  await server.close();
  rmSync(home, { recursive: true });
});

it("writes a chapter for the author, from the leader's call to the text that waits", async () => {
  const { ask } = application;
  const roles = await playChapterRoles(server);
  roles.replies["brief-reviewer-agent"] = Array(4).fill(PLAN_PASSES);
  roles.replies["route-agent"] = [ACCEPTED];
  const model = { id: "writer-large", alias: "writer", capability: "text", enabled: true } as const;
  const key = { id: "key_001", name: "主力", protocol: "openai-compatible", apiKey: "sk-1", models: [model] } as const;
  // The spread turns the readonly tuple made by "as const" into a mutable array.
  await ask("config:save-model", { keys: [{ ...key, models: [...key.models], baseUrl: server.address }] });
  const folder = join(home, "Documents", "Tessary", "长夜");
  const project = makeSampleProject({ folder, chapters: 4 });
  await ask("project:ensure-registration", { name: "长夜", type: "novel", localFingerprint: folder });

  const { id: leader } = await ask("agent:create-session", { agentName: "writer", projectPath: folder });
  // In mode "auto" an accepted text may land without the author; here it has to wait.
  await ask("agent:set-session-mode", leader, folder, "suggest");
  const episodeId = project.episode_outlines?.at(-1)?.id;
  const input = { episodeId, chapterBrief: { goal: "船靠岸之前把信对上" } };
  server.script({ toolCalls: [{ name: "write_chapter", input }] });
  await ask("agent:stream-message", { sessionId: leader, content: "写第四章。" });

  const session = await ask("agent:get-session", leader, folder);
  // Without a session or a tool result this is undefined, and the next expectation fails.
  const [result] = session?.messages.flatMap(({ toolResults = [] }) => toolResults) ?? [];
  expect(result?.metadata).toMatchObject({ type: "chapter_review", stage: "final", draftContent: expect.any(String) });

  await ask("tessary:resume-chapter-chain", { projectPath: folder, sessionId: leader, action: "accept" });
  const file = project.novel?.chapters.at(-1)?.sections[0]?.content_file ?? "";
  // The file may hold more than the prose, such as a heading, so the text need only be contained
  // in it.
  expect(readFileSync(join(folder, file), "utf8")).toContain(String(result?.metadata?.draftContent));
});
