/*
 * Connects the question held in the confirm store to the kit's dialog. While `confirmOptions` is
 * set the dialog is drawn; either answer goes to `resolveConfirm`, which settles the waiting
 * promise and clears the options, and that takes the dialog away.
 */
import { ConfirmDialog as Question } from "../../kit/confirm-dialog";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { useConfirmStore } from "./request-confirm";

/** Shows the question of `requestConfirm`. */
export function ConfirmDialog() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const options = useConfirmStore((state) => state.confirmOptions);
  const resolveConfirm = useConfirmStore((state) => state.resolveConfirm);
  // The options alone decide whether it is shown; `confirmOpen` is not consulted.
  if (!options) return null;
  return (
    <Question
      open
      title={options.title}
      description={options.message}
      confirmLabel={options.confirmLabel ?? t("common.confirm")}
      cancelLabel={options.cancelLabel ?? t("common.cancel")}
      danger={options.variant === "danger"}
      onConfirm={() => resolveConfirm(true)}
      onCancel={() => resolveConfirm(false)}
    />
  );
}
