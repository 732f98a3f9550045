import { errorMessage, isFilledText } from "@tessary/shared-contracts";
import { type ReactNode, useState } from "react";
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { isProjectRunActive } from "../../store/agent/run-records";
import type { PatchOutcome } from "../../store/patch-outcomes/kept-outcomes";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { toolLabel, toolPresentation } from "../labels/tool-label";
import { type ToolResultView, toolIdOf } from "../labels/tool-summary";
import styles from "./card.module.css";
import { authorProfilePatchCardKey, settingMdPatchCardKey } from "./patch-outcome";
import { extractAuthorProfilePatch, extractSettingMdPatch } from "./result-contents";
import { SideBySideDiff } from "./side-by-side-diff";

/** A change of a setting document: the main process applies it to what the document holds when it is accepted. */
export function SettingMdPatchCard({ result }: { result: ToolResultView }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const outcomes = useAppStore((state) => state.resolvedSettingMdPatches);
  const patch = extractSettingMdPatch(result.metadata);
  if (!patch) return null;
  const { settingId, actions, summary, before, after } = patch;
  const key = settingMdPatchCardKey(result, patch);
  return (
    <PatchCard
      result={result}
      title={`${toolLabel(toolIdOf(result), t)} · ${settingId}`}
      note={summary}
      fileName={summary ?? `settings/${settingId}.md`}
      before={before}
      after={after}
      outcome={outcomes[key]}
      failureKey="agent.settingMd.reapplyFailed"
      onResolve={(outcome) => useAppStore.getState().resolveSettingMdPatch(key, outcome)}
      onAccept={async () => {
        const projectPath = useAppStore.getState().currentProject?.path;
        return projectPath ? useAppStore.desktop.acceptSettingMdPatch({ projectPath, settingId, actions }) : undefined;
      }}
    />
  );
}

/** A note about the author, kept for all projects. */
export function AuthorProfilePatchCard({ result }: { result: ToolResultView }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const outcomes = useAppStore((state) => state.resolvedAuthorProfilePatches);
  const patch = extractAuthorProfilePatch(result.metadata);
  if (!patch) return null;
  const { note, filePath, before, after } = patch;
  const key = authorProfilePatchCardKey(result, patch);
  return (
    <PatchCard
      result={result}
      title={t("agent.authorProfile.cardTitle")}
      fileName={filePath ?? t("agent.authorProfile.fileName")}
      before={before}
      after={after}
      outcome={outcomes[key]}
      failureKey="agent.authorProfile.applyFailed"
      onResolve={(outcome) => useAppStore.getState().resolveAuthorProfilePatch(key, outcome)}
      onAccept={() => useAppStore.desktop.applyAuthorProfileNote({ note })}
    >
      <p className={styles.output}>
        <b>{t("agent.authorProfile.noteLabel")}</b>
        {note}
      </p>
    </PatchCard>
  );
}

interface PatchCardProps {
  result: ToolResultView;
  title: string;
  /** In the header while the patch waits. */
  note?: string;
  fileName: string;
  before: string;
  after: string;
  /** None while the patch waits. */
  outcome: PatchOutcome | undefined;
  failureKey: string;
  onResolve: (outcome: PatchOutcome) => void;
  /** No answer: there was nothing to apply it to. */
  onAccept: () => Promise<{ ok: true } | { ok: false; reason?: string } | undefined>;
  children?: ReactNode;
}

function PatchCard(props: PatchCardProps) {
  const { result, title, note, fileName, before, after, outcome, failureKey, onResolve, onAccept, children } = props;
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isRunning = useAppStore(isProjectRunActive);
  const [isBusy, setBusy] = useState(false);

  const accept = async () => {
    setBusy(true);
    const answer = await onAccept().catch((error) => ({ ok: false as const, reason: errorMessage(error) }));
    setBusy(false);
    if (answer?.ok) onResolve("applied");
    else if (answer) {
      useToastStore.getState().showToast(t(failureKey, { reason: answer.reason ?? "unknown" }), "error");
    }
  };
  const status = outcome && (outcome === "applied" ? `✓ ${t("agent.applied")}` : `✕ ${t("agent.discarded")}`);
  return (
    <section className={styles.card}>
      <header className={styles.head}>
        <Icon name={toolPresentation(toolIdOf(result)).icon} small />
        <span className={styles.name} title={title}>
          {title}
        </span>
        {status ? (
          <span className={styles.status} data-outcome={outcome}>
            {status}
          </span>
        ) : (
          <span className={styles.note} title={note}>
            {note}
          </span>
        )}
      </header>
      <div className={styles.content}>
        {children}
        <SideBySideDiff readonly fileName={fileName} oldContent={before} newContent={after} />
        {!outcome && (
          <div className={styles.answers}>
            <Button small busy={isBusy} disabled={isRunning} onClick={() => void accept()}>
              {t("agent.accept")}
            </Button>
            <Button small disabled={isBusy} onClick={() => onResolve("rejected")}>
              {t("agent.reject")}
            </Button>
          </div>
        )}
        {isFilledText(result.output) && <p className={styles.output}>{result.output}</p>}
      </div>
    </section>
  );
}
