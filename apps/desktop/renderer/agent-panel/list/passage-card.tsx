/*
 * Lets the author choose among the candidate places for a rewritten passage, or give the choice
 * up. The pending request is kept in the store by session, so the card follows the conversation in
 * view and draws nothing when that has no request. A choice goes back to the store as session,
 * diff id and the candidate's position in the list, so the list must be shown in the order it was
 * stored.
 */
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import styles from "./question-card.module.css";

/** Where a rewritten passage belongs, when its old text stands in several places or in none. */
export function AgentPassageResolveCard() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const sessionId = useAppStore((state) => state.agentSessionId);
  const resolve = useAppStore(({ pendingPassageResolveBySession: pending }) =>
    sessionId ? pending[sessionId] : undefined,
  );
  // Stands below the hooks because React needs the same hooks in the same order on every render,
  // with or without a request.
  if (!sessionId || !resolve) return null;
  const { diffId, reason, candidates } = resolve;
  const { resolvePassageAt, cancelPassageResolve } = useAppStore.getState();
  const question = reason === "ambiguous" ? "agent.relocateAmbiguous" : "agent.relocateNotFound";
  // An empty list outweighs the reason: even an "ambiguous" request then reads as having no
  // candidates, and only the cancel button is left.
  const title = t(candidates.length === 0 ? "agent.noCandidates" : question);
  return (
    // biome-ignore lint/a11y/useSemanticElements: no group of form fields
    <section className={styles.question} role="group" aria-label={title}>
      <header>
        <Icon name="my_location" />
        <span>{title}</span>
      </header>
      {candidates.length > 0 && (
        <ul className={styles.places}>
          {candidates.map(({ from, to, excerpt }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the places keep their order
            <li key={`${from}-${to}-${at}`}>
              <span>{excerpt}</span>
              <Button small onClick={() => void resolvePassageAt(sessionId, diffId, at)}>
                {t("agent.useThisLocation")}
              </Button>
            </li>
          ))}
        </ul>
      )}
      <footer>
        <Button small onClick={() => cancelPassageResolve(sessionId)}>
          {t("agent.cancel")}
        </Button>
      </footer>
    </section>
  );
}
