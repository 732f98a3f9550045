import { Icon } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import type { ChildScope } from "../events/child-tag";
import { roleLabel } from "../labels/role-label";

interface ChildBadgeProps extends ChildScope {
  /** The key of the text for an agent that is no skill. */
  agentKey?: string;
  t: Lookup;
}

/** Which child agent speaks. */
export function ChildBadge({ source, role, depth, agentKey = "agent.childSubagent", t }: ChildBadgeProps) {
  const kind = t(source === "skill" ? "agent.childSkill" : agentKey);
  return (
    <>
      <Icon name={source === "skill" ? "extension" : "smart_toy"} small />
      <b>{[kind, roleLabel(role, t), depth > 1 && `d${depth}`].filter(Boolean).join(" · ")}</b>
    </>
  );
}
