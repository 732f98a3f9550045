/*
 * Sends changes of the text agent to the main process, tells the author how they went and answers
 * with the status to show next. A table holds the request and the texts of each change, so one
 * function serves them all.
 */
import type { AgyTextAgentStatusView, BrimelDesktop } from "@tessary/shared-contracts";
import { answerOrNull } from "../../store/desktop-requests";
import type { Tell } from "./change-bridge";

/**
 * The optional call lets a desktop bridge without this method end as no answer instead of a
 * TypeError.
 */
export const fetchAgyTextAgentStatus = (desktop: BrimelDesktop) => answerOrNull(() => desktop.agyTextAgentStatus?.());
const enableAgyTextAgent = (desktop: BrimelDesktop) => answerOrNull(() => desktop.agyTextAgentEnable?.());
const disableAgyTextAgent = (desktop: BrimelDesktop) => answerOrNull(() => desktop.agyTextAgentDisable?.());

/**
 * Turning on and writing now send the same request and differ only in the text that reports
 * success.
 */
const CHANGES = {
  turnOn: {
    request: enableAgyTextAgent,
    done: ["agyTextAgent.enableDone", "success"],
    failed: "agyTextAgent.enableFailed",
  },
  writeNow: {
    request: enableAgyTextAgent,
    done: ["agyTextAgent.writeNowDone", "success"],
    failed: "agyTextAgent.enableFailed",
  },
  turnOff: {
    request: disableAgyTextAgent,
    done: ["agyTextAgent.disableDone", "info"],
    failed: "agyTextAgent.disableFailed",
  },
} as const;

/** Answers how the file stands afterwards, also when the change failed half-way; null when nobody can tell. */
export async function changeTextAgent(
  desktop: BrimelDesktop,
  change: keyof typeof CHANGES,
  tell: Tell,
): Promise<AgyTextAgentStatusView | null> {
  const { request, done, failed } = CHANGES[change];
  const reply = await request(desktop);
  if (!reply) {
    tell("agyTextAgent.statusFailed", "error");
    return null;
  }
  if (reply.ok) {
    const [text, level] = done;
    tell(text, level);
    return reply.view;
  }
  tell(reply.error === "foreign-conflict" ? "agyTextAgent.enableForeignConflict" : failed, "error");
  // A refused change may still have altered something, so the status is read afresh and not
  // assumed.
  return fetchAgyTextAgentStatus(desktop);
}
