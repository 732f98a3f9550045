import type { AppWindow } from "@tessary/desktop-host";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";

/**
 * The page saves what is dirty before its window closes. It may take as long as it needs, and a page that does not
 * confirm keeps its window: nothing forces it shut.
 */
export function installCloseHandshake(window: AppWindow, channels: DesktopChannels): void {
  window.on("closeAsked", () => channels.push("app:before-close"));
  const stopListening = channels.listen("app:close-confirmed", async (from) => {
    if (from === window) await window.destroy();
  });
  window.on("closed", stopListening);
}
