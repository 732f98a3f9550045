import type { ProjectDocument } from "@tessary/shared-contracts";
import type { LoadedProject } from "../project-document/document-store";
import type { ToolEvents } from "../tool-events/notify";

/** Answers what was loaded, and tells the pages when the file could not be read as it was. */
export function tellQuarantine(
  { notifyProjectQuarantined }: Pick<ToolEvents, "notifyProjectQuarantined">,
  projectDir: string,
  { document, quarantined }: LoadedProject,
): ProjectDocument | null {
  if (quarantined) notifyProjectQuarantined(projectDir, quarantined);
  return document;
}
