/*
 * Opens reports through the app store. `openReadingMap` changes the tab first and then hands the
 * fetch to `openReport`, which turns a failure into a message, so callers need not catch it.
 */
import { type DeconReportMeta, errorMessage } from "@tessary/shared-contracts";
import { tellAuthor } from "../../store/tell-author";
import { useAppStore } from "../../store/use-app-store";

export async function openReport(jobId: string, { kind, unit }: DeconReportMeta): Promise<void> {
  try {
    await useAppStore.getState().fetchDeconReport(jobId, kind, unit);
  } catch (error) {
    tellAuthor(useAppStore, "error", "decon.output.reportFailed", { message: errorMessage(error) });
  }
}

/** Turns to the reading map of the whole book. */
export async function openReadingMap(jobId: string): Promise<void> {
  const state = useAppStore.getState();
  state.setDeconOutputTab("reading");
  state.clearDeconReportContent();
  // The list may still belong to another job; then the tab changes and no report is fetched.
  if (state.deconReportMetasLoadedFor !== jobId) return;
  const reading = state.deconReportMetas.find(({ kind }) => kind === "book_reading");
  if (reading) await openReport(jobId, reading);
}
