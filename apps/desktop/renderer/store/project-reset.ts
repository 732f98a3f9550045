type Reset = () => void;

const resets: Reset[] = [];
let epoch = 0;

/** `reset` runs whenever another project opens or the project closes, before anything else of the switch. */
export function registerProjectReset(reset: Reset): void {
  resets.push(reset);
}

export function runProjectResets(): void {
  epoch += 1;
  for (const reset of resets) {
    try {
      reset();
    } catch (error) {
      console.warn("[project-reset] a reset failed and was skipped:", error);
    }
  }
}

/** Moves on with every switch, also back to the same project: what was asked before it belongs to an earlier visit. */
export const projectEpoch = (): number => epoch;
