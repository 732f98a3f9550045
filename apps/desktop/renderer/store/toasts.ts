import { create } from "zustand";
import { randomLetters } from "./random-letters";

export type ToastLevel = "success" | "info" | "warning" | "error";

export interface ToastAction {
  label: string;
  onClick(): void;
}

export interface Toast {
  id: string;
  message: string;
  level: ToastLevel;
  /** Milliseconds until it goes by itself. */
  duration: number;
  action?: ToastAction;
}

export interface ToastStore {
  /** Oldest first. */
  toasts: Toast[];
  showToast(message: string, level?: ToastLevel, duration?: number, action?: ToastAction): void;
  dismissToast(id: string): void;
}

const MAX_TOASTS = 3;

export const DEFAULT_DURATIONS: Record<ToastLevel, number> = { success: 2000, info: 3000, warning: 4000, error: 5000 };

/** Apart from the application store, so that code outside its actions can tell the author something. */
export const useToastStore = create<ToastStore>()((set, get) => ({
  toasts: [],
  showToast(message, level = "info", duration = DEFAULT_DURATIONS[level], action) {
    const id = `${Date.now()}-${randomLetters(4)}`;
    const toast: Toast = { id, message, level, duration, ...(action && { action }) };
    set(({ toasts }) => ({ toasts: [...withRoomForOne(toasts), toast] }));
    setTimeout(() => get().dismissToast(id), duration);
  },
  dismissToast(id) {
    set((state) =>
      state.toasts.some((toast) => toast.id === id)
        ? { toasts: state.toasts.filter((toast) => toast.id !== id) }
        : state,
    );
  },
}));

/** The oldest goes first, but what offers the author something stays: the offer is not made again. */
function withRoomForOne(toasts: Toast[]): Toast[] {
  if (toasts.length < MAX_TOASTS) return toasts;
  const least = toasts.findIndex(({ action }) => !action);
  return toasts.toSpliced(Math.max(0, least), 1);
}
