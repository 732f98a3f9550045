import type { BrimelDesktop, UserPreferences } from "@tessary/shared-contracts";
import { withinTime } from "@tessary/shared-contracts";
import { createQueue } from "../queue";

const inOrder = createQueue();

/** A request without an answer must not hold up every later change. It may still be carried out. */
const REQUEST_LIMIT_MS = 5000;

type Change = Partial<UserPreferences>;

/**
 * The only way in which this window writes preferences. The main process keeps what it is given and forgets the rest, so
 * a change is laid over what is stored, one after another. A preference without a value is removed. A function is asked
 * for its change when its turn has come.
 */
export function changePreferences(desktop: BrimelDesktop, change: Change | (() => Change)): Promise<void> {
  return inOrder(async () => {
    const changed = typeof change === "function" ? change() : change;
    const stored = await inTime(desktop.loadUserPreferences());
    await inTime(desktop.saveUserPreferences({ ...stored, ...changed }));
  });
}

const inTime = <Reply>(request: Promise<Reply>): Promise<Reply> =>
  withinTime(request, REQUEST_LIMIT_MS, () => {
    throw new Error(`no answer within ${REQUEST_LIMIT_MS} ms`);
  });
