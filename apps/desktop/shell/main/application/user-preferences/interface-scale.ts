import { join } from "node:path";
import { clampInterfaceScale, INTERFACE_SCALE_DEFAULT } from "@tessary/shared-contracts";
import { readFlatFile } from "../../ground/flat-file";

export const preferencesPath = (home: string) => join(home, ".brimel", "user", "preferences.yaml");

/** For the window, which comes up before the schema of the preferences is there. */
export function readInterfaceScale(home: string): number {
  try {
    return clampInterfaceScale(readFlatFile(preferencesPath(home)).get("interfaceScale"));
  } catch {
    return INTERFACE_SCALE_DEFAULT; // The author has set nothing yet.
  }
}
