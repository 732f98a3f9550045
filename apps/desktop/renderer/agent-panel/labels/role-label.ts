import type { Lookup } from "../../locales/translate";
import { textOr } from "./text-or";

const ROLES = [
  "story-planner-agent",
  "episode-planner-agent",
  "researcher-agent",
  "style-analyzer-agent",
  "draft-writer-agent",
  "multi-review-agent",
  "revision-guard-agent",
  "revision-optimizer-agent",
  "adjudicator-agent",
  "arc-audit-agent",
  "arc-emergence-agent",
  "promise-emergence-agent",
  "asset-loader-agent",
  "chapter-task-agent",
  "completeness-verify-agent",
  "continuity-memory-agent",
  "director-agent",
  "event-extractor-cognitive",
  "event-extractor-emotional",
  "event-extractor-factional",
  "event-extractor-physical",
  "event-extractor-relational",
  "intake-agent",
  "retrieval-agent",
  "ripple-diagnosis-agent",
  "route-agent",
  "world-amender-agent",
];

/** Agent role to the key of its name. */
export const ROLE_LABELS: ReadonlyMap<string, string> = new Map(ROLES.map((role) => [role, `agent.role.${role}`]));

/** A role that the table lacks, such as a skill's name, is shown as it is. */
export function roleLabel(role: string, t: Lookup): string {
  return textOr(role, ROLE_LABELS.get(role), t);
}
