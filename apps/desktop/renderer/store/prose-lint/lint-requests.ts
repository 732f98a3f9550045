/*
 * Wraps the desktop's lint calls in async functions, so that a missing member gives undefined and
 * one that throws at once gives a rejected promise.
 */
import type { BrimelDesktop, LintFixPatch } from "@tessary/shared-contracts";

/** A member that is missing answers nothing. */
export const lintRequests = (desktop: BrimelDesktop) => ({
  lintScanFull: async (projectPath: string) => desktop.lintScanFull?.({ projectPath }),
  lintClassify: async (projectPath: string) => desktop.lintClassify?.({ projectPath }),
  lintApplyFix: async (projectPath: string, patches: LintFixPatch[]) =>
    desktop.lintApplyFix?.({ projectPath, patches }),
  lintModelProbe: async () => desktop.lintModelProbe?.(),
});
