import type { ModelRef, RedactedModelConfig } from "@tessary/shared-contracts";
import type { SelectGroup, SelectOption } from "../../kit/select";
import type { Lookup } from "../../locales/translate";

/** A model as the value of an option; the empty value stands for no choice. */
export const modelOptionValue = (ref: ModelRef | undefined): string => (ref ? `${ref.keyId}::${ref.modelId}` : "");

/** Ids of models hold colons too, so the first pair divides. Undefined for no choice. */
export function readModelOption(value: string): ModelRef | undefined {
  const at = value.indexOf("::");
  return at > 0 ? { keyId: value.slice(0, at), modelId: value.slice(at + 2) } : undefined;
}

/** Every model that is on, whatever it can do, under the name of its provider. */
export const buildEnabledModelOptions = (keys: RedactedModelConfig["keys"]): SelectGroup[] =>
  keys
    .map(({ id, name, models }) => ({
      heading: name,
      options: models
        .filter((model) => model.enabled)
        .map((model) => ({ value: modelOptionValue({ keyId: id, modelId: model.id }), label: model.alias })),
    }))
    .filter(({ options }) => options.length > 0);

/** For a choice whose model is off or gone: it stays until the author chooses another. None while the model is there. */
export function staleOption(
  ref: ModelRef | undefined,
  options: readonly (SelectOption | SelectGroup)[],
  t: Lookup,
): SelectOption[] {
  const value = modelOptionValue(ref);
  const offered = options.flatMap((entry) => ("options" in entry ? entry.options : entry));
  if (!ref || offered.some((option) => option.value === value)) return [];
  return [{ value, label: `${t("settings.taskModelStale")}: ${ref.keyId} / ${ref.modelId}` }];
}
