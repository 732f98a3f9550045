import type { BrimelDesktop, UpdateEvent } from "@tessary/shared-contracts";
import { expect, it } from "vitest";
import { createAppStore } from "../app-store";

it("follows an update from its announcement to the finished download", () => {
  const listeners: ((event: UpdateEvent) => void)[] = [];
  const desktop = { onUpdateEvent: (listener: (event: UpdateEvent) => void) => listeners.push(listener) };
  const { getState } = createAppStore(desktop as unknown as BrimelDesktop);
  getState().subscribeUpdateEvents();
  // Subscribing again must not add a second listener, or each event would be handled twice.
  getState().subscribeUpdateEvents();
  expect(listeners).toHaveLength(1);
  const hear = (event: UpdateEvent) => listeners[0]?.(event);

  // Progress moves the phase and the percentage but does not open the dialog.
  hear({ type: "download-progress", percent: 7 });
  expect(getState()).toMatchObject({ updatePhase: "downloading", downloadPercent: 7, updateDialogOpen: false });
  hear({ type: "available", currentVersion: "1.0.0", latestVersion: "2.0.0", isMajor: true, manual: true });
  expect(getState()).toMatchObject({
    updatePhase: "available",
    updateDialogOpen: true,
    updateLastResult: { status: "available", latestVersion: "2.0.0", isMajor: true, manual: true },
  });
  // Closed here so that the next event can be seen to open it again.
  getState().dismissUpdateDialog();
  hear({ type: "downloaded", latestVersion: "2.0.0" });
  expect(getState()).toMatchObject({ updatePhase: "downloaded", downloadPercent: 100, updateDialogOpen: true });
});

it("says why a check or a download failed", async () => {
  const desktop = {
    checkForUpdate: async () => Promise.reject(new Error("offline")),
    // The empty message makes the slice fall back to its own text, "Download failed".
    downloadUpdate: async () => Promise.reject(new Error("")),
  };
  const { getState } = createAppStore(desktop as unknown as BrimelDesktop);
  await getState().checkForUpdate();
  expect(getState()).toMatchObject({
    updateChecking: false,
    updatePhase: "error",
    updateDialogOpen: true,
    updateLastResult: { status: "error", message: "offline" },
  });
  await getState().downloadUpdate();
  expect(getState()).toMatchObject({ updatePhase: "error", updateLastResult: { message: "Download failed" } });
});
