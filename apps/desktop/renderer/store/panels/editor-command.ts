import type { CreateSlice } from "../create-slice";

export type FindMode = "find" | "replace";

export interface EditorCommandSlice {
  /** The open editor shows its find bar for each new record: the number makes the same wish, uttered twice, two records. */
  findRequest: { nonce: number; mode: FindMode } | null;
  requestFind(mode: FindMode): void;
}

export const createEditorCommandSlice: CreateSlice<EditorCommandSlice> = (set) => ({
  findRequest: null,
  requestFind: (mode) => set(({ findRequest }) => ({ findRequest: { nonce: (findRequest?.nonce ?? 0) + 1, mode } })),
});
