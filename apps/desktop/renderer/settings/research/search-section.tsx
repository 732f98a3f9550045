/*
 * Draws the search part of the research draft: the order of engines, the SearXNG addresses, the
 * local probe and one row for each keyed service. It holds no state of its own: a control takes
 * its value from the form and hands back just the field it changes, which the page merges into the
 * draft. Nothing reaches the store of settings until the page is saved.
 */
import type { ResearchConfigView } from "@tessary/shared-contracts";
import { Button } from "../../kit/button";
import { Checkbox } from "../../kit/checkbox";
import { Field } from "../../kit/field";
import { TextArea } from "../../kit/text-area";
import { TextInput } from "../../kit/text-input";
import { SettingsHeader } from "../controls/settings-header";
import { KeyInputRow } from "./key-input-row";
import {
  DEFAULT_ORDER_TEXT,
  type FormSectionProps,
  KEYED_SERVICES,
  type KeyedService,
  type KeyIntent,
} from "./research-form";
import styles from "./research-page.module.css";

interface SearchSectionProps extends FormSectionProps {
  /**
   * Read only for the flags that tell whether a service has a key already; the values being edited
   * come from the form.
   */
  stored: ResearchConfigView["search"];
}

export function SearchSection({ form, onChange, stored, t }: SearchSectionProps) {
  // The page merges top-level fields only, so the whole record of keys has to be handed over. A
  // change of "bocha" carries the intents of "tavily" and "anysearch" along; without the spread
  // they would be lost.
  const changeKey = (service: KeyedService, intent: KeyIntent) =>
    onChange({ keys: { ...form.keys, [service]: intent } });
  // Order and addresses stay raw text while they are edited. Parsing at each keystroke would drop
  // a separator just typed, as "tavily, " parses to "tavily" alone.
  return (
    <section className={styles.section}>
      <SettingsHeader
        title={t("researchSettings.searchTitle")}
        subtitle={t("researchSettings.searchSubtitle")}
        actions={
          <Button icon="restart_alt" onClick={() => onChange({ engineOrderText: DEFAULT_ORDER_TEXT })}>
            {t("researchSettings.engineOrderRestore")}
          </Button>
        }
      />
      <Field
        label={t("researchSettings.engineOrder")}
        hint={
          <>
            {t("researchSettings.engineOrderHint")}
            <br />
            {t("researchSettings.engineOrderDefaultChain")}
          </>
        }
      >
        <TextInput
          value={form.engineOrderText}
          onValueChange={(engineOrderText) => onChange({ engineOrderText })}
          spellCheck={false}
        />
      </Field>
      <div>
        <Checkbox checked={form.localhostProbe} onCheckedChange={(localhostProbe) => onChange({ localhostProbe })}>
          {t("researchSettings.localhostProbe")}
        </Checkbox>
        <p className={styles.note}>{t("researchSettings.localhostProbeHint")}</p>
      </div>
      <Field label={t("researchSettings.searxngUrls")} hint={t("researchSettings.searxngUrlsHint")}>
        <TextArea
          rows={2}
          value={form.searxngUrlsText}
          onValueChange={(searxngUrlsText) => onChange({ searxngUrlsText })}
          placeholder="http://127.0.0.1:8888"
          spellCheck={false}
        />
      </Field>
      {KEYED_SERVICES.map((service) => (
        <KeyInputRow
          key={service}
          label={t(`researchSettings.${service}Key`)}
          intent={form.keys[service]}
          onChange={(intent) => changeKey(service, intent)}
          configured={stored[`${service}ApiKeySet`]}
          t={t}
        />
      ))}
      <p className={styles.note}>{t("researchSettings.keyHint")}</p>
      <p className={styles.note}>{t("researchSettings.anysearchCloudNote")}</p>
    </section>
  );
}
