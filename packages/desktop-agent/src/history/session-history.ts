import type { RuntimeParts, SessionHistory } from "../workflow/runtime-parts";
import { createContinuations } from "./continuations";
import { createManualCompaction } from "./manual-compaction";
import { createSkillRequests } from "./skill-requests";

/** What a session may look back on and go on from: its skills, its earlier points, its compacted past. */
export function createSessionHistory(parts: RuntimeParts): SessionHistory {
  return { ...createSkillRequests(parts), ...createContinuations(), ...createManualCompaction(parts) };
}
