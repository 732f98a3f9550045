/*
 * Runs whole skills through the executor with a real registry, real run state and artifact store,
 * and fakes for the model, the tools, the confirmations and the agents. Since the fake model
 * echoes its prompt, `outputs` shows which prompts were sent and what was added to them. Runs that
 * wait are taken through JSON before they go on, so the tests also cover what survives storage.
 * The last test needs no executor and covers the artifact store alone.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PendingConfirmation } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import type { SkillDefinition, SkillPlanNode } from "../contracts/skill";
import type { SkillExecutionContext, SkillExecutionResult } from "../contracts/skill-run";
import { SpawnDepthExceededError } from "../runs/spawn-depth";
import { InMemoryArtifactStore } from "./artifact-store";
import { buildSkillContext } from "./skill-context";
import { SkillRegistry } from "./skill-registry";
import { restoreSkillRunState, serializeSkillRunState } from "./skill-run-state";
import { createWorkflowExecutor } from "./skill-workflow";

const skill = (name: string, more: Partial<SkillDefinition>) =>
  ({ name, prompt: "", location: "", ...more }) as SkillDefinition;
/**
 * The first node given is the entry, so the order of the arguments matters.
 */
const planned = (...nodes: SkillPlanNode[]) =>
  skill("planned", { compiledPlan: { entryNodeId: nodes[0]?.id ?? "", nodes } });

/** An executor whose model repeats its prompt, and what each prompt was forbidden. */
function workflow(...skills: SkillDefinition[]) {
  const registry = new SkillRegistry();
  registry.registerMany(skills);
  const forbidden: string[][] = [];
  const { executeSkill } = createWorkflowExecutor({
    registry,
    // One entry is added for each prompt, so the length of `forbidden` also tells how many prompts
    // were sent. Only the names of the keys are kept, in the order in which the context holds
    // them.
    async executePrompt(prompt, _, context) {
      forbidden.push(Object.keys(context).filter((key) => key.startsWith("suppress")));
      return prompt;
    },
    executeTool: async (toolName) => `${toolName} ran`,
    // Nothing is ever approved here; the pending entry hands back the name and input, so that a
    // test can see what was asked.
    requestConfirmation: async (name, input) => ({ approved: false, pending: { name, input } as PendingConfirmation }),
    dispatchAgent: async (agentType, prompt) => ({ content: `${agentType}: ${prompt}`, status: "completed" }),
  });
  const run = (name: string, context: Partial<SkillExecutionContext> = {}) =>
    executeSkill(name, { sessionId: "s", ...context });
  /** As the runtime does between two messages: the state goes to the session's file and comes back. */
  const goOn = (former: SkillExecutionResult, input?: string) => {
    const stored = JSON.parse(JSON.stringify(serializeSkillRunState(former.skillRunState)));
    const skillRunState = restoreSkillRunState(stored);
    // The new store and context leave the run state as the only thing that passes from one message
    // to the next.
    const artifactStore = new InMemoryArtifactStore();
    return run(former.skill, {
      input,
      skillContext: buildSkillContext({ sessionId: "s", runStatus: "idle", artifactStore, skillRunState }),
    });
  };
  return { run, goOn, forbidden };
}

it("runs a skill without a plan as one prompt that may not spawn agents", async () => {
  const { run, forbidden } = workflow(skill("plain", { prompt: "写夜戏" }));
  // A skill without steps gets a single one, whose id is made from its name: "plain" gives
  // "plain:prompt".
  expect(await run("plain")).toMatchObject({
    status: "completed",
    outputs: ["写夜戏"],
    skillRunState: { completedNodeIds: ["plain:prompt"] },
  });
  expect(forbidden).toEqual([["suppressSpawnAgent"]]);
  await expect(run("gone")).rejects.toThrow('skill "gone" not found');
});

it("runs steps one after another, nested skills among them", async () => {
  const steps = skill("steps", {
    workflow: {
      steps: [
        { id: "1", type: "tool", toolName: "read_file", input: {} },
        { id: "2", type: "skill", skill: "plain" },
        { id: "3", type: "confirm", toolName: "write_file", input: {} },
        { id: "4", type: "checkpoint", label: "写完" },
      ],
    },
  });
  const { run } = workflow(steps, skill("plain", { prompt: "写夜戏" }));
  // The confirmation and the checkpoint add no output, and the unanswered confirmation does not
  // hold up the run, for the checkpoint after it is still reached. The nested skill counts twice:
  // its text joins the outer outputs in its place, and its result is listed under `nested`.
  expect(await run("steps")).toMatchObject({
    outputs: ["read_file ran", "写夜戏"],
    nested: [{ skill: "plain", status: "completed" }],
    pendingConfirmations: [{ name: "write_file" }],
    checkpoints: ["写完"],
  });
});

it("waits for the author's answer and carries it on", async () => {
  const { run, goOn, forbidden } = workflow(
    planned(
      { id: "start", type: "instruction", content: "想三个开头" },
      { id: "which", type: "ask_user", question: "用哪一个？", choices: ["雨", "雪"] },
      { id: "write", type: "instruction", content: "写下去" },
    ),
  );
  const asked = await run("planned");
  expect(asked).toMatchObject({
    outputs: ["想三个开头"],
    pendingConfirmations: [{ name: "ask_user", input: { question: "用哪一个？", choices: ["雨", "雪"] } }],
    skillRunState: { currentNodeId: "which", completedNodeIds: ["start"], pendingUserAction: { nodeId: "which" } },
  });
  // The single entry shows that the run stopped at the question before "write" could send a
  // prompt. The prompt ahead of a question may use no tools at all, whereas the one ahead of an
  // agent, in the next test, loses only the writing ones and the spawning.
  expect(forbidden).toEqual([["suppressAllTools", "suppressSpawnAgent"]]);

  // Spaces are no answer: the question comes back, and the empty outputs show that "start" is not
  // run a second time.
  const askedAgain = await goOn(asked, "  ");
  expect(askedAgain).toMatchObject({ outputs: [], pendingConfirmations: [{ name: "ask_user" }] });

  // Going on from the second asking proves that a blank answer leaves the state fit to be resumed.
  const finished = await goOn(askedAgain, "雪");
  expect(finished.outputs).toEqual(["写下去\n\n[用户已确认的设定]\n- 用哪一个？: 雪"]);
  expect(finished.skillRunState).toMatchObject({ completedNodeIds: ["start", "which", "write"] });
  // The `??` passes over a missing node to the pending action, so this holds only if neither is
  // left.
  expect(finished.skillRunState?.currentNodeId ?? finished.skillRunState?.pendingUserAction).toBeUndefined();
  // With no node waiting, the same state no longer resumes anything: the plan starts afresh and
  // stops at the question again, after its first prompt.
  expect((await goOn(finished)).outputs).toEqual(["想三个开头"]);
});

it("stops before the first agent and sends it on the next call", async () => {
  const { run, goOn, forbidden } = workflow(
    planned(
      { id: "1", type: "instruction", content: "列提纲" },
      { id: "2", type: "spawn_agent", agentType: "writer", prompt: "写" },
      { id: "3", type: "dance" } as unknown as SkillPlanNode,
    ),
  );
  // The run halts with "2" as its current node and nothing nested, so the agent has not been sent
  // yet.
  const held = await run("planned");
  expect(held).toMatchObject({ outputs: ["列提纲"], nested: [], skillRunState: { currentNodeId: "2" } });
  expect(forbidden).toEqual([["suppressSpawnAgent", "suppressWriteTools"]]);
  // The outline is not repeated, since "1" was completed before the pause. A node of an unknown
  // type leaves a note among the outputs, counts as completed and does not fail the run.
  expect(await goOn(held)).toMatchObject({
    outputs: ["writer: 写", "[dance] node is not yet implemented — skipped."],
    nested: [{ skill: "writer", status: "completed" }],
    skillRunState: { completedNodeIds: ["1", "2", "3"] },
  });
});

it("stops between two nodes when it is aborted", async () => {
  const { run } = workflow(planned({ id: "1", type: "instruction", content: "列提纲" }));
  // The signal is aborted before the run begins; otherwise the echoed prompt would be in the
  // outputs.
  expect(await run("planned", { abort: AbortSignal.abort() })).toMatchObject({ outputs: [] });
});

it("refuses a skill that calls itself without end", async () => {
  const { run } = workflow(
    planned({ id: "1", type: "checkpoint" }, { id: "2", type: "delegate_skill", skillName: "planned" }),
  );
  // The outermost run has depth 0 and each delegation adds one, so depths 0 to 5 are let in and 6
  // is the first to be refused.
  await expect(run("planned")).rejects.toThrow(new SpawnDepthExceededError(6));
});

it("reads a reference once, as far as its mode says", async () => {
  const location = mkdtempSync(join(tmpdir(), "references-"));
  const file = join(location, "notes.md");
  // Blank lines, a line with only a space and both kinds of line ending: "full" must keep them as
  // they are, while "excerpt" drops the blank ones before it counts to three, so that "四" falls
  // out.
  writeFileSync(file, "一\n\n二\r\n \n三\n四\n");
  // The second "excerpt" asks for the same path and mode as the first, yet each node must still
  // add its own reference.
  const nodes = ["full", "excerpt", "excerpt"].map((mode, at) => {
    return { id: `${at}`, type: "load_reference", path: "notes.md", mode } as const;
  });
  const { run } = workflow({ ...planned(...nodes), location });
  // Both runs share this context, and with it the references and their cache.
  const skillContext = buildSkillContext({
    sessionId: "s",
    runStatus: "idle",
    artifactStore: new InMemoryArtifactStore(),
  });
  await run("planned", { skillContext });
  // Had the second run read the file again, its contents would show this text.
  writeFileSync(file, "改过");
  const { skillRunState } = await run("planned", { skillContext });
  const contents = skillRunState?.resolvedReferences.map(({ content }) => content);
  expect(contents?.slice(0, 3)).toEqual(["一\n\n二\r\n \n三\n四\n", "一\n二\n三", "一\n二\n三"]);
  // The references pile up in the shared context: three from each run, six in all, the later three
  // equal to the first.
  expect(contents?.slice(3)).toEqual(contents?.slice(0, 3));
  rmSync(location, { recursive: true });
});

it("keeps the review of an artifact beside it", () => {
  const store = new InMemoryArtifactStore();
  // A review of an artifact that the store does not hold is dropped, not kept on its own.
  expect(store.recordReviewOutput("draft", "好")).toBeUndefined();
  expect(store.list()).toEqual([]);
  store.write({ id: "draft", type: "chapter", title: "第一章", content: "……", tags: ["夜"] });
  // The run is attached before the review is recorded, and the review is expected to carry the
  // same `runId`.
  store.attachToRun("draft", "run");
  store.recordReviewOutput("draft", "好");
  expect(store.read("draft:review")).toEqual({
    id: "draft:review",
    type: "review_report",
    title: "第一章 review",
    content: "好",
    tags: ["夜", "review"],
    reviewOf: "draft",
    runId: "run",
  });
});
