/*
 * Puts together the settings page for model providers: command-line sections on top, then the list
 * of providers beside the editor, and a dialog before a deletion. State and actions come from one
 * library hook, and the components here only pass them on. Choosing or adding a provider changes
 * the library, whose editor mode and draft then decide what is drawn.
 */
import { Button } from "../../kit/button";
import { EmptyState } from "../../kit/empty-state";
import type { Lookup } from "../../locales/translate";
import { DeleteConfirmDialog } from "../../shell/dialogs/delete-confirm-dialog";
import { useAgyBridgeStore } from "../../store/agent/bridge-consent-store";
import { useAppStore } from "../../store/use-app-store";
import { AgyBridgeSection } from "../command-line-agent/bridge-section";
import { AgyProbeSection } from "../command-line-agent/probe-section";
import { AgyTextAgentSection } from "../command-line-agent/text-agent-section";
import { SettingsHeader } from "../controls/settings-header";
import styles from "./model-page.module.css";
import { ProfileEditor } from "./profile-editor";
import { ProfileList } from "./profile-list";
import { type ModelLibrary, useModelLibrary } from "./use-model-library";

/** The providers whose models write the novel. Which model does what is chosen on the page for agents. */
export function ModelSettingsPage({ t }: { t: Lookup }) {
  const library = useModelLibrary(useAppStore, t);
  const { keys, pendingDelete } = library;
  // The large empty state needs both no providers and an idle editor. Once the editor leaves idle,
  // the list and the form appear, so a first provider can be filled in while keys is still empty.
  // The dialog hangs on pendingDelete alone, and a provider without a name gets no description, as
  // the sentence would have a gap.
  return (
    <>
      <SettingsHeader
        title={t("settings.modelConfig")}
        subtitle={t("settings.modelSubtitle")}
        actions={
          <Button icon="add" onClick={library.startNewKey}>
            {t("settings.addModel")}
          </Button>
        }
      />
      <CommandLineSections keys={keys} t={t} />
      {keys.length === 0 && library.editorMode === "idle" ? (
        <EmptyState
          title={t("settings.emptyTitle")}
          text={t("settings.emptyHint")}
          actions={
            <Button primary onClick={library.startNewKey}>
              {t("settings.emptyAction")}
            </Button>
          }
        />
      ) : (
        <div className={styles.library}>
          <ProfileList
            keys={keys}
            currentId={library.draft.id}
            onSelect={library.selectKey}
            onAdd={library.startNewKey}
            t={t}
          />
          {library.editorMode === "idle" ? (
            <EmptyState title={t("settings.selectProfileHint")} />
          ) : (
            <ProfileEditor {...editorProps(library)} t={t} />
          )}
        </div>
      )}
      {pendingDelete && (
        <DeleteConfirmDialog
          open
          title={t("settings.deleteConfirmTitle")}
          description={pendingDelete.name && t("settings.deleteConfirmDesc", { name: pendingDelete.name })}
          confirmLabel={t("settings.deleteConfirmAction")}
          cancelLabel={t("projects.cancel")}
          onConfirm={() => void library.confirmDelete()}
          onCancel={library.cancelDelete}
        />
      )}
    </>
  );
}

/**
 * Gives the editor its props under the names it knows. Actions that return a promise are wrapped
 * so that the editor gets nothing to wait for.
 */
function editorProps(library: ModelLibrary) {
  const { draft, requestDelete } = library;
  // Taken out as a constant so that the check for undefined below still holds for the type inside
  // the arrow function.
  const { id } = draft;
  return {
    draft,
    dirty: library.dirty,
    onChange: library.updateDraft,
    onUpdateModelEntry: library.updateModelEntry,
    onRemoveModelEntry: library.removeModelEntry,
    onApply: () => void library.applyDraft(),
    onDelete: id === undefined ? undefined : () => requestDelete(id),
    refreshing: library.refreshing,
    refreshError: library.refreshError,
    // The editor follows a refresh through refreshing and refreshError, not through the result of
    // this call.
    onRefreshModels: () => void library.refreshModels(),
    notice: library.notice,
    onDismissNotice: library.dismissNotice,
    cliLoginHint: library.cliLoginHint,
  };
}

/** Only for authors who use the command-line agent, or once allowed it to use the writing tools. */
function CommandLineSections({ keys, t }: { keys: ModelLibrary["keys"]; t: Lookup }) {
  // Selects the state alone, so other changes in the bridge store do not redraw this component. It
  // is undefined as long as there is no status.
  const bridge = useAgyBridgeStore((state) => state.status?.state);
  const cliKeys = keys.filter(({ protocol }) => protocol === "antigravity-cli");
  // The bridge section also shows without a command-line provider when its state is known and is
  // not "missing-consent". The probe and the text agent need at least one such provider.
  return (
    <>
      {(cliKeys.length > 0 || (bridge && bridge !== "missing-consent")) && <AgyBridgeSection t={t} />}
      {cliKeys.length > 0 && (
        <>
          <AgyProbeSection cliKeys={cliKeys} t={t} />
          <AgyTextAgentSection t={t} />
        </>
      )}
    </>
  );
}
