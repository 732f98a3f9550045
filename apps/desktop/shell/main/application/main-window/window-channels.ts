/*
 * Lets a page minimise, maximise and close the current window, looked up anew for each message, so
 * requests without a window do nothing and the maximised question gets false.
 */
import type { Windows } from "@tessary/desktop-host";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";

export function registerWindowIpc(channels: DesktopChannels, windows: Windows): void {
  channels.listen("window:minimize", () => windows.current()?.minimise());
  channels.listen("window:maximize", () => windows.current()?.toggleMaximised());
  channels.listen("window:close", () => windows.current()?.askToClose());
  channels.answer("window:is-maximized", () => windows.current()?.isMaximised() ?? false);
}
