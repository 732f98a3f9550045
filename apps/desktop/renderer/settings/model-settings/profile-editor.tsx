/*
 * Draws the form for one provider: name and protocol, address and key or the executable, headers,
 * advanced settings, models and the footer. The draft belongs to the parent, and each part sends
 * up just the fields it changes. Local state covers only what is on view, such as an open fold or
 * a key shown in plain text. The protocol decides which parts appear, and the footer decides
 * whether the draft can be applied.
 */
import { errorMessage, modelProtocolSchema } from "@tessary/shared-contracts";
import { useEffect, useRef, useState } from "react";
import { Button } from "../../kit/button";
import { Checkbox } from "../../kit/checkbox";
import { Field } from "../../kit/field";
import { Fold } from "../../kit/fold";
import { FormGrid, wholeLine } from "../../kit/form";
import { IconButton } from "../../kit/icon-button";
import { Select } from "../../kit/select";
import { TextInput } from "../../kit/text-input";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { AgyTosRiskNote } from "../command-line-agent/agy-tos-risk-note";
import { SettingsBanner } from "../controls/settings-banner";
import { SettingsHeader } from "../controls/settings-header";
import { protocolLabel } from "../protocol-label";
import { HeaderRows } from "./header-rows";
import type { KeyDraft, ModelEntryDraft } from "./key-draft";
import { ModelRows } from "./model-rows";
import styles from "./profile-editor.module.css";

export interface ProfileEditorProps {
  draft: KeyDraft;
  /**
   * Colours the apply button, shows the hint about unapplied changes, and is one of the conditions
   * for applying.
   */
  dirty: boolean;
  /**
   * Gets only the changed fields, so the receiver has to lay them over the draft and keep the
   * rest.
   */
  onChange: (fields: Partial<KeyDraft>) => void;
  /** `index` is the place in the draft, whatever the order on the page. */
  onUpdateModelEntry: (index: number, fields: Partial<ModelEntryDraft>) => void;
  /**
   * Takes a place in the draft too, not the place of the row on the page.
   */
  onRemoveModelEntry: (index: number) => void;
  onApply: () => void;
  /** Missing for a provider that was never applied. */
  onDelete?: () => void;
  /**
   * Keeps the refresh button busy.
   */
  refreshing: boolean;
  /**
   * Null when there is nothing to report. A new text also scrolls the title into view; the same
   * text again, with no null between, does not.
   */
  refreshError: string | null;
  onRefreshModels: () => void;
  notice: string | null;
  onDismissNotice: () => void;
  /** The command-line agent is not logged in. */
  cliLoginHint: boolean;
  t: Lookup;
}

export function ProfileEditor(props: ProfileEditorProps) {
  const { draft, refreshError, notice, onDismissNotice, t } = props;
  const isCli = draft.protocol === "antigravity-cli";
  // Marks where the effect below scrolls to. With "nearest" the page stays still when the title is
  // already in sight.
  const title = useRef<HTMLHeadingElement>(null);
  // The button that asked for the list is at the lower end of the form, and what is to be mended at the upper. The last
  // provider may have been left at its lower end too.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each provider begins with its title
  useEffect(() => void title.current?.scrollIntoView({ block: "nearest" }), [refreshError, draft.id]);
  // A missing id means a provider that is being added, and the heading follows that. For a
  // command-line provider the headers and advanced settings are left out of the form, but nothing
  // here clears them from the draft.
  return (
    <section className={styles.editor} aria-label={t("settings.modelDetails")}>
      <h3 ref={title} className={styles.title}>
        {t(draft.id === undefined ? "settings.addModel" : "settings.modelDetails")}
      </h3>
      {refreshError && (
        <SettingsBanner kind="error">
          {t("settings.refreshFailedBanner")} — {refreshError}
        </SettingsBanner>
      )}
      {notice && (
        <SettingsBanner kind="notice" onDismiss={onDismissNotice} dismissLabel={t("fileEditor.close")}>
          {notice}
        </SettingsBanner>
      )}
      <Identity {...props} isCli={isCli} />
      {!isCli && (
        <>
          <HeaderRows
            rows={draft.customHeaders}
            onChange={(customHeaders) => props.onChange({ customHeaders })}
            t={t}
          />
          <Advanced {...props} />
        </>
      )}
      <SettingsHeader
        minor
        title={t("settings.modelsSection")}
        actions={
          <Button quiet small icon="sync" busy={props.refreshing} onClick={props.onRefreshModels}>
            {t("settings.refreshModels")}
          </Button>
        }
      />
      <ModelRows
        profileId={draft.id}
        models={draft.models}
        isCli={isCli}
        onUpdate={props.onUpdateModelEntry}
        onRemove={props.onRemoveModelEntry}
        t={t}
      />
      <EditorFooter {...props} />
    </section>
  );
}

/**
 * Shown as placeholders only; they never enter the draft, so an address left empty stays empty. A
 * further protocol that takes an address needs an entry here, because the lookup in Identity sets
 * aside "antigravity-cli" alone.
 */
const EXAMPLE_ADDRESSES = {
  "openai-compatible": "https://api.openai.com/v1",
  "anthropic-compatible": "https://api.anthropic.com/v1",
};

/**
 * Asks for draft.protocol again although isCli says the same: the comparison narrows the type, so
 * that the lookup of the example address accepts the protocol. A change of protocol sends that one
 * field and leaves the address, key and executable as they are in the draft.
 */
function Identity({ draft, isCli, cliLoginHint, onChange, t }: ProfileEditorProps & { isCli: boolean }) {
  return (
    <>
      <SettingsHeader minor title={t("settings.identitySection")} />
      <FormGrid>
        <Field label={t("settings.profileName")}>
          <TextInput
            value={draft.name}
            onValueChange={(name) => onChange({ name })}
            placeholder={t("settings.modelNamePlaceholder")}
          />
        </Field>
        <Field label={t("settings.modelProtocol")}>
          <Select
            value={draft.protocol}
            onValueChange={(protocol) => onChange({ protocol })}
            options={modelProtocolSchema.options.map((value) => ({ value, label: protocolLabel(value, t) }))}
          />
        </Field>
        {draft.protocol === "antigravity-cli" ? (
          <Field className={wholeLine} label={t("settings.cliExecutable")} hint={t("settings.cliExecutableHint")}>
            <TextInput
              value={draft.cliExecutable}
              onValueChange={(cliExecutable) => onChange({ cliExecutable })}
              placeholder={t("settings.cliExecutablePlaceholder")}
              spellCheck={false}
            />
          </Field>
        ) : (
          <>
            <Field className={wholeLine} label={t("settings.baseUrl")}>
              <TextInput
                value={draft.baseUrl}
                onValueChange={(baseUrl) => onChange({ baseUrl })}
                placeholder={EXAMPLE_ADDRESSES[draft.protocol]}
                spellCheck={false}
              />
            </Field>
            <Credential draft={draft} onChange={onChange} t={t} />
          </>
        )}
      </FormGrid>
      {isCli && cliLoginHint && <p className={styles.hint}>{t("settings.cliLoginHint")}</p>}
      {isCli && <AgyTosRiskNote t={t} className={styles.hint} />}
    </>
  );
}

/**
 * The placeholder goes by the id alone: a provider that has one shows the text for a configured
 * key while the field is empty, and a new one shows the sample. The hint appears only when the
 * desktop side answers that key encryption is not available.
 */
function Credential({ draft, onChange, t }: Pick<ProfileEditorProps, "draft" | "onChange" | "t">) {
  const [isPlain, setPlain] = useState(false);
  // Begins as true so that the hint does not flash up before the answer is there. If the question
  // itself fails, it stays true and only the console hears of it.
  const [isKept, setIsKept] = useState(true);
  // Asked once, when the field is first drawn. Switching to a command-line provider and back
  // mounts the field anew and asks again.
  useEffect(() => {
    useAppStore.desktop.isKeyEncryptionAvailable().then(setIsKept, (error) => {
      console.warn("[settings] the keyring was not asked:", errorMessage(error));
    });
  }, []);
  return (
    <Field className={wholeLine} label={t("settings.apiKey")} hint={isKept ? undefined : t("settings.noKeyring")}>
      <TextInput
        type={isPlain ? "text" : "password"}
        value={draft.apiKey}
        onValueChange={(apiKey) => onChange({ apiKey })}
        placeholder={draft.id === undefined ? "sk-…" : t("researchSettings.keyConfigured")}
        autoComplete="off"
        spellCheck={false}
        action={
          <IconButton
            icon={isPlain ? "visibility_off" : "visibility"}
            label={t(isPlain ? "settings.hideKey" : "settings.showKey")}
            onClick={() => setPlain(!isPlain)}
          />
        }
      />
    </Field>
  );
}

/**
 * The fields exist only while the fold is open, but closing it loses nothing, as their values are
 * in the draft. The timeout is kept as typed text, and the 60 is a placeholder, not a value that
 * gets sent up. The hints below the checkboxes show while their box is ticked.
 */
function Advanced({ draft, onChange, t }: ProfileEditorProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div className={styles.advanced}>
      <Fold open={isOpen} onToggle={() => setOpen(!isOpen)}>
        {t("settings.advancedSettings")}
      </Fold>
      {isOpen && (
        <>
          <Field label={t("settings.keyTimeoutSeconds")} className={styles.narrow}>
            <TextInput
              value={draft.timeoutSeconds}
              onValueChange={(timeoutSeconds) => onChange({ timeoutSeconds })}
              inputMode="numeric"
              placeholder="60"
            />
          </Field>
          <Checkbox
            checked={draft.streamingDisabled}
            onCheckedChange={(streamingDisabled) => onChange({ streamingDisabled })}
          >
            {t("settings.keyStreamingDisabled")}
          </Checkbox>
          {draft.streamingDisabled && <p className={styles.hint}>{t("settings.keyStreamingDisabledHint")}</p>}
          <Checkbox checked={draft.verifySsl} onCheckedChange={(verifySsl) => onChange({ verifySsl })}>
            {t("settings.keyVerifySsl")}
          </Checkbox>
          {draft.verifySsl && <p className={styles.hint}>{t("settings.keyVerifySslHint")}</p>}
        </>
      )}
    </div>
  );
}

/**
 * Without onDelete the delete button is left out altogether, not just disabled. The hint about
 * unapplied changes depends on dirty alone, so it can stand beside a disabled button, for example
 * when the last model was removed.
 */
function EditorFooter({ draft, dirty, onApply, onDelete, t }: ProfileEditorProps) {
  // The length is checked apart because every() is true for an empty list. A blank id blocks the
  // whole draft: with the ids "m" and " ", the second trims to an empty string, which counts as
  // false, and the button stays disabled.
  const canApply = dirty && draft.models.length > 0 && draft.models.every(({ id }) => id.trim());
  return (
    <footer className={styles.footer}>
      {onDelete && (
        <Button danger onClick={onDelete}>
          {t("settings.deleteModel")}
        </Button>
      )}
      {dirty && <span className={styles.unapplied}>{t("settings.unsavedHint")}</span>}
      <Button primary={dirty} disabled={!canApply} onClick={onApply}>
        {t("settings.applyChanges")}
      </Button>
    </footer>
  );
}
