import type { ReactNode } from "react";
import { Field } from "../kit/field";
import { IconButton } from "../kit/icon-button";
import { useI18n } from "../locales/use-i18n";
import { isProjectRunActive } from "../store/agent/run-records";
import { useAppStore } from "../store/use-app-store";
import styles from "./outline.module.css";

export const useIsOutlineLocked = (): boolean => useAppStore((state) => state.fieldMetadata.outline?.locked ?? false);

interface PolishedFieldProps {
  label: string;
  value: string;
  /** How the leader is told of it, where the label alone does not say which one it is. */
  fullName?: string;
  /** The control. */
  children: ReactNode;
}

/** A text that the leader can be asked to sharpen. */
export function PolishedField({ label, value, fullName: field = label, children }: PolishedFieldProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isLocked = useIsOutlineLocked();
  const isRunning = useAppStore(isProjectRunActive);
  const { sendAgentMessage } = useAppStore.getState();
  const request = value.trim() ? "outline.polishFieldMessage" : "outline.fillFieldMessage";
  return (
    <div className={styles.polished}>
      <Field label={label}>{children}</Field>
      <IconButton
        icon="auto_fix_high"
        label={t("common.labelled", { label: t("outline.aiPolish"), text: label })}
        tooltip={t(isLocked ? "outline.lockedAiHint" : "outline.aiPolish")}
        disabled={isLocked || isRunning}
        onClick={() => void sendAgentMessage(t(request, { field, value }))}
      />
    </div>
  );
}
