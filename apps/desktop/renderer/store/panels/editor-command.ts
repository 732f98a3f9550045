import type { CreateSlice } from "../create-slice";

export type FindMode = "find" | "replace";

export interface EditorCommandSlice {
  /** Waits for the editor that shows its find bar. The number makes the same wish, uttered twice, two records. */
  findRequest: { nonce: number; mode: FindMode } | null;
  requestFind(mode: FindMode): void;
  /** For the editor that answers: no other one does then. */
  takeFindRequest(): FindMode | undefined;
}

export const createEditorCommandSlice: CreateSlice<EditorCommandSlice> = (set, get) => {
  let nonce = 0;
  return {
    findRequest: null,
    requestFind: (mode) => set({ findRequest: { nonce: ++nonce, mode } }),
    takeFindRequest() {
      const mode = get().findRequest?.mode;
      set({ findRequest: null });
      return mode;
    },
  };
};
