import { mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ProjectDocument } from "@tessary/shared-contracts";
import { createFieldEdits } from "../../apps/desktop/shell/main/story/field-sync/field-edits";
import type { FieldUpdateToolsNeeds } from "../../apps/desktop/shell/main/story/field-updates/field-update-tools";
import { createEmptyProjectDocument } from "../../apps/desktop/shell/main/workspace/project-document/new-document";
import type { ToolHandlers } from "../../apps/desktop/shell/main/workspace/tool-calls/checked-handler";
import { openProjectDocuments } from "./project-documents";
import { createRecordedLog } from "./recorded-log";

/** A folder with a project document, and tools that work on its plan as agents call them. */
export function openPlannedProject(createTools: (needs: FieldUpdateToolsNeeds) => ToolHandlers) {
  const home = mkdtempSync(join(tmpdir(), "planned-project-"));
  const projectDir = join(home, "长夜");
  const { log, entries } = createRecordedLog();
  const projectDocuments = openProjectDocuments(home);
  const fieldEdits = createFieldEdits(projectDocuments);
  const tools = createTools({ projectDocuments, fieldEdits, log });

  return {
    projectDir,
    entries,
    fieldEdits,
    plan(fields: Partial<ProjectDocument>) {
      mkdirSync(projectDir, { recursive: true });
      projectDocuments.saveProject(projectDir, { ...createEmptyProjectDocument("长夜"), ...fields });
    },
    stored: () => projectDocuments.loadProject(projectDir),
    async call(toolId: string, params: unknown) {
      const handler = tools.get(toolId);
      if (!handler) throw new Error(`No tool ${toolId}`);
      return handler({ params, projectDir, sessionId: "s", abort: new AbortController().signal });
    },
    close: () => rmSync(home, { recursive: true }),
  };
}
