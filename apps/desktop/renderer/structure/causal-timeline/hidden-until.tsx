import { useState } from "react";
import { createPortal } from "react-dom";
import { Field } from "../../kit/field";
import { TextInput } from "../../kit/text-input";
import { useI18n } from "../../locales/use-i18n";
import { onEnter } from "../../shell/keys";
import { useAppStore } from "../../store/use-app-store";
import { MenuBackdrop } from "../context-menu";
import { applyActions } from "../scene-graph-edit";
import styles from "./timeline-panel.module.css";

interface HiddenUntilInputProps {
  lineId: string;
  /** In the window. */
  x: number;
  y: number;
  onClose: () => void;
}

/** Asks from which point on the reader knows of a line. Only Enter takes the answer. */
export function HiddenUntilInput({ lineId, x, y, onClose }: HiddenUntilInputProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [text, setText] = useState("");
  const commit = () => {
    const target = text.trim();
    if (target)
      applyActions([{ op: "update_line", line: { id: lineId, visibility: { status: "hidden-until", target } } }]);
    onClose();
  };
  return createPortal(
    <>
      <MenuBackdrop onClose={onClose} />
      <div className={styles.hiddenUntil} style={{ left: x, top: y }}>
        <Field label={t("structure.ctx.visibilityTargetLabel")}>
          <TextInput
            ref={takeFocus}
            value={text}
            onValueChange={setText}
            placeholder={t("structure.ctx.visibilityTargetPlaceholder")}
            onKeyDown={onEnter(commit)}
          />
        </Field>
      </div>
    </>,
    document.body,
  );
}

const takeFocus = (field: HTMLInputElement | null) => field?.focus();
