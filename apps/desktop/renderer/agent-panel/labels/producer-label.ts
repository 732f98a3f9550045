import type { Lookup } from "../../locales/translate";
import { roleLabel } from "./role-label";
import { toolLabel } from "./tool-label";

/** Who proposed a change: a tool, with the child agent that used it, or an agent of the chapter run. */
export function producerLabel(generatedBy: string, t: Lookup): string {
  const [, id = generatedBy, childRole] = /^(.+)（(.+) 子代理）$/.exec(generatedBy) ?? [];
  const tool = toolLabel(id, t);
  const producer = tool === id ? roleLabel(id, t) : tool;
  return childRole ? `${producer} · ${roleLabel(childRole, t)}` : producer;
}
