/*
 * Appends a note to the author's profile when the page asks for it; input that fails the shared
 * schema is answered with a reason, not thrown.
 */
import { type AppliedAuthorProfileNote, applyAuthorProfileNoteInputSchema } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { invalidInput } from "../../ground/channels/invalid-input";
import type { Logger } from "../../ground/logging/process-logger";
import { appendAuthorProfileNote } from "./profile-notes";

/** Accepting a note on the author. */
export function registerAuthorProfileIpc(channels: DesktopChannels, { log }: { log: Logger }): void {
  channels.answer("author-profile:apply", (input): AppliedAuthorProfileNote => {
    const request = applyAuthorProfileNoteInputSchema.safeParse(input);
    if (!request.success) return { ok: false, reason: invalidInput(request.error) };
    // The entry gets the time of this call, not that of an earlier proposal.
    return appendAuthorProfileNote(log, request.data.note);
  });
}
