/*
 * Draws proposed changes to setting documents and to the author profile as cards with a read-only
 * diff. Two cards turn their own kind of patch into the title, file name and texts of one shared
 * frame. They serve both a patch that waits and one that is settled: answers passed in appear
 * below the diff, and without them the header shows the outcome. The answer buttons act through
 * the store, by session id and proposal id.
 */
import { leadingFrontmatterBlock, stripChapterFrontmatter } from "@tessary/shared-contracts";
import { type ReactNode, useState } from "react";
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import { useI18n } from "../../locales/use-i18n";
import { isProjectRunActive } from "../../store/agent/run-records";
import { useAppStore } from "../../store/use-app-store";
import { toolIcon, toolLabel } from "../labels/tool-label";
import type { DocumentProposal } from "../records";
import styles from "./card.module.css";
import { type CardOutcome, OutcomeMark } from "./card-outcome";
import type { AuthorProfilePatch, SettingMdPatch } from "./result-contents";
import { SideBySideDiff } from "./side-by-side-diff";

interface PatchCardProps<Patch> {
  patch: Patch;
  outcome: CardOutcome;
  /** While it waits. */
  answers?: ReactNode;
}

/** A change of a setting document. */
export function SettingMdPatchCard({ patch, ...rest }: PatchCardProps<SettingMdPatch>) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { settingId, summary, before, after } = patch;
  // The summary is cut at its first " · ", so "settings/hero.md · 2 changes" gives
  // "settings/hero.md". Without a summary the name is built from the setting's id.
  const [file] = (summary ?? `settings/${settingId}.md`).split(" · ");
  return (
    <PatchCard
      {...rest}
      toolId="setting_md_update"
      title={`${toolLabel("setting_md_update", t)} · ${settingId}`}
      fileName={file ?? ""}
      {...withoutFrontMatter({ before, after })}
    />
  );
}

/** What the program notes at the head of a document is shown only where it changes. */
function withoutFrontMatter({ before, after }: Pick<SettingMdPatch, "before" | "after">) {
  // A document that was empty before, or whose front matter differs, is shown whole. The block is
  // cut from both sides or from neither, since cutting one side alone would show up in the diff as
  // a change.
  if (before !== "" && leadingFrontmatterBlock(before) !== leadingFrontmatterBlock(after)) return { before, after };
  // Trimming the start removes blank lines left behind by the cut, so both texts begin at their
  // first real line.
  const textOf = (document: string) => stripChapterFrontmatter(document).trimStart();
  return { before: textOf(before), after: textOf(after) };
}

/** A note about the author, kept for all projects. */
export function AuthorProfilePatchCard({ patch, ...rest }: PatchCardProps<AuthorProfilePatch>) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const { note, before, after } = patch;
  return (
    <PatchCard
      {...rest}
      toolId="author_profile_update"
      title={t("agent.authorProfile.cardTitle")}
      fileName={t("agent.authorProfile.fileName")}
      before={before}
      after={after}
    >
      <p className={styles.output}>
        <b>{t("agent.authorProfile.noteLabel")}</b>
        {note}
      </p>
    </PatchCard>
  );
}

/** One that waits, with the buttons that answer it. */
export function WaitingPatchCard({ sessionId, proposal }: { sessionId: string; proposal: DocumentProposal }) {
  // The frame hides the outcome mark as long as it has answers, so the "waiting" passed below is
  // not displayed.
  const answers = <Answers sessionId={sessionId} id={proposal.id} />;
  return proposal.kind === "setting" ? (
    <SettingMdPatchCard patch={proposal} outcome="waiting" answers={answers} />
  ) : (
    <AuthorProfilePatchCard patch={proposal} outcome="waiting" answers={answers} />
  );
}

function Answers({ sessionId, id }: { sessionId: string; id: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // An active run blocks accepting but not rejecting.
  const isRunning = useAppStore(isProjectRunActive);
  const [isBusy, setBusy] = useState(false);
  // Read without a subscription, as actions are needed when a button is pressed and not for
  // drawing.
  const { acceptDiff, rejectDiff } = useAppStore.getState();
  // Busy until the store is done with the change. Reject is disabled for that time, so the
  // opposite answer cannot be sent while the first is still being carried out.
  const accept = async () => {
    setBusy(true);
    await acceptDiff(sessionId, id);
    setBusy(false);
  };
  return (
    <div className={styles.answers}>
      <Button small busy={isBusy} disabled={isRunning} onClick={() => void accept()}>
        {t("agent.accept")}
      </Button>
      <Button small disabled={isBusy} onClick={() => void rejectDiff(sessionId, id)}>
        {t("agent.reject")}
      </Button>
    </div>
  );
}

interface PatchProps {
  toolId: string;
  title: string;
  fileName: string;
  before: string;
  after: string;
  outcome: CardOutcome;
  answers?: ReactNode;
  children?: ReactNode;
}

function PatchCard({ toolId, title, fileName, before, after, outcome, answers, children }: PatchProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  return (
    <section className={styles.card}>
      <header className={styles.head}>
        <Icon name={toolIcon(toolId)} small />
        <span className={styles.name} title={title}>
          {title}
        </span>
        {!answers && <OutcomeMark outcome={outcome} t={t} />}
      </header>
      <div className={styles.content}>
        {children}
        <SideBySideDiff startsUnified readonly fileName={fileName} oldContent={before} newContent={after} />
        {answers}
      </div>
    </section>
  );
}
