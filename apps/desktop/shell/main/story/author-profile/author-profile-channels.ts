import { applyAuthorProfileNoteInputSchema } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { invalidInput } from "../../ground/channels/invalid-input";
import type { Logger } from "../../ground/logging/process-logger";
import { appendAuthorProfileNote } from "./profile-notes";

/** Accepting a note on the author. */
export function registerAuthorProfileIpc(channels: DesktopChannels, { log }: { log: Logger }): void {
  channels.answer("author-profile:apply", (input) => {
    const request = applyAuthorProfileNoteInputSchema.safeParse(input);
    // Every other failure is an answer of the function itself.
    return request.success
      ? appendAuthorProfileNote(log, request.data.note)
      : { ok: false, reason: invalidInput(request.error) };
  });
}
