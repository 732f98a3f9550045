import { createEventListeners } from "../event-listeners";
import type { AppFacts, AppLifecycle, AppWindow, QuitNotice, WindowEnd } from "../platform";

/** One running application for each user-data folder. */
export interface InstanceLock {
  /**
   * `onSecondStart` is told whenever somebody starts the application again while we hold the lock. The other start ends
   * once it is answered; one that is not waits for our end and takes over.
   */
  take(onSecondStart: (answer: () => void) => void): Promise<"first" | "already-running">;
  isHeldElsewhere(): Promise<boolean>;
}

export interface LifecycleParts {
  facts: AppFacts;
  lock: InstanceLock;
  currentWindow(): AppWindow | undefined;
  endProcess(code: number): void;
}

export interface DrivenLifecycle extends AppLifecycle {
  /** The layer that shows windows reports here that the last one is gone. */
  windowClosed(why: WindowEnd): void;
}

export function createAppLifecycle({ facts, lock, currentWindow, endProcess }: LifecycleParts): DrivenLifecycle {
  const events = createEventListeners<{
    windowsClosed: (why: WindowEnd) => void;
    willQuit: (notice: QuitNotice) => void;
  }>();
  let quitWanted = false;
  let leaving = false;
  let holdsStarts = false;
  const waitingStarts: (() => void)[] = [];

  const holdStarts = (hold: boolean) => {
    holdsStarts = hold;
    if (!hold) for (const answer of waitingStarts.splice(0)) answer();
  };

  const leave = () => {
    if (leaving) return;
    leaving = true;
    holdStarts(true);
    let held = false;
    events.emit("willQuit", {
      hold: () => {
        held = true;
      },
    });
    if (!held) endProcess(0);
  };

  return {
    facts,
    start: () =>
      lock.take((answer) => {
        currentWindow()?.raise();
        if (holdsStarts) waitingStarts.push(answer);
        else answer();
      }),
    isRunningElsewhere: () => lock.isHeldElsewhere(),
    holdStarts,
    onWindowsClosed: (listener) => events.on("windowsClosed", listener),
    onWillQuit: (listener) => events.on("willQuit", listener),
    quit() {
      quitWanted = true;
      const window = currentWindow();
      if (window) window.askToClose();
      else leave();
    },
    exit: (code) => endProcess(code) as never,
    windowClosed(why) {
      if (quitWanted) return leave();
      if (why === "browser-gone") holdStarts(false);
      events.emit("windowsClosed", why);
    },
  };
}
