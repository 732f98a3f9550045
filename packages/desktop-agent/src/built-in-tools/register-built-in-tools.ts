/*
 * Gathers the tools of the neighbouring modules into one list and enters them in the shared
 * registry in catalogue order. The list decides which tools exist, the catalogue decides where
 * each stands.
 */
import { batchTools } from "../batch-writing/batch-tools";
import { chapterWritingTools } from "../chapter-writing/chapter-writing-tools";
import type { ToolDefinition } from "../contracts/tool";
import { CATALOGUE_ORDER } from "../contracts/tool-ids";
import { impactDiagnosisTools } from "../impact-diagnosis/impact-diagnosis-tools";
import { planningTools } from "../planning/planning-tools";
import { toolRegistry } from "../tools/tool-registry";
import { backgroundTaskTools } from "./background-task-tools";
import { briefTools } from "./brief-tools";
import { chapterTools } from "./chapter-tools";
import { craftTools } from "./craft-tools";
import { curveTools } from "./curve-tools";
import { fileTools } from "./file-tools";
import { imageTools } from "./image-tools";
import { ledgerTools } from "./ledger-tools";
import { outlineTools } from "./outline-tools";
import { presentResultTool } from "./present-result";
import { researchTools } from "./research-tools";
import { sceneGraphTools } from "./scene-graph-tools";
import { settingTools } from "./setting-tools";
import { skillTools } from "./skill-tools";
import { spawnAgentTool } from "./spawn-agent";
import { storySearchTools } from "./story-search-tools";
import { versionTools } from "./version-tools";
import { worldStateTools } from "./world-state-tools";

/**
 * The order of these entries matters only between tools that share a place. A new tool needs its
 * id in the catalogue too, or the registry no longer equals it.
 */
const BUILT_IN_TOOLS: readonly ToolDefinition[] = [
  ...fileTools,
  spawnAgentTool,
  presentResultTool,
  ...chapterTools,
  ...imageTools,
  ...versionTools,
  ...outlineTools,
  ...sceneGraphTools,
  ...settingTools,
  ...curveTools,
  ...briefTools,
  ...storySearchTools,
  ...worldStateTools,
  ...ledgerTools,
  ...researchTools,
  ...craftTools,
  ...skillTools,
  ...backgroundTaskTools,
  ...chapterWritingTools,
  ...impactDiagnosisTools,
  ...batchTools,
  ...planningTools,
];

/** Once at start-up, after the tool executor is installed. */
export function registerBuiltinTools(): void {
  const place = new Map<string, number>(CATALOGUE_ORDER.map((id, at) => [id, at]));
  // An id outside the catalogue gets the place after the last: with three listed ids at 0, 1 and
  // 2, it gets 3 and is registered at the end.
  const placeOf = ({ id }: ToolDefinition) => place.get(id) ?? CATALOGUE_ORDER.length;
  // The copy keeps the list as it is, since sort works in place. The sort is stable, so unlisted
  // tools stay in list order.
  for (const tool of [...BUILT_IN_TOOLS].sort((a, b) => placeOf(a) - placeOf(b))) toolRegistry.register(tool);
}
