/*
 * Draws the form for one model's request defaults and prices. It keeps none of the typed text:
 * each input shows what the draft holds and hands an edit up through onChange as a partial draft,
 * and the fold is its one piece of state. A command-line provider gets the context window alone.
 * For the others, temperature and prices stay in sight, and the remaining settings come when the
 * fold is open.
 */
import {
  MODEL_DEFAULT_RANGES,
  type ModelDefaultField,
  type ModelPricingField,
  resolveModelInfo,
} from "@tessary/shared-contracts";
import { Field } from "../../kit/field";
import { Fold, useFold } from "../../kit/fold";
import { FormGrid, wholeLine } from "../../kit/form";
import { TextArea } from "../../kit/text-area";
import { TextInput } from "../../kit/text-input";
import type { Lookup } from "../../locales/translate";
import { formatParamRangeLabel, type ModelEntryDraft } from "./key-draft";
import styles from "./model-rows.module.css";

interface ModelDefaultsPanelProps {
  model: ModelEntryDraft;
  isCli: boolean;
  onChange: (fields: Partial<ModelEntryDraft>) => void;
  t: Lookup;
}

/** What a model uses where a request says nothing, and what it costs. */
export function ModelDefaultsPanel({ model, isCli, onChange, t }: ModelDefaultsPanelProps) {
  const advanced = useFold(false);
  // The draft id is text that may have blanks around it, hence the trim. Limits can be missing, so
  // both uses below read them with a question mark.
  const { limits } = resolveModelInfo(model.id.trim());
  // Without a known limit there is no placeholder at all, rather than a text with a gap where the
  // number belongs.
  const builtIn = (value: number | undefined) =>
    value === undefined ? undefined : t("settings.registryValuePlaceholder", { value });

  // Sends the whole defaults object with one field replaced, so a caller that lays the fields over
  // the model does not lose its other defaults. The typed text goes up as it is: the range only
  // picks the keypad, and a number outside it is not held back here.
  const defaultField = (field: ModelDefaultField, labelKey: string, placeholder?: string) => (
    <Field label={t(labelKey)}>
      <TextInput
        value={model.defaults[field]}
        onValueChange={(typed) => onChange({ defaults: { ...model.defaults, [field]: typed } })}
        inputMode={MODEL_DEFAULT_RANGES[field].integer ? "numeric" : "decimal"}
        placeholder={placeholder}
      />
    </Field>
  );
  const priceField = (field: ModelPricingField, labelKey: string) => (
    <Field label={t(labelKey)}>
      <TextInput
        value={model.pricing[field]}
        onValueChange={(typed) => onChange({ pricing: { ...model.pricing, [field]: typed } })}
        inputMode="decimal"
        placeholder="0.00"
      />
    </Field>
  );
  // Made before the branch because it has two possible places: alone for a command-line provider,
  // or inside the fold for the others.
  const contextWindow = defaultField("contextWindow", "settings.modelContextWindow", builtIn(limits?.contextWindow));
  // One label serves both penalties, so it holds only as long as their ranges are equal.
  const penaltyRange = formatParamRangeLabel(MODEL_DEFAULT_RANGES.frequencyPenalty);

  return (
    <section className={styles.defaults} aria-label={t("settings.modelDefaultsSection")}>
      {isCli ? (
        contextWindow
      ) : (
        <>
          <FormGrid>
            {defaultField(
              "temperature",
              "settings.modelTemperature",
              formatParamRangeLabel(MODEL_DEFAULT_RANGES.temperature),
            )}
            {priceField("inputPerMillion", "settings.pricingInput")}
            {priceField("outputPerMillion", "settings.pricingOutput")}
            {priceField("cachedInputPerMillion", "settings.pricingCachedInput")}
          </FormGrid>
          <Fold {...advanced}>{t("settings.advancedSettings")}</Fold>
          {advanced.open && (
            <FormGrid>
              {defaultField("topP", "settings.modelTopP", formatParamRangeLabel(MODEL_DEFAULT_RANGES.topP))}
              {defaultField("frequencyPenalty", "settings.modelFrequencyPenalty", penaltyRange)}
              {defaultField("presencePenalty", "settings.modelPresencePenalty", penaltyRange)}
              {contextWindow}
              {defaultField("maxOutputTokens", "settings.modelMaxOutputTokens", builtIn(limits?.maxOutputTokens))}
              <Field className={wholeLine} label={t("settings.modelExtraBody")} hint={t("settings.modelExtraBodyHint")}>
                <TextArea
                  rows={4}
                  spellCheck={false}
                  placeholder={'{ "safe_prompt": true }'}
                  value={model.extraBody}
                  onValueChange={(extraBody) => onChange({ extraBody })}
                />
              </Field>
            </FormGrid>
          )}
        </>
      )}
    </section>
  );
}
