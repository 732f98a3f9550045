/*
 * Draws one tool result as a collapsible card. The header is built first, from the tool's id, its
 * outcome and a one-line note; the body then shows a picture for each path listed in the metadata,
 * followed by the answer. A chapter run found in the result changes both where the answer comes
 * from and how it is laid out.
 */
import { isFilledText, localFileAddress, recordOf, textsIn } from "@tessary/shared-contracts";
import { Badge } from "../../kit/badge";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { baseName } from "../../store/project/project-paths";
import { useAppStore } from "../../store/use-app-store";
import { hasFailed, toolIcon, toolLabel } from "../labels/tool-label";
import {
  chapterRunOf,
  chapterRunReasons,
  refusalText,
  type ToolResultView,
  toolIdOf,
  toolSummary,
} from "../labels/tool-summary";
import styles from "./card.module.css";
import { Collapsible } from "./collapsible";

interface AgentToolCardProps {
  result: ToolResultView;
  /** The command-line agent called it over the bridge. */
  bridge?: boolean;
}

/** One line for what a tool did; open, what it answered. */
export function AgentToolCard({ result, bridge }: AgentToolCardProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const toolId = toolIdOf(result);
  const run = chapterRunOf(result);
  const isFailure = hasFailed(result);
  // A chapter run without reasons falls back to the general stopped text if it failed and
  // otherwise to false, so the answer is not certain to be a string. That is why both uses below
  // test it with isFilledText.
  const answer = run ? chapterRunReasons(run, t) || (isFailure && t("agent.chapterStopped")) : refusalText(result, t);
  // The answer takes the summary's place only on failure; a failure with no filled answer still
  // shows the summary.
  const note = isFailure && isFilledText(answer) ? answer : toolSummary(result, t);
  const header = (
    <>
      <Icon name={toolIcon(toolId)} small />
      <span className={styles.name}>{toolLabel(toolId, t)}</span>
      {bridge && (
        <span title={t("agent.bridgeToolBadgeTitle")}>
          <Badge>{t("agent.bridgeToolBadge")}</Badge>
        </span>
      )}
      <span className={styles.note} data-outcome={isFailure ? "failed" : undefined} title={note}>
        {note}
      </span>
      <span className={styles.status} data-outcome={isFailure ? "failed" : undefined}>
        {isFailure ? "⚠" : "✓"}
      </span>
    </>
  );
  return (
    <Collapsible header={header} className={styles.card}>
      {textsIn(recordOf(result.metadata)?.paths).map((path) => (
        <img key={path} className={styles.picture} src={localFileAddress(path)} alt={baseName(path)} />
      ))}
      {isFilledText(answer) &&
        (run ? <p className={styles.output}>{answer}</p> : <pre className={styles.code}>{answer}</pre>)}
    </Collapsible>
  );
}
