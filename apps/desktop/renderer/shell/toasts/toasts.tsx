import { Toast, ToastStack } from "../../kit/toast";
import { useToastStore } from "../../store/toasts";

/** The short messages at the foot of the window. */
export function Toasts() {
  const toasts = useToastStore((state) => state.toasts);
  const dismissToast = useToastStore((state) => state.dismissToast);
  return (
    <ToastStack>
      {toasts.map(({ id, level, message, action }) => (
        <Toast
          key={id}
          level={level}
          actionLabel={action?.label}
          onAction={() => {
            dismissToast(id);
            action?.onClick();
          }}
          onDismiss={() => dismissToast(id)}
        >
          {message}
        </Toast>
      ))}
    </ToastStack>
  );
}
