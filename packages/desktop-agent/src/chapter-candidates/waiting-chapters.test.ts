import { existsSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { type AgentRuntimeInTest, startAgentRuntime } from "../../../../tests/support/agent-runtime";
import { keepWaitingChapter, listWaitingChapters } from "./waiting-chapters";

let agents: AgentRuntimeInTest;
beforeEach(() => {
  agents = startAgentRuntime();
});
afterEach(() => agents.close());

const offer = (sessionId: string, chapterId: string, projectPath = agents.projectPath) =>
  keepWaitingChapter(projectPath, {
    ...{ sessionId, createdAt: new Date().toISOString() },
    data: { chapterId, candidate: { content: "船靠了岸。" } },
  });
const waiting = () => listWaitingChapters(agents.projectPath).map(({ data }) => data.chapterId);

it("keeps each chapter by itself, whatever its name, until its conversation is deleted", () => {
  const { runtime, projectPath, leader } = agents;
  const other = runtime.createSession({ agentName: "writer", projectPath });
  offer(leader.id, "../上/01");
  offer(other.id, "CON");
  const folder = join(projectPath, ".brimel", "chapter-candidates");
  expect(readdirSync(folder)).toHaveLength(2);
  writeFileSync(join(folder, "damaged.json"), "{");
  expect(waiting().sort()).toEqual(["../上/01", "CON"]);
  runtime.deleteSession(leader.id, projectPath);
  expect(waiting()).toEqual(["CON"]);
});

it("never brings a deleted project back", () => {
  const gone = join(agents.projectPath, "gone");
  offer("s", "c", gone);
  expect(existsSync(gone)).toBe(false);
});
