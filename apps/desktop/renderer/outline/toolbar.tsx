/*
 * Draws the row of lock, undo and redo buttons for the outline, with a note on its stored version
 * and where the last change came from. What it shows is read from the store's metadata of the
 * outline, and the buttons call actions of the store. Each click goes through `afterFlush`, so
 * that text which the page still holds back is stored before the step runs.
 */
import { memo } from "react";
import { Badge } from "../kit/badge";
import { Button } from "../kit/button";
import { IconButton } from "../kit/icon-button";
import { Tooltip } from "../kit/tooltip";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./outline.module.css";

const SOURCE_LABEL_KEYS: Readonly<Record<string, string>> = {
  user: "creative.field.sourceUser",
  agent: "creative.field.sourceAgent",
  imported: "creative.field.sourceImported",
  sync: "creative.field.sourceSync",
};

/** `flush` stores what was just typed: each of these steps goes by what is stored. */
export const Toolbar = memo(function Toolbar({ flush }: { flush: () => void }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const metadata = useAppStore((state) => state.fieldMetadata.outline);
  const canUndo = useAppStore((state) => state.canUndoField());
  const canRedo = useAppStore((state) => state.canRedoField());
  // Without metadata, or at version 0, neither the stale badge nor the version note is drawn.
  const isWritten = metadata !== undefined && metadata.version > 0;
  const isLocked = metadata?.locked ?? false;
  const lockLabel = t(isLocked ? "creative.field.unlock" : "creative.field.lock");
  const { toggleFieldLock, undoField, redoField } = useAppStore.getState();

  // The order matters: if an undo ran first, the flush after it would store the typed text on top
  // of the outline that was just brought back.
  const afterFlush = (step: () => void) => () => {
    flush();
    step();
  };
  return (
    <div className={styles.toolbar}>
      <Tooltip label={lockLabel} placement="bottom">
        <Button
          quiet
          small
          icon={isLocked ? "lock" : "lock_open"}
          aria-label={lockLabel}
          aria-pressed={isLocked}
          onClick={afterFlush(() => toggleFieldLock("outline"))}
        >
          {t(isLocked ? "creative.field.locked" : "creative.field.unlocked")}
        </Button>
      </Tooltip>
      <IconButton icon="undo" label={t("creative.field.undo")} disabled={!canUndo} onClick={afterFlush(undoField)} />
      <IconButton icon="redo" label={t("creative.field.redo")} disabled={!canRedo} onClick={afterFlush(redoField)} />
      {isWritten && metadata.stale && (
        <Badge tone="warning" icon="warning">
          {t("creative.field.stale")}
        </Badge>
      )}
      {isWritten && (
        <span className={styles.version}>
          {t("creative.field.version", { v: metadata.version })}
          {" · "}
          {t("creative.field.lastModified", {
            source: t(SOURCE_LABEL_KEYS[metadata.source] ?? "creative.field.sourceUser"),
          })}
        </span>
      )}
    </div>
  );
});
