import { create } from "zustand";

export interface ConfirmOptions {
  title: string;
  message: string;
  /** "Confirm" when it is left out. */
  confirmLabel?: string;
  /** "Cancel" when it is left out. */
  cancelLabel?: string;
  /** Confirming destroys something. */
  variant?: "danger";
}

export interface ConfirmStore {
  confirmOpen: boolean;
  confirmOptions: ConfirmOptions | null;
  confirmResolve: ((value: boolean) => void) | null;
  /** Asks the author. A question that is still on screen gives way, and counts as declined. */
  requestConfirm(options: ConfirmOptions): Promise<boolean>;
  resolveConfirm(value: boolean): void;
}

export const useConfirmStore = create<ConfirmStore>()((set, get) => ({
  confirmOpen: false,
  confirmOptions: null,
  confirmResolve: null,
  requestConfirm(confirmOptions) {
    get().confirmResolve?.(false);
    return new Promise((confirmResolve) => set({ confirmOpen: true, confirmOptions, confirmResolve }));
  },
  resolveConfirm(value) {
    get().confirmResolve?.(value);
    set({ confirmOpen: false, confirmOptions: null, confirmResolve: null });
  },
}));

export const requestConfirm = (options: ConfirmOptions): Promise<boolean> =>
  useConfirmStore.getState().requestConfirm(options);
