import type { AppLifecycle, AppWindow } from "@tessary/desktop-host";
import type { DesktopChannels } from "../../ground/channels/desktop-channels";

/**
 * The page saves what is dirty before its window closes or loads it anew. It may take as long as it needs, and a page
 * that does not confirm stays as it is: nothing forces it.
 */
export function installCloseHandshake(window: AppWindow, app: AppLifecycle, channels: DesktopChannels): void {
  let leave = window.destroy;
  const askPage = (whenConfirmed: () => Promise<void>) => {
    leave = whenConfirmed;
    app.holdStarts(leave === window.destroy);
    channels.push("app:before-close");
  };
  window.on("closeAsked", () => askPage(window.destroy));
  window.on("reloadAsked", () => askPage(window.reload));
  const stay = () => app.holdStarts(false);
  // A page that was loaded anew no longer knows that it was asked.
  window.on("loaded", stay);
  const stopListening = [
    channels.listen("app:close-declined", stay),
    channels.listen("app:close-confirmed", async (from) => {
      if (from === window) await leave();
    }),
  ];
  window.on("closed", () => {
    for (const stop of stopListening) stop();
  });
}
