import { createEventListeners } from "../event-listeners";
import type { AppFacts, AppLifecycle, AppWindow, QuitNotice, WindowEnd } from "../platform";

/** One running application for each user-data folder. */
export interface InstanceLock {
  /** `onSecondStart` is told whenever somebody starts the application again while we hold the lock. */
  take(onSecondStart: () => void): Promise<"first" | "already-running">;
  isHeldElsewhere(): Promise<boolean>;
  /** From now on a further start waits for our end and then takes over, since we have no window left to show. */
  announceLeaving(): void;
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

  const leave = () => {
    if (leaving) return;
    leaving = true;
    lock.announceLeaving();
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
    start: () => lock.take(() => currentWindow()?.raise()),
    isRunningElsewhere: () => lock.isHeldElsewhere(),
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
      if (quitWanted) leave();
      else events.emit("windowsClosed", why);
    },
  };
}
