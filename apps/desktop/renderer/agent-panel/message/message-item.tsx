import { memo } from "react";
import type { AgentMessage } from "../records";
import { AuthorMessage } from "./author-message";
import { EventMessage, isEventMessage } from "./event-message";
import { Reply } from "./reply";
import { ToolMessage } from "./tool-message";

export interface AgentMessageItemProps {
  message: AgentMessage;
  /** The last one of the conversation. */
  isLatest: boolean;
  canTruncateFrom?: boolean;
  onTruncateFrom?: (messageId: string) => void;
  /** The tool calls that have a result. */
  resolvedToolCallIds?: ReadonlySet<string>;
}

/** One message of the conversation. Drawn anew only when it is another object, so that a reply can grow below it. */
export const AgentMessageItem = memo(function AgentMessageItem(props: AgentMessageItemProps) {
  if (isEventMessage(props.message)) return <EventMessage {...props} />;
  if (props.message.role === "user") return <AuthorMessage {...props} />;
  if (props.message.role === "tool") return <ToolMessage message={props.message} />;
  return <Reply {...props} />;
});
