import type { BrimelDesktop } from "@tessary/shared-contracts";

declare global {
  interface Window {
    readonly brimelDesktop: BrimelDesktop;
  }
}

/** Everything outside this page: files, models, the window itself. */
export const desktop = window.brimelDesktop;
