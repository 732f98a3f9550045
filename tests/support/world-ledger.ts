/*
 * Opens a project with a world state in a real database and drives its tools the way agents and
 * chapter runs do. Calls go through one helper, call, which finds the handler by id and fills in
 * the context. mergeChapter builds the snapshot a chapter run would have, runs the real merge node
 * on it, and sends that node's reads and writes back through the same helper.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import {
  createWorldMergeNode,
  type RunSnapshot,
  type ToolContext,
  toolRegistry,
  type WriteWorldEvents,
} from "@tessary/desktop-agent";
import { z } from "zod";
import { createDatabase } from "../../apps/desktop/shell/main/ground/database/connection";
import { createWorldStore } from "../../apps/desktop/shell/main/story/world-state/world-store";
import { createWorldTools, type WorldToolsNeeds } from "../../apps/desktop/shell/main/story/world-state/world-tools";
import { createProjectRepository } from "../../apps/desktop/shell/main/workspace/project-registry/project-repository";
import { openProjectDocuments } from "./project-documents";
import { createRecordedLog } from "./recorded-log";

/** A registered project with its world state, and the tools on it as agents and chapter runs call them. */
export function openWorldLedger(home: string, push: WorldToolsNeeds["channels"]["push"] = () => undefined) {
  const projectDir = join(home, "长夜");
  mkdirSync(projectDir, { recursive: true });
  const { log, entries } = createRecordedLog();
  const database = createDatabase({ dataHome: home, resourcesDir: home, log });
  const worldStore = createWorldStore(database);
  const projectRepository = createProjectRepository(database);
  // Opening the same home again finds the project already registered and keeps its id, so a test
  // can check what outlasts a restart.
  const { projectId } =
    projectRepository.getProject(projectDir) ??
    projectRepository.ensureProject({ name: "长夜", type: "novel", localFingerprint: projectDir });
  const projectDocuments = openProjectDocuments(home);
  const tools = createWorldTools({ worldStore, projectRepository, projectDocuments, channels: { push }, log });
  // The fields of more come last and override the defaults, so a call can name a session or
  // another project folder. An unknown tool id throws instead of returning an empty result.
  const call = async (toolId: string, params: unknown, more: { sessionId?: string; projectDir?: string } = {}) => {
    const handler = tools.get(toolId);
    if (!handler) throw new Error(`No tool ${toolId}`);
    return handler({ params, projectDir, sessionId: "", abort: new AbortController().signal, ...more });
  };

  return {
    projectDir,
    projectId,
    projectDocuments,
    database,
    worldStore,
    /** What the log file would hold. */
    entries,
    call,

    /** Merges what the extractors found in a chapter, as a chapter run does. `beforeWrite` hears of each slice. */
    async mergeChapter(episodeId: string, found: Record<string, unknown>, beforeWrite?: (sliceId: string) => void) {
      const execute = (params: unknown, _context: ToolContext) => call("query_world_slice", params);
      // Registered in the shared toolRegistry, where the merge node can look up the current slice;
      // the call reaches this ledger's own database.
      toolRegistry.register({
        id: "query_world_slice",
        class: "read",
        description: "",
        parameters: z.object({}),
        execute,
      });
      const writeWorldEvents: WriteWorldEvents = async (request) => {
        // Runs before the write, so a test can change the state in between or throw to stop this
        // slice.
        beforeWrite?.(request.slice.id);
        const { metadata, output } = await call("write_world_events", request);
        // A tool reports refusal in its metadata rather than by throwing. Turning that into an
        // error lets the merge node notice that the write failed.
        if (metadata?.ok !== true) throw new Error(output);
      };
      // Its scenes leave room for whatever story time the extractors tell.
      const nodes = [0, 100].map((storyTime) => ({ episodeId, storyTime }));
      const artifacts: Record<string, unknown> = { chapter_brief_input: { episodeId }, scene_graph: { nodes } };
      // An axis becomes part of the artifact's key: findings under "x" are stored as
      // "world_events.x".
      for (const [axis, extraction] of Object.entries(found)) artifacts[`world_events.${axis}`] = extraction;
      // Just the two fields set here exist at run time; the cast covers the rest of the snapshot.
      const run = { projectPath: projectDir, artifacts } as unknown as RunSnapshot;
      const { artifact } = await createWorldMergeNode({ writeWorldEvents }).run({ requirement: episodeId, run });
      return artifact;
    },
  };
}
