/*
 * Lets the author describe a change to a selected passage, has the wish compiled into an intent,
 * and asks for confirmation before the redo starts. Selection, wish, error and intent come from
 * the store by session, so this component keeps no state of its own. The three blocks depend on
 * separate conditions and can stand on the page together.
 */
import { Button } from "../../kit/button";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { PassageWish } from "./passage-wish";
import card from "./review-card.module.css";
import { RevisionIntentConfirmCard } from "./revision-intent-card";
import { compileWish, useReviewState } from "./use-review-state";

interface PassageRevisionProps {
  sessionId: string;
  draft: string;
  /**
   * When empty, the key is left out of the compile request altogether instead of being sent as an
   * empty string.
   */
  chapterContext: string;
  t: Lookup;
}

/** One passage of the draft is to be rewritten: the author's wish, then what was understood of it. */
export function PassageRevision({ sessionId, draft, chapterContext, t }: PassageRevisionProps) {
  // Only the wish depends on a selection. A compile error or a compiled intent stays visible after
  // the selection is cleared, and the intent leaves through its own card.
  const { selection, instruction, compiledIntent, compileError, inFlight } = useReviewState(sessionId);
  const { setReviewSelection, setPassageWish, confirmRedoWithIntent, clearCompiledIntent } = useAppStore.getState();
  return (
    <>
      {selection?.text && (
        <PassageWish
          title={t("agent.selectionHint")}
          passage={selection.text}
          instruction={instruction}
          onInstructionChange={(wish) => setPassageWish(sessionId, wish)}
          placeholder={t("agent.instructionInputPlaceholder")}
          disabled={inFlight}
        >
          <footer>
            <Button
              small
              disabled={inFlight || !instruction.trim()}
              onClick={() =>
                compileWish(sessionId, {
                  instruction,
                  draftText: draft,
                  ...(chapterContext && { chapterContext }),
                })
              }
            >
              {t("agent.compileIntent")}
            </Button>
            <Button small quiet disabled={inFlight} onClick={() => setReviewSelection(sessionId, null)}>
              {t("agent.clearSelection")}
            </Button>
          </footer>
        </PassageWish>
      )}
      {compileError !== undefined && (
        <p className={card.error} role="alert">
          {t("agent.intentCompileFailed", { error: compileError })}
        </p>
      )}
      {compiledIntent && (
        <RevisionIntentConfirmCard
          compiledIntent={compiledIntent}
          inFlight={inFlight}
          onConfirm={(intent) => void confirmRedoWithIntent(intent, sessionId)}
          onCancel={() => clearCompiledIntent(sessionId)}
        />
      )}
    </>
  );
}
