import { create } from "zustand";

/** The dialogs that only the menus open. */
export const useMenuDialogs = create<{ open: "export" | "shortcuts" | null }>()(() => ({ open: null }));
