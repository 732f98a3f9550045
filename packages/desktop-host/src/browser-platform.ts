import { findBrowser } from "./browser/find-browser";
import { makeTemporaryProfile } from "./browser/temporary-profile";
import { createCredentialCipher } from "./credentials/credential-cipher";
import { createDialogs } from "./dialogs/dialogs";
import { type GivenFacts, readAppFacts } from "./lifecycle/app-facts";
import { createAppLifecycle } from "./lifecycle/app-lifecycle";
import { createInstanceLock } from "./lifecycle/instance-lock";
import { createMessageHandlers } from "./messages/message-handlers";
import { copyInPage } from "./pictures/copy-in-page";
import { createPictures } from "./pictures/pictures";
import type { EmptyWindow, Platform } from "./platform";
import { createBrowsingPartition } from "./research/browsing-partition";
import { createSystemOpener } from "./system/system-opener";
import { readFirstFiles } from "./window/first-files";
import { openEmptyWindow } from "./window/open-empty-window";
import { type BrowserWindow, openWindow } from "./window/open-window";
import { profileFolder } from "./window/prepare-profile";
import { createFileSchemes } from "./window/serve-requests";
import { isClosedByAuthor } from "./window/start-window-browser";

export interface BrowserPlatformOptions extends GivenFacts {
  /** Shows no window on any screen. */
  headless?: boolean;
  extraBrowserFlags?: readonly string[];
}

/** The platform over a browser that is installed on the author's machine. */
export function createBrowserPlatform(options: BrowserPlatformOptions): Platform {
  const facts = readAppFacts(options);
  const handlers = createMessageHandlers();
  const schemes = createFileSchemes();
  const lock = createInstanceLock(facts.userDataDir);
  let window: BrowserWindow | undefined;
  let isOpening = false;
  let startedAhead: ReturnType<typeof startBrowser> | undefined;

  const app = createAppLifecycle({
    facts,
    lock,
    currentWindow: () => window,
    endProcess: (code) => process.exit(code),
  });
  // The browser does not hear these signals, so that the page can save before it closes.
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, app.quit);

  /**
   * A profile serves one browser at a time, so the application's own belongs to whoever holds the instance lock. A start
   * without it, such as a smoke run beside an open window, gets one that goes with the process.
   */
  const startBrowser = (emptyWindow: EmptyWindow) => {
    const program = findBrowser();
    const end = new AbortController();
    const stop = () => end.abort();
    const browser = openEmptyWindow(emptyWindow, {
      program,
      profileDir: lock.isOurs()
        ? profileFolder(program, facts.userDataDir)
        : makeTemporaryProfile("tessary-window-", stop).dir,
      headless: emptyWindow.hidden || options.headless || false,
      extraFlags: options.extraBrowserFlags ?? [],
      locale: facts.locale,
      signal: end.signal,
    });
    browser.catch(() => undefined); // whoever opens the window hears of it
    return { browser, stop };
  };

  const dialogs = createDialogs(() => window?.page);

  return {
    app,
    windows: {
      startAhead(emptyWindow) {
        startedAhead = startBrowser(emptyWindow);
      },
      async open(spec) {
        if (window || isOpening) throw new Error("The application already has its window");
        isOpening = true;
        try {
          const { browser, stop } = startedAhead ?? startBrowser(spec);
          const firstFiles = spec.pages.kind === "bundle" ? readFirstFiles(spec.pages.dir) : undefined;
          const emptyWindow = await browser;
          window = await openWindow(spec, emptyWindow, { handlers, schemes, firstFiles }).catch(async (error) => {
            const isClosed = await isClosedByAuthor(emptyWindow);
            stop();
            if (!isClosed) throw error;
            return undefined;
          });
        } finally {
          isOpening = false;
          startedAhead = undefined;
        }
        if (!window) {
          app.windowClosed("closed");
          return undefined;
        }
        window.on("closed", (why) => {
          window = undefined;
          // This may end the process, so whoever else listens comes first.
          queueMicrotask(() => app.windowClosed(why));
        });
        return window;
      },
      current: () => window,
      workAreas: async () => window?.workAreas() ?? [],
    },
    messages: {
      answer: handlers.answer,
      listen: handlers.listen,
      push: (channel, payload) => window?.push(channel, payload),
    },
    files: { serve: schemes.serve },
    dialogs: {
      ...dialogs,
      errorBox(title, text) {
        // A start that has failed leaves no empty window behind its message.
        startedAhead?.stop();
        dialogs.errorBox(title, text);
      },
    },
    system: createSystemOpener(),
    credentials: createCredentialCipher(facts.name),
    research: createBrowsingPartition(findBrowser),
    pictures: createPictures(async (png) => {
      if (!window) throw new Error("Pictures can only be copied while the window is open.");
      await copyInPage(window.page, png);
    }),
  };
}
