/*
 * Shows the side panel for the versions of the open project and decides which of its faces is
 * seen: no project, onboarding, loading, an unreadable history or the list of versions. For each
 * project path it creates one history store and the changes that work on it. Data comes in through
 * `refresh`, on mounting and after each "git:changed" event, and the actions of the forms, the
 * branch selection and the list go out through `changes`.
 */
import { useEffect, useState } from "react";
import { useStore } from "zustand";
import { Button } from "../kit/button";
import { EmptyState } from "../kit/empty-state";
import { IconButton } from "../kit/icon-button";
import { Notice } from "../kit/notice";
import { Select } from "../kit/select";
import { SidePanel } from "../kit/side-panel";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import { CommitList } from "./commit-list";
import styles from "./timeline-panel.module.css";
import { createVersionChanges } from "./version-changes";
import { BranchForm, SaveForm } from "./version-forms";
import { createVersionHistory, isUnreadable } from "./version-history";

/** The versions of the open project, and the ways back to them. */
export function TimelinePanel() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const path = useAppStore((state) => state.currentProject?.path);
  // The key makes another project a new component: the history, the changes and the half-filled
  // forms of the former path are dropped with the old one instead of being carried over.
  if (path) return <Timeline key={path} projectPath={path} t={t} />;
  return (
    <SidePanel aria-label={t("nav.timeline")}>
      <p className={styles.status}>{t("timeline.noProject")}</p>
    </SidePanel>
  );
}

function Timeline({ projectPath, t }: { projectPath: string; t: Lookup }) {
  // Created in the initialiser so that they last as long as the component. `createVersionChanges`
  // reads the project path once, when it is called, so both belong to the project that was open at
  // that moment.
  const [{ history, changes }] = useState(() => {
    const history = createVersionHistory(useAppStore, projectPath);
    return { history, changes: createVersionChanges(useAppStore, history) };
  });
  const known = useStore(history);
  const { isRepository, commits, branches, currentBranch, refresh } = known;
  const [isSwitching, setIsSwitching] = useState(false);
  const [isSaveOpen, setIsSaveOpen] = useState(false);
  // The version that a new branch is to start from; the branch form is open for as long as this is
  // set.
  const [branchStart, setBranchStart] = useState<string>();
  const [branchName, setBranchName] = useState("");

  useEffect(() => {
    // The first reading is asked for here, since the store starts out knowing nothing. What
    // `onToolEvent` returns is handed to React as the cleanup, which ends the listening when the
    // panel goes.
    void refresh();
    return useAppStore.desktop.onToolEvent((event) => {
      if (event.type === "git:changed") void refresh();
    });
  }, [refresh]);

  // `isRepository` is set before the commits are read, so there is a time when it is true and
  // `commits` is still undefined: that is the loading text. Undefined and false both lead to
  // onboarding. An empty array passes, and is judged further down by `isUnreadable`.
  if (!isRepository || !commits) {
    return (
      <SidePanel aria-label={t("nav.timeline")}>
        {isRepository ? (
          <p className={styles.status} role="status">
            {t("timeline.loading")}
          </p>
        ) : (
          <Onboarding t={t} enable={changes.enable} />
        )}
      </SidePanel>
    );
  }
  const switchTo = async (branch: string) => {
    if (branch === currentBranch) return;
    setIsSwitching(true);
    // Resolves after a refusal or a failure too, so the busy state always ends. The selection
    // shows `currentBranch` and not the branch that was picked, so it stays where it was until a
    // refresh has read the new one.
    await changes.switchBranch(branch);
    setIsSwitching(false);
  };
  const head = (
    <>
      <Select
        quiet
        className={styles.branch}
        aria-label={t("nav.timeline")}
        value={currentBranch}
        options={branches.map((branch) => ({
          value: branch,
          label: branch === "main" ? t("timeline.mainBranch") : branch,
        }))}
        busy={isSwitching}
        onValueChange={switchTo}
      />
      <IconButton
        icon="add"
        label={t("timeline.createNode")}
        aria-expanded={isSaveOpen}
        onClick={() => setIsSaveOpen((isOpen) => !isOpen)}
      />
    </>
  );
  return (
    <SidePanel aria-label={t("nav.timeline")} head={head}>
      {isSaveOpen && <SaveForm t={t} save={changes.save} onClose={() => setIsSaveOpen(false)} />}
      {branchStart && (
        <BranchForm
          t={t}
          name={branchName}
          onNameChange={setBranchName}
          create={(name) => changes.createBranch(name, branchStart)}
          onClose={() => setBranchStart(undefined)}
        />
      )}
      {isUnreadable(known) ? (
        <div className={styles.onboarding} role="alert">
          <EmptyState
            title={t("timeline.unreadable")}
            text={t("timeline.unreadableHint")}
            actions={<Button onClick={refresh}>{t("timeline.readAgain")}</Button>}
          />
        </div>
      ) : (
        <CommitList
          t={t}
          commits={commits}
          history={history}
          onRestore={changes.restoreVersion}
          onBranch={setBranchStart}
        />
      )}
    </SidePanel>
  );
}

/** Also stands while it is not known yet whether the project has versions, but shows only when that takes long. */
function Onboarding({ t, enable }: { t: Lookup; enable: () => Promise<boolean> }) {
  const [state, setState] = useState<"waiting" | "enabling" | "failed">("waiting");
  return (
    <div className={styles.onboarding}>
      <EmptyState
        title={t("timeline.initTitle")}
        text={t("timeline.initDescription")}
        actions={
          <Button
            primary
            icon="history"
            disabled={state === "enabling"}
            onClick={async () => {
              setState("enabling");
              // `enable` answers false instead of throwing, so "enabling" is left either way. When
              // it succeeds, its own refresh lets the panel replace this component.
              setState((await enable()) ? "waiting" : "failed");
            }}
          >
            {t(state === "enabling" ? "timeline.initializing" : "timeline.initButton")}
          </Button>
        }
      />
      {state === "failed" && (
        <Notice tone="danger" role="alert">
          {t("timeline.initFailed")}
        </Notice>
      )}
    </div>
  );
}
