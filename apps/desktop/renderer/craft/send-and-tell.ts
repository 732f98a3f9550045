import { errorMessage, type Refused } from "@tessary/shared-contracts";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";

/** Sends a change. When it is refused or fails, the author is told why, under `failedKey`, and there is no answer. */
export async function sendAndTell<Done extends { ok: true }>(
  send: () => Promise<Done | Refused<string>>,
  failedKey: string,
): Promise<Done | undefined> {
  let message: string;
  try {
    const reply = await send();
    if (reply.ok) return reply;
    message = reply.message || reply.error;
  } catch (error) {
    message = errorMessage(error);
  }
  tellAuthor(useAppStore, "error", failedKey, { message });
  return undefined;
}
