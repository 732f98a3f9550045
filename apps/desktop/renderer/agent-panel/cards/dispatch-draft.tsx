/*
 * Shows what a dispatched tool call reported, in a collapsible card that starts open. The tool id
 * picks the icon and label, a badge is added when the result is marked ok and its tool has one,
 * and the output is turned from Markdown into HTML for the body. A story planner's card also gets
 * a button that leads to the outline page.
 */
import { isFilledText } from "@tessary/shared-contracts";
import { useMemo } from "react";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { MarkdownBlock } from "../../markdown/markdown-block";
import { renderMarkdown } from "../../markdown/render-markdown";
import { useAppStore } from "../../store/use-app-store";
import { toolIcon, toolLabel } from "../labels/tool-label";
import { type ToolResultView, toolIdOf } from "../labels/tool-summary";
import styles from "./card.module.css";
import { Collapsible } from "./collapsible";
import { dispatchDraftBadgeKey } from "./result-contents";

/** The report of a planner or researcher that the leader sent out. */
export function DispatchDraftCard({ result }: { result: ToolResultView }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const setActivePage = useAppStore((state) => state.setActivePage);
  const toolId = toolIdOf(result);
  const badge = dispatchDraftBadgeKey(result);
  // Output that is not filled text becomes an empty string, so renderMarkdown is handed a string
  // either way.
  const output = isFilledText(result.output) ? result.output : "";
  // Depends on the text alone, so a change of language does not render the Markdown again.
  const html = useMemo(() => renderMarkdown(output), [output]);
  const header = (
    <>
      <Icon name={toolIcon(toolId)} small />
      <span className={styles.name}>{toolLabel(toolId, t)}</span>
      {badge && <Badge>{t(badge)}</Badge>}
    </>
  );
  return (
    <Collapsible header={header} defaultOpen className={styles.card}>
      <MarkdownBlock html={html} />
      {toolId === "dispatch_story_planner" && (
        <Button small quiet onClick={() => setActivePage("outline")}>
          {t("agent.patchGoToOutline")}
        </Button>
      )}
    </Collapsible>
  );
}
