/*
 * Keeps the state of the application's update, fed from two sides: the author's actions, which
 * call the desktop, and the events it sends. A check sets its result from the reply, whereas a
 * download that was started advances through events. These are heard only after
 * `subscribeUpdateEvents` has been called.
 */
import { errorMessage, type UpdateCheckResult, type UpdateEvent } from "@tessary/shared-contracts";
import type { CreateSlice } from "../create-slice";

export type UpdatePhase = "idle" | "checking" | "available" | "downloading" | "downloaded" | "error";

/** What was heard last of a newer version. An event may lack the address from which it is downloaded. */
export type UpdateResult =
  | Exclude<UpdateCheckResult, { status: "available" }>
  | (Omit<Extract<UpdateCheckResult, { status: "available" }>, "downloadUrl"> & { downloadUrl?: string });

export interface UpdateSlice {
  updateChecking: boolean;
  updateLastResult: UpdateResult | null;
  updateDialogOpen: boolean;
  updatePhase: UpdatePhase;
  /** 0 to 100. */
  downloadPercent: number;
  /**
   * Set at the first subscription, so that later calls add no listener. Nothing here unsubscribes.
   */
  updateSubscribed: boolean;
  checkForUpdate(): Promise<UpdateResult>;
  /** Progress arrives as events. An installation that cannot update itself opens the release page instead. */
  downloadUpdate(): Promise<void>;
  installUpdate(): Promise<void>;
  dismissUpdateDialog(): void;
  subscribeUpdateEvents(): void;
}

export const createUpdateSlice: CreateSlice<UpdateSlice> = (set, get, desktop) => ({
  updateChecking: false,
  updateLastResult: null,
  updateDialogOpen: false,
  updatePhase: "idle",
  downloadPercent: 0,
  updateSubscribed: false,

  async checkForUpdate() {
    set({ updateChecking: true, updatePhase: "checking" });
    // A rejected check becomes an ordinary error result, so callers get a value to look at instead
    // of an exception.
    const result = await desktop.checkForUpdate().catch((error) => failure(error, "Unknown error"));
    // The dialog opens whatever the outcome. A result other than "available" or "error" sets the
    // phase back to "idle".
    set({
      updateChecking: false,
      updateLastResult: result,
      updateDialogOpen: true,
      updatePhase: result.status === "available" || result.status === "error" ? result.status : "idle",
    });
    return result;
  },

  async downloadUpdate() {
    // Starts from 0 so that the percentage of an earlier download does not linger.
    set({ updatePhase: "downloading", downloadPercent: 0 });
    try {
      // Its return does not change the phase: "downloaded" is set by the event.
      await desktop.downloadUpdate();
    } catch (error) {
      set({ updatePhase: "error", updateLastResult: failure(error, "Download failed") });
    }
  },

  installUpdate: () => desktop.installUpdate(),
  dismissUpdateDialog: () => set({ updateDialogOpen: false }),

  subscribeUpdateEvents() {
    if (get().updateSubscribed) return;
    desktop.onUpdateEvent((event) => set(afterEvent(event)));
    set({ updateSubscribed: true });
  },
});

/**
 * Gives only the fields that an event changes, and the others keep their values. So
 * "not-available" leaves the last result and the dialog as they were.
 */
function afterEvent(event: UpdateEvent): Partial<UpdateSlice> {
  switch (event.type) {
    case "checking":
      return { updatePhase: "checking" };
    case "available": {
      // The event's `type` becomes the result's `status`, and the rest is taken over unchanged.
      const { type, ...update } = event;
      return { updatePhase: "available", updateDialogOpen: true, updateLastResult: { status: type, ...update } };
    }
    case "not-available":
      return { updatePhase: "idle" };
    case "download-progress":
      return { updatePhase: "downloading", downloadPercent: event.percent };
    case "downloaded":
      return { updatePhase: "downloaded", downloadPercent: 100, updateDialogOpen: true };
    case "error":
      return { updatePhase: "error", updateLastResult: { status: "error", message: event.message } };
  }
}

/**
 * `||` rather than `??`, because an empty message must give the fallback too.
 */
const failure = (error: unknown, fallback: string) =>
  ({ status: "error", message: errorMessage(error) || fallback }) as const;
