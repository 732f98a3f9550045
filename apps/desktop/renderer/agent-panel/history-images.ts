import { isFilledText, recordsIn } from "@tessary/shared-contracts";
import { baseName } from "../store/project/project-paths";
import type { AgentMessage, MessageReference } from "./records";

/** The pictures stored with an author's message, as the references under which the panel shows them. */
export function mapHistoryImagesToReferences(message: AgentMessage): AgentMessage {
  if (message.role !== "user") return message;
  const pictures = recordsIn(message.images).flatMap(({ path, name, b64hash }): MessageReference[] => {
    if (!isFilledText(path)) return [];
    const label = isFilledText(name) ? name : baseName(path);
    return [{ type: "image", id: path, label, path, b64hash: typeof b64hash === "string" ? b64hash : "" }];
  });
  if (pictures.length === 0) return message;
  return { ...message, references: [...(message.references ?? []), ...pictures] };
}
