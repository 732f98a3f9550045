import type { ToolDefinition } from "../contracts/tool";

/** What a change has upset elsewhere. */
export const impactDiagnosisTools: readonly ToolDefinition[] = [];
