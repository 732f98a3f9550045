/*
 * Lets a test run the tool that writes chapters through the chain without a model.
 * `openChapterDesk` builds nodes from the `NODES` table, gives them to the agent runtime by way of
 * a scripted chain, and writes the project file into the runtime's folder. `write` then executes
 * the tool, while `answers` steers the nodes and `nodesRun` and `chainEvents` record what
 * happened.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { ChainEvent } from "@tessary/shared-contracts";
import { createChapterChain } from "../../packages/desktop-agent/src/chapter-chain/chapter-chain";
import { writeChapterTool } from "../../packages/desktop-agent/src/chapter-writing/write-chapter";
import type {
  ChainNodeDef,
  CheckpointStage,
  RunSnapshot,
} from "../../packages/desktop-agent/src/contracts/chapter-chain";
import { startAgentRuntime } from "./agent-runtime";
import { nodeOf, scriptedChain } from "./scripted-chain";

/**
 * The union with `unknown` is just `unknown` to the compiler, so functions are told apart at run
 * time, and their parameter needs a written type.
 */
type Answer = unknown | ((run: RunSnapshot) => unknown);

/**
 * Each node leaves one artifact under the key in `produces`. The objects in `usually` are made
 * once for the module, so every desk hands out the same ones.
 */
const NODES: { id: string; produces: string; stage?: CheckpointStage; usually: Answer }[] = [
  { id: "brief-compiler-node", produces: "chapter_brief", usually: { goal: "靠岸" } },
  { id: "brief-reviewer-node", produces: "plan_review", usually: { verdict: "pass", summary: "能写", findings: [] } },
  { id: "revision-optimizer-node", produces: "revision_plan", usually: {} },
  {
    id: "draft-writer-agent",
    produces: "draft.initial",
    stage: "draft",
    usually: (run: RunSnapshot) => draftFor(run),
  },
  { id: "multi-review-agent", produces: "review.latest", usually: { verdict: "通过", dimensions: [] } },
  {
    id: "route-agent",
    produces: "route_decision",
    stage: "final",
    usually: { decision: "accept_as_truth", reason: "写成了" },
  },
  { id: "world-merge-node", produces: "world_state.events", usually: {} },
];

/**
 * Needs `chapter_brief_input` among the artifacts and throws without it. The episode's id in the
 * text shows whose draft it is: "ep-2" gives "ep-2：船靠了岸。".
 */
const draftFor = ({ artifacts }: RunSnapshot) => {
  const { episodeId } = artifacts.chapter_brief_input as { episodeId: string };
  return { title: "夜渡", text: `${episodeId}：船靠了岸。`, wordCount: 8 };
};

export const BRIEF = { goal: "靠岸" };

/**
 * One number serves as story time and as place in the order, counted from 0: `scene("ep-2", 1)` is
 * "s-ep-2" at time 1 in chapter 1.
 */
const scene = (id: string, chapter: number) => ({
  id: `s-${id}`,
  episodeId: id,
  storyTime: chapter,
  lineTags: [],
  presentationOrder: { chapter, pos: 0 },
});
/**
 * The index counts from 0 but the title from 1, so index 1 is called "第2集".
 */
const episode = (id: string, index: number) => ({ id, index, title: `第${index + 1}集` });
const chapter = (id: string, sort_order: number) => ({ id, sort_order });

/** Episodes 1 and 2 have chapters, episode 3 has none. */
const PROJECT = {
  asset_cards: [{ id: "c-1", type: "character", name: "贺四", summary: "摆渡人" }],
  scene_graph: { nodes: [scene("ep-1", 0), scene("ep-2", 1), scene("ep-3", 2)] },
  episode_outlines: [episode("ep-1", 0), episode("ep-2", 1), episode("ep-3", 2)],
  novel: { chapters: [chapter("ch-1", 0), chapter("ch-2", 1)] },
};

/** A leader in a project, with the real engine of the chapter chain over nodes that answer at once. */
export function openChapterDesk() {
  /** What nodes answer next, instead of what they usually do. An error is thrown. */
  const answers: Record<string, Answer[]> = {};
  // A node is noted before it answers, so one that throws is listed too, and a node that runs
  // twice appears twice.
  const nodesRun: string[] = [];
  const createNode = ({ id, produces, stage, usually }: (typeof NODES)[number]): ChainNodeDef => {
    const node = nodeOf(async ({ run }) => {
      nodesRun.push(id);
      // Answers are used up from the front, and an empty or missing list falls back to the usual
      // one. With a single answer queued for "route-agent", its first run gets that and its second
      // accepts the chapter.
      const answer = answers[id]?.length ? answers[id].shift() : usually;
      const artifact = typeof answer === "function" ? await answer(run) : answer;
      if (artifact instanceof Error) throw artifact;
      return { stateKey: produces, artifact };
    });
    // No node declares an artifact that it requires, so a test may let any of them answer with
    // anything.
    node.contract = { nodeId: id, requiredArtifactKeys: [], producedArtifactKeys: [produces] } as never;
    return { id, node, checkpointStage: stage };
  };
  const nodes = () => NODES.map(createNode);
  // Only the function that creates nodes is replaced; the other members come from the real chain.
  const agents = startAgentRuntime(scriptedChain([], { ...createChapterChain(), createChapterChainNodes: nodes }));
  const { runtime, leader, projectPath } = agents;
  // JSON is also valid YAML, so it can be written as it is. The whole file is replaced each time,
  // and the `plan` given to tests starts from `PROJECT` again, not from earlier changes.
  const plan = (fields: object) => writeFileSync(join(projectPath, "project.yaml"), JSON.stringify(fields));
  plan(PROJECT);

  const chainEvents: ChainEvent[] = [];
  const stop = new AbortController();
  return {
    ...agents,
    answers,
    nodesRun,
    chainEvents,
    stop,
    /** Changes the project document. */
    plan: (fields: object) => plan({ ...PROJECT, ...fields }),
    // All writes share the one `stop` signal, so after an abort every later write on this desk
    // starts out aborted.
    write(parameters: unknown, sessionId = leader.id, inProject = projectPath) {
      const emitChainEvent = (event: ChainEvent) => void chainEvents.push(event);
      const context = { sessionId, projectPath: inProject, abort: stop.signal, skillExecutor: runtime, emitChainEvent };
      return writeChapterTool.execute(parameters, context);
    },
  };
}

export type ChapterDesk = ReturnType<typeof openChapterDesk>;
