/*
 * Answers the request to accept a proposed edit of a setting document. The input is checked for
 * shape, then its project path for permission, and then the edit is applied under the project's
 * lock. Each stage that fails ends the request with ok: false and a reason, so the window gets an
 * answer instead of an error.
 */
import { type AcceptedSettingMd, acceptSettingMdInputSchema, errorMessage } from "@tessary/shared-contracts";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { invalidInput } from "../../ground/channels/invalid-input";
import type { AllowedPaths } from "../../ground/path-safety/allowed-paths";
import { withProjectLock } from "../../workspace/project-document/project-lock";
import { applyAndPersistSettingMd, type SettingSaveNeeds } from "./save-setting";

export interface SettingChannelsNeeds extends SettingSaveNeeds {
  allowedPaths: Pick<AllowedPaths, "assertSafePath">;
}

/** Accepting the proposed edit of a setting document. */
export function registerSettingMdIpc(channels: DesktopChannels, needs: SettingChannelsNeeds): void {
  const { allowedPaths, log } = needs;
  channels.answer("tessary:accept-setting-md", async (input): Promise<AcceptedSettingMd> => {
    const request = acceptSettingMdInputSchema.safeParse(input);
    if (!request.success) return { ok: false, reason: invalidInput(request.error) };
    const { projectPath, settingId, actions } = request.data;
    try {
      // Must come before the lock and the save, which both work on this path as it was sent.
      allowedPaths.assertSafePath(projectPath);
    } catch (error) {
      return { ok: false, reason: `projectPath rejected: ${errorMessage(error)}` };
    }
    // The await in the return matters: without it a rejected save would leave this block uncaught,
    // and neither the log entry nor the refusal below would be made.
    try {
      // Applied to the document as it is now: what the author has changed since the proposal stays.
      return await withProjectLock(projectPath, () => applyAndPersistSettingMd(needs, projectPath, settingId, actions));
    } catch (err) {
      log.warn({ projectPath, settingId, err }, "accepted setting edit could not be applied");
      return { ok: false, reason: `accept failed: ${errorMessage(err)}` };
    }
  });
}
