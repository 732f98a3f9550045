/*
 * Lets the author choose how research requests use a proxy, with address and exceptions shown only
 * for the "custom" mode. It keeps no state: each control shows a value of `form` and sends its one
 * changed field through `onChange`.
 */
import { researchProxyModeSchema } from "@tessary/shared-contracts";
import { Field } from "../../kit/field";
import { FormGrid } from "../../kit/form";
import { SettingRow } from "../../kit/setting-row";
import { TextInput } from "../../kit/text-input";
import { OptionButtons } from "../controls/option-buttons";
import { SettingsHeader } from "../controls/settings-header";
import type { FormSectionProps } from "./research-form";
import styles from "./research-page.module.css";

export function ProxySection({ form, onChange, t }: FormSectionProps) {
  // The modes come from the shared schema, so one added there appears here by itself, but it needs
  // a text under `researchSettings.proxy_` plus its name. Changing the mode sends nothing but the
  // mode: a typed address stays in the form while its field is hidden, and is back when "custom"
  // is chosen again.
  return (
    <section className={styles.section}>
      <SettingsHeader title={t("researchSettings.proxyTitle")} subtitle={t("researchSettings.proxySubtitle")} />
      <SettingRow label={t("researchSettings.proxyMode")}>
        <OptionButtons
          aria-label={t("researchSettings.proxyMode")}
          options={researchProxyModeSchema.options.map((mode) => ({
            value: mode,
            label: t(`researchSettings.proxy_${mode}`),
          }))}
          value={form.proxyMode}
          onChoose={(proxyMode) => onChange({ proxyMode })}
        />
      </SettingRow>
      {form.proxyMode === "custom" && (
        <FormGrid>
          <Field label={t("researchSettings.proxyUrlLabel")}>
            <TextInput
              value={form.proxyUrl}
              onValueChange={(proxyUrl) => onChange({ proxyUrl })}
              placeholder="http://127.0.0.1:7890"
              spellCheck={false}
            />
          </Field>
          <Field label={t("researchSettings.proxyBypassLabel")}>
            <TextInput
              value={form.proxyBypass}
              onValueChange={(proxyBypass) => onChange({ proxyBypass })}
              placeholder="*.example.com"
              spellCheck={false}
            />
          </Field>
        </FormGrid>
      )}
      <p className={styles.note}>{t("researchSettings.proxyAuthNote")}</p>
    </section>
  );
}
