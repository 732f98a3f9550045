import type { SessionStatus } from "@tessary/shared-contracts";
import { errorMessage } from "@tessary/shared-contracts";
import { logger } from "../runs/logger";
import { updateStatus } from "./session-store";

/** For the end of a run: a full disk must neither keep it open nor hide how it really ended. */
export function recordStatus(sessionId: string, status: SessionStatus, error?: string): void {
  try {
    updateStatus(sessionId, status, error);
  } catch (cause) {
    logger.warn({ sessionId, status, err: errorMessage(cause) }, "session status could not be stored");
  }
}
