import type { MaterialLane } from "@tessary/shared-contracts";
import type { AppState } from "../app-store";

/** The lane that the materials page shows. Null for that of the project while none is open. */
export function openLane({
  materialsScope,
  currentProject,
}: Pick<AppState, "materialsScope" | "currentProject">): MaterialLane | null {
  if (materialsScope === "global") return { scope: "global" };
  return currentProject?.projectId ? { scope: "project", projectId: currentProject.projectId } : null;
}
