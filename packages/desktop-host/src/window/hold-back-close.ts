import type { BrowserSession } from "../browser/browser-connection";

/**
 * The browser puts the same question before it closes the page and before it loads the page anew. A reload is let
 * through; a close is declined in the author's place and told to `onCloseAsked`, before any dialog can be seen.
 */
export function holdBackClose(page: BrowserSession, mainFrameId: string, onCloseAsked: () => void): void {
  let loadsAnew = false;
  const noteLoading = (begins: boolean) => (event: { frameId: string }) => {
    if (event.frameId === mainFrameId) loadsAnew = begins;
  };
  page.on("Page.frameRequestedNavigation", noteLoading(true));
  page.on("Page.frameStartedNavigating", noteLoading(true));
  page.on("Page.frameClearedScheduledNavigation", noteLoading(false));
  page.on("Page.frameStoppedLoading", noteLoading(false));
  // From here on the new document is the author's; its pictures may take much longer.
  page.on("Page.frameNavigated", ({ frame }) => noteLoading(false)({ frameId: frame.id }));

  page.on("Page.javascriptDialogOpening", ({ type, hasBrowserHandler }) => {
    // A question of the page itself is the author's to answer, where there is a screen to show it on.
    if (type !== "beforeunload" && hasBrowserHandler) return;
    const closes = type === "beforeunload" && !loadsAnew;
    page.send("Page.handleJavaScriptDialog", { accept: loadsAnew }).catch(answeredByAnother);
    if (closes) onCloseAsked();
  });
}

/** A developer's tools on the same page answer dialogs too. */
const answeredByAnother = () => undefined;
