/*
 * Connects the four lint channels with the functions that scan, classify, mend and probe for a
 * model. The input goes on just as it came from the page, so checking it is left to the function
 * called.
 */
import type { DesktopChannels } from "../../ground/channels/desktop-channels";
import { applyFixes } from "./apply-fixes";
import { type ClassifyNeeds, classifyFindings, probeReviewModel } from "./classify-findings";
import { scanManuscript } from "./scan-manuscript";

/** Scanning the manuscript and mending it. */
export function registerLintIpc(channels: DesktopChannels, needs: ClassifyNeeds): void {
  channels.answer("lint:scan-full", (input) => scanManuscript(needs, input));
  channels.answer("lint:classify", (input) => classifyFindings(needs, input));
  channels.answer("lint:apply-fix", (input) => applyFixes(needs, input));
  channels.answer("lint:model-probe", () => probeReviewModel(needs));
}
