import type { ToolDefinition } from "../contracts/tool";
import { diagnoseImpactsTool } from "./diagnose-impacts";

/** What a change has upset elsewhere. */
export const impactDiagnosisTools: readonly ToolDefinition[] = [diagnoseImpactsTool];
