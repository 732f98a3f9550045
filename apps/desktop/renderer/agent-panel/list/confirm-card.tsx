import { isRecord } from "@tessary/shared-contracts";
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { toolLabel } from "../labels/tool-label";
import styles from "./question-card.module.css";

/** The tool call that waits for the author's yes or no. */
export function AgentConfirmCard() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const sessionId = useAppStore((state) => state.agentSessionId);
  const confirm = useAppStore(({ pendingToolConfirmBySession: pending }) =>
    sessionId ? pending[sessionId] : undefined,
  );
  if (!sessionId || !confirm) return null;
  const { confirmPendingTool, rejectPendingTool } = useAppStore.getState();
  return (
    // biome-ignore lint/a11y/useSemanticElements: no group of form fields
    <section className={styles.question} role="group" aria-label={t("agent.confirm")}>
      <header>
        <Icon name="warning" />
        <span>
          {t("agent.confirm")}: <b>{toolLabel(confirm.name, t)}</b>
        </span>
      </header>
      <p>{inWords(confirm.input)}</p>
      <footer>
        <Button small primary onClick={() => void confirmPendingTool(sessionId)}>
          {t("agent.accept")}
        </Button>
        <Button small onClick={() => void rejectPendingTool(sessionId)}>
          {t("agent.reject")}
        </Button>
      </footer>
    </section>
  );
}

/** A skill's question with its choices, or what the tool would be given. The names of its parameters tell an author nothing. */
function inWords(input: unknown): string {
  if (typeof input === "string" || typeof input === "number") return String(input);
  if (Array.isArray(input)) return input.map((item) => `· ${inWords(item)}`).join("\n");
  return isRecord(input) ? Object.values(input).map(inWords).filter(Boolean).join("\n") : "";
}
