/*
 * Sets up a planned project whose story tools can be reached both through the project and through
 * the shared toolRegistry. The tools are built inside openPlannedProject, which supplies their
 * needs, and then registered as thin wrappers around project.call. Database and project folder are
 * separate, so close has to end both.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { z } from "zod";
import { createDatabase } from "../../apps/desktop/shell/main/ground/database/connection";
import { createFieldUpdateTools } from "../../apps/desktop/shell/main/story/field-updates/field-update-tools";
import { createLedgerTools } from "../../apps/desktop/shell/main/story/story-ledgers/ledger-tools";
import { storySyncApplyHandler } from "../../apps/desktop/shell/main/story/story-sync/apply-tool";
import { createProjectRepository } from "../../apps/desktop/shell/main/workspace/project-registry/project-repository";
import type { ToolHandler } from "../../apps/desktop/shell/main/workspace/tool-calls/tool-handler";
import { toolRegistry } from "../../packages/desktop-agent/src/tools/tool-registry";
import { openPlannedProject } from "./planned-project";
import { createRecordedLog } from "./recorded-log";

/** A registered project with the real tools on its plan and its ledgers, where agents and their code find them. */
export function openStoryTools() {
  const home = mkdtempSync(join(tmpdir(), "story-tools-"));
  const database = createDatabase({ dataHome: home, resourcesDir: home, log: createRecordedLog().log });
  const projectRepository = createProjectRepository(database);
  // Filled by the callback below, which has to have run by the time openPlannedProject returns, as
  // the loop after it registers these ids.
  const toolIds: string[] = [];
  const project = openPlannedProject((needs) => {
    const tools = new Map<string, ToolHandler>([
      ...createFieldUpdateTools(needs),
      ...createLedgerTools({ ...needs, projectRepository, database }),
      ["story_sync_apply", (call) => storySyncApplyHandler(needs, call)],
    ]);
    toolIds.push(...tools.keys());
    return tools;
  });
  for (const id of toolIds) {
    const execute = (parameters: unknown) => project.call(id, parameters);
    // The loose schema lets any fields through, so checking parameters is left to the handler. All
    // are registered as "read", even those that write.
    toolRegistry.register({ id, class: "read", description: id, parameters: z.looseObject({}), execute });
  }
  projectRepository.ensureProject({ name: "长夜", type: "novel", localFingerprint: project.projectDir });
  return {
    ...project,
    // Replaces the close that the spread brings in, and calls that one itself between closing the
    // database and deleting home.
    close() {
      database.closeForGood();
      project.close();
      rmSync(home, { recursive: true });
    },
  };
}
