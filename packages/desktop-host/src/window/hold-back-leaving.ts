import type { BrowserSession } from "../browser/browser-connection";

export interface LeavingPage {
  onCloseAsked(): void;
  onReloadAsked(): void;
}

/**
 * The browser puts the same question before it closes the page and before it loads the page anew. Both are declined in
 * the author's place, before any dialog can be seen, and told to us. Returns what loads the page anew without asking it.
 */
export function holdBackLeaving(
  page: BrowserSession,
  mainFrameId: string,
  { onCloseAsked, onReloadAsked }: LeavingPage,
): () => Promise<void> {
  let loadsAnew = false;
  let mayLoadAnew = false;
  const noteLoading = (begins: boolean) => (event: { frameId: string }) => {
    if (event.frameId === mainFrameId) loadsAnew = begins;
  };
  page.on("Page.frameRequestedNavigation", noteLoading(true));
  page.on("Page.frameStartedNavigating", noteLoading(true));
  page.on("Page.frameClearedScheduledNavigation", noteLoading(false));
  page.on("Page.frameStoppedLoading", noteLoading(false));
  // From here on the new document is the author's; its pictures may take much longer.
  page.on("Page.frameNavigated", ({ frame }) => {
    if (frame.id !== mainFrameId) return;
    loadsAnew = false;
    mayLoadAnew = false;
  });

  page.on("Page.javascriptDialogOpening", ({ type }) => {
    const accept = type === "beforeunload" && loadsAnew && mayLoadAnew;
    page.send("Page.handleJavaScriptDialog", { accept }).catch(answeredByAnother);
    // Questions of the page itself are declined as well: see declineQuestions.
    if (accept || type !== "beforeunload") return;
    if (loadsAnew) {
      loadsAnew = false;
      onReloadAsked();
    } else {
      onCloseAsked();
    }
  });

  return async () => {
    mayLoadAnew = true;
    await page.send("Page.reload");
  };
}

/** A developer's tools on the same page answer dialogs too. */
const answeredByAnother = () => undefined;
