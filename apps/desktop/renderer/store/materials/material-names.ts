import type { CreateSlice } from "../create-slice";
import { listLoad, loading } from "../latest-request";
import { materialRequests } from "./material-requests";

export interface MaterialNames {
  /** By id, of the library and of every project: craft cards and deconstructions can come from any of them. */
  materialNames: Readonly<Record<string, string>>;
  materialNamesLoaded: boolean;

  loadMaterialNames(force?: boolean): Promise<void>;
}

export const createMaterialNames: CreateSlice<MaterialNames> = (set, get, desktop) => ({
  materialNames: {},
  materialNamesLoaded: false,

  loadMaterialNames: listLoad(
    () => get().materialNamesLoaded,
    loading({
      ask: materialRequests(desktop).listMaterialNames,
      end: (materialNames) => set({ materialNames, materialNamesLoaded: true }),
      // Pages then show the beginning of an id.
      fail: (reason) => console.warn("[material-names]", reason),
    }),
  ),
});
