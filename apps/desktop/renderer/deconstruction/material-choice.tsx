/*
 * Draws the select for the novel to take apart, with hints beneath it. The parent owns the choice
 * and passes in the sorted materials; a pick goes back through `onChoose`, and nothing is stored
 * here.
 */
import type { MaterialSummary } from "@tessary/shared-contracts";
import { Field } from "../kit/field";
import { Select } from "../kit/select";
import type { Lookup } from "../locales/translate";
import type { deconEligibleMaterials } from "./job-rules";

interface MaterialChoiceProps {
  /** Null while they load. */
  materials: ReturnType<typeof deconEligibleMaterials> | null;
  /** A material id, or "". */
  value: string;
  onChoose: (materialId: string) => void;
  t: Lookup;
}

export function MaterialChoice({ materials, value, onChoose, t }: MaterialChoiceProps) {
  // Stands first in the list and answers to the value "". While `materials` is null it is the sole
  // option and tells of the loading.
  const none = { value: "", label: t(materials ? "decon.wizard.materialPlaceholder" : "decon.list.loading") };
  const option = ({ materialId, name, chapterCount }: MaterialSummary) => ({
    value: materialId,
    label: t("decon.wizard.materialOption", { name, chapters: chapterCount }),
  });
  // The hint waits for the materials, so an empty list is not announced while they still load.
  return (
    <Field
      label={t("decon.wizard.material")}
      hint={
        materials && (
          <>
            {materials.eligible.length === 0 && <p>{t("decon.wizard.materialEmpty")}</p>}
            {materials.excluded.length > 0 && (
              <p>{t("decon.wizard.materialExcludedHint", { count: materials.excluded.length })}</p>
            )}
          </>
        )
      }
    >
      <Select value={value} onValueChange={onChoose} options={[none, ...(materials?.eligible ?? []).map(option)]} />
    </Field>
  );
}
