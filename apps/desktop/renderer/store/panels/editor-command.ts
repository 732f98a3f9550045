import type { CreateSlice } from "../create-slice";

export type FindMode = "find" | "replace";

export interface EditorCommandSlice {
  /** Waits for the editor that shows its find bar. The number makes the same wish, uttered twice, two records. */
  findRequest: { nonce: number; mode: FindMode } | null;
  requestFind(mode: FindMode): void;
  /** For the editor that answers: no other one does then. */
  takeFindRequest(): FindMode | undefined;

  /** The file whose text takes the keyboard as soon as it is shown. */
  keyboardRequest: string | null;
  /** For a file that the author has opened to write in. One that could not be opened is passed over. */
  requestKeyboard(path: string): void;
  takeKeyboardRequest(): void;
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

    keyboardRequest: null,
    requestKeyboard: (path) => set(({ activeFilePath }) => (path === activeFilePath ? { keyboardRequest: path } : {})),
    takeKeyboardRequest: () => set({ keyboardRequest: null }),
  };
};
