import type { BrimelDesktop, UserPreferences } from "@tessary/shared-contracts";
import { createQueue } from "../queue";

const inOrder = createQueue();

/**
 * The only way in which this window writes preferences. The main process keeps what it is given and forgets the rest, so
 * a change is laid over what is stored, one after another. A preference without a value is removed.
 */
export function changePreferences(desktop: BrimelDesktop, change: Partial<UserPreferences>): Promise<void> {
  return inOrder(async () => {
    const stored = await desktop.loadUserPreferences();
    await desktop.saveUserPreferences({ ...stored, ...change });
  });
}
