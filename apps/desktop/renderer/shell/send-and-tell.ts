import { errorMessage, type Refused } from "@tessary/shared-contracts";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";

type Answer = { ok: true } | Refused<string>;
type Done<Reply> = Extract<Reply, { ok: true }>;

/** Sends a change. When it is refused or fails, the author is told why, under `failedKey`, and there is no answer. */
export async function sendAndTell<Reply extends Answer>(
  send: () => Promise<Reply>,
  failedKey: string,
): Promise<Done<Reply> | undefined> {
  let message: string;
  try {
    const reply: Answer = await send();
    if (reply.ok) return reply as Done<Reply>;
    message = reply.message || reply.error;
  } catch (error) {
    message = errorMessage(error);
  }
  tellAuthor(useAppStore, "error", failedKey, { message });
  return undefined;
}
