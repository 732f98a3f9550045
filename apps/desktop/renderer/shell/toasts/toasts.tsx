/*
 * Draws the toast store's list with repeats folded into one. The store keeps every copy; folding
 * happens here at render, so dismissing has to cover the copies as well.
 */
import { Toast, ToastStack } from "../../kit/toast";
import { type Toast as ToastRecord, useToastStore } from "../../store/toasts";

/** The short messages at the foot of the window. What is said again while it still stands there shows once. */
export function Toasts() {
  const toasts = useToastStore((state) => state.toasts);
  // Keeps the last of equal toasts, in its own place: of A, B, A the first goes and B, A remain.
  const newest = toasts.filter((toast, at) => !toasts.slice(at + 1).some((later) => saysTheSame(later, toast)));
  const dismiss = (dismissed: ToastRecord) => {
    const { dismissToast } = useToastStore.getState();
    // Were only the visible one dismissed, an older copy of it would come up in its place.
    for (const toast of toasts) if (saysTheSame(toast, dismissed)) dismissToast(toast.id);
  };
  return (
    <ToastStack>
      {newest.map((toast) => {
        const { id, level, message, action } = toast;
        return (
          <Toast
            key={id}
            level={level}
            actionLabel={action?.label}
            onAction={() => {
              dismiss(toast);
              action?.onClick();
            }}
            onDismiss={() => dismiss(toast)}
          >
            {message}
          </Toast>
        );
      })}
    </ToastStack>
  );
}

const saysTheSame = (one: ToastRecord, other: ToastRecord): boolean =>
  one.message === other.message && one.level === other.level;
