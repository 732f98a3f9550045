import { userDataDir } from "./app-facts";
import { createInstanceLock } from "./instance-lock";

/** Whether this author has the application open. Asked from outside, by whoever is about to replace its files. */
export const isRunning = (name = "Tessary"): Promise<boolean> =>
  createInstanceLock(userDataDir(name)).isHeldElsewhere();
