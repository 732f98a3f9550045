/*
 * Collects the notes for another lap and sends them off. They are held in the store by session, so
 * the ready-made reasons and the text area write to the same place. Whether the panel is open is
 * decided by the parent.
 */
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { TextArea } from "../../kit/text-area";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import styles from "./final-review.module.css";

interface RedoPanelProps {
  sessionId: string;
  isOpen: boolean;
  onClose: () => void;
  inFlight: boolean;
  t: Lookup;
}

/**
 * Translation keys, reason1 to reason4, which also serve as React keys for the buttons.
 */
const REASONS = [1, 2, 3, 4].map((number) => `writing.review.final.reason${number}`);

/** What the next lap is to do better. The notes outlast the panel, and a lap that fails, until they are cancelled. */
export function RedoPanel({ sessionId, isOpen, onClose, inFlight, t }: RedoPanelProps) {
  const notes = useAppStore((state) => state.redoNotesBySession[sessionId] ?? "");
  const setNotes = (notes: string) => useAppStore.getState().setRedoNotes(sessionId, notes);
  // Comes after the store hook, since hooks must run whether or not the panel is open.
  if (!isOpen) return null;
  // Trimmed once for three uses: whether anything is written, what a reason is appended to, and
  // what is sent. Notes of "a " plus a reason become "a；" and the reason; blank notes become the
  // reason alone.
  const written = notes.trim();
  return (
    <section className={styles.overlay} aria-label={t("writing.review.final.redoPanelTitle")}>
      <header>
        <h3>{t("writing.review.final.redoPanelTitle")}</h3>
        <Badge tone="warning">{t("writing.review.final.required")}</Badge>
      </header>
      <div className={styles.reasons}>
        {REASONS.map((key) => (
          <Button
            key={key}
            small
            disabled={inFlight}
            onClick={() => setNotes(written ? `${written}；${t(key)}` : t(key))}
          >
            {t(key)}
          </Button>
        ))}
      </div>
      <TextArea
        rows={3}
        aria-label={t("writing.review.final.redoPanelTitle")}
        value={notes}
        onValueChange={setNotes}
        placeholder={t("writing.review.final.redoPlaceholder")}
        disabled={inFlight}
      />
      <footer>
        <p data-required={!written || undefined}>
          {t(written ? "writing.review.final.redoHint" : "writing.review.final.redoRequiredHint")}
        </p>
        <Button
          onClick={() => {
            onClose();
            // Cancelling is what discards the notes; submitting leaves them in the store.
            setNotes("");
          }}
        >
          {t("agent.cancel")}
        </Button>
        <Button
          disabled={inFlight || !written}
          onClick={() => {
            // Closes at once instead of waiting for the redo to answer.
            onClose();
            void useAppStore.getState().reviewRedo(written, sessionId);
          }}
        >
          {t("writing.review.final.redoSubmit")}
        </Button>
      </footer>
    </section>
  );
}
