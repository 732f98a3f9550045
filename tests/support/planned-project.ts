/*
 * Sets up a temporary home with one project folder in it and runs agent tools against the plan
 * kept there. The tools, the field edits and the helpers that write or read the plan share one
 * document store, so a change made through one is seen by the others. Notices to the pages and log
 * lines are collected for a test to look at. The project folder itself comes into being only when
 * a plan is first saved, and closing removes the whole home.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ProjectDocument, ToolEvent } from "@tessary/shared-contracts";
import type { ToolEvents } from "../../apps/desktop/shell/main/ground/channels/tool-events";
import type { Logger } from "../../apps/desktop/shell/main/ground/logging/process-logger";
import { createFieldEdits, type FieldEdits } from "../../apps/desktop/shell/main/story/field-sync/field-edits";
import { createEmptyProjectDocument } from "../../apps/desktop/shell/main/workspace/project-document/new-document";
import type { ProjectDocuments } from "../../apps/desktop/shell/main/workspace/project-document/project-documents";
import type { ToolHandlers } from "../../apps/desktop/shell/main/workspace/tool-calls/checked-handler";
import { openProjectDocuments } from "./project-documents";
import { createRecordedLog } from "./recorded-log";

/**
 * What the tools under test are built from. Of the tool events they get just the one method, so a
 * tool that needs more has to have it added here.
 */
interface PlannedProjectServices {
  projectDocuments: ProjectDocuments;
  fieldEdits: FieldEdits;
  toolEvents: Pick<ToolEvents, "notifyUI">;
  log: Logger;
}

/** A folder with a project document, and tools that work on its plan as agents call them. */
export function openPlannedProject(createTools: (needs: PlannedProjectServices) => ToolHandlers) {
  const home = mkdtempSync(join(tmpdir(), "planned-project-"));
  const projectDir = join(home, "长夜");
  const { log, entries } = createRecordedLog();
  const projectDocuments = openProjectDocuments(home);
  const fieldEdits = createFieldEdits(projectDocuments);
  const told: ToolEvent[] = [];
  const toolEvents = { notifyUI: (event: ToolEvent) => void told.push(event) };
  const tools = createTools({ projectDocuments, fieldEdits, toolEvents, log });

  return {
    projectDir,
    entries,
    /** What the pages heard. */
    told,
    fieldEdits,
    // The given fields replace whole top-level entries of an empty document; nested values are not
    // merged. Calling it again starts from the empty document, not from the last plan.
    plan(fields: Partial<ProjectDocument>) {
      mkdirSync(projectDir, { recursive: true });
      projectDocuments.forgetProject(projectDir);
      projectDocuments.saveProject(projectDir, { ...createEmptyProjectDocument("长夜"), ...fields });
    },
    /** Another program has left this where nobody has planned anything yet. */
    findPlan(text: string) {
      // The store must first let go of what it holds, and its records under the home are removed,
      // or the text written past it would meet traces of an earlier plan. The project folder has
      // to exist by now, since writing does not create it.
      projectDocuments.forgetProject(projectDir);
      rmSync(join(home, ".brimel"), { recursive: true, force: true });
      writeFileSync(join(projectDir, "project.yaml"), text);
    },
    stored: () => projectDocuments.loadProject(projectDir),
    async call(toolId: string, params: unknown) {
      // An unknown tool rejects the call, so a misspelt id cannot pass for a tool that did
      // nothing. The signal is new for each call and is never aborted.
      const handler = tools.get(toolId);
      if (!handler) throw new Error(`No tool ${toolId}`);
      return handler({ params, projectDir, sessionId: "s", abort: new AbortController().signal });
    },
    // Throws if the folder is already gone, so close once.
    close: () => rmSync(home, { recursive: true }),
  };
}
