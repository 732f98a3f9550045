/*
 * Holds whether the command palette is open and in which mode. Closing keeps the mode, but opening
 * without one goes back to commands.
 */
import type { CreateSlice } from "../create-slice";

export type PaletteMode = "commands" | "files";

export interface CommandPaletteSlice {
  paletteOpen: boolean;
  paletteMode: PaletteMode;
  openPalette(mode?: PaletteMode): void;
  closePalette(): void;
}

export const createCommandPaletteSlice: CreateSlice<CommandPaletteSlice> = (set) => ({
  paletteOpen: false,
  paletteMode: "commands",
  openPalette: (paletteMode = "commands") => set({ paletteOpen: true, paletteMode }),
  closePalette: () => set({ paletteOpen: false }),
});
