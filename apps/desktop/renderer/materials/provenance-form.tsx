/*
 * Loads one material and lets its name and origin be edited, storing each change by itself. A
 * committed text or a choice goes through `useSending`, which drops values that are stored or on
 * their way, then through `save`, which calls the store and reports the outcome. The new value
 * comes back as `stored` by way of the store's material detail. The state kept here is not tied to
 * the id, so the form needs `materialId` as its `key` when another material opens.
 */
import {
  MATERIAL_DESCRIPTION_MAX_CHARS,
  MATERIAL_NAME_MAX_CHARS,
  type Material,
  type MaterialProvenancePatch,
  type MaterialUpdateReply,
} from "@tessary/shared-contracts";
import { useEffect, useRef, useState } from "react";
import { useCommittedField } from "../kit/committed-field";
import { Field } from "../kit/field";
import { Notice } from "../kit/notice";
import { Select } from "../kit/select";
import { TextArea } from "../kit/text-area";
import { TextInput } from "../kit/text-input";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { sendAndTell } from "../shell/send-and-tell";
import { awaitBeforeClose } from "../store/saves-under-way";
import { tellAuthor } from "../store/tell-author";
import { useAppStore } from "../store/use-app-store";
import styles from "./provenance-form.module.css";
import { MATERIAL_MEDIUM_OPTIONS, mediumLabel, TIER_OPTIONS } from "./provenance-vocabulary";

/** What is known of a material's origin. It has no save button: what is typed or chosen is stored at once. */
export function ProvenanceForm({ materialId }: { materialId: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isLoading = useAppStore((state) => state.materialDetailLoading);
  const error = useAppStore((state) => state.materialDetailError);
  const material = useOwnMaterial(materialId);
  // Handed to each field. Without a material the fields are shown, but disabled.
  const part = { material, t };
  return (
    <section className={styles.form} aria-label={t("materials.provenance.title")}>
      <h2>{t("materials.provenance.title")}</h2>
      {isLoading && !material && <p className={styles.loading}>{t("materials.provenance.loading")}</p>}
      {error !== null && (
        <Notice tone="danger" role="alert">
          {t("materials.provenance.loadFailed", { message: error })}
        </Notice>
      )}
      <div className={styles.fields}>
        <ProvenanceText {...part} field="name" label="nameLabel" maxLength={MATERIAL_NAME_MAX_CHARS} />
        <MediumChoice {...part} />
        <TierChoice {...part} />
        <ProvenanceText {...part} field="author" />
        <ProvenanceText {...part} field="lang" />
        <ProvenanceText {...part} field="originDate" />
      </div>
      <ProvenanceText {...part} field="description" maxLength={MATERIAL_DESCRIPTION_MAX_CHARS} />
    </section>
  );
}

/**
 * The material of the form. While another one loads, the store still holds the last; and one that cannot be read again
 * stays as it was, with all that is being typed. None when it is gone.
 */
function useOwnMaterial(materialId: string): Material | undefined {
  const detail = useAppStore((state) => state.materialDetail);
  // Neither loading nor failed: if the store then has no detail for this id, there is no material
  // to show.
  const isGone = useAppStore((state) => !state.materialDetailLoading && state.materialDetailError === null);
  // The store has one detail for the whole window, so the id decides whether it belongs to this
  // form.
  const own = detail?.material.materialId === materialId ? detail.material : undefined;
  const [last, setLast] = useState(own);
  // Setting state while rendering makes React render again at once. The comparison ends that after
  // one round, when `last` has caught up.
  if (own && own !== last) setLast(own);
  // `void` keeps the promise from being returned, since React would take it for a clean-up
  // function.
  useEffect(() => void useAppStore.getState().loadMaterialDetail(materialId), [materialId]);
  // If reading again fails, `own` may be absent while an error is set, so `last` is shown. If it
  // ends without error and without a detail, the result is undefined and the fields are disabled.
  return own ?? (isGone ? undefined : last);
}

interface ProvenancePartProps {
  /** Absent until it is read. */
  material: Material | undefined;
  t: Lookup;
}

/** False when it was refused; the author knows why. */
function save(
  { name }: Material,
  send: () => Promise<MaterialUpdateReply>,
  savedKey: string | null = "materials.provenance.saved",
): Promise<boolean> {
  // An undefined reply counts as refused and turns into false, which the callers use to keep the
  // value in sight.
  const saved = sendAndTell(send, "materials.provenance.saveFailed").then((reply) => {
    // A null key stores without a success message.
    if (reply && savedKey) tellAuthor(useAppStore, "success", savedKey);
    return reply !== undefined;
  });
  // Handed over while still pending, along with the name the material had when the save began.
  awaitBeforeClose(name, saved);
  return saved;
}

interface ProvenanceTextProps extends ProvenancePartProps {
  field: "name" | "author" | "lang" | "originDate" | "description";
  label?: string;
  maxLength?: number;
}

/**
 * The label key equals the field, except for the name, which passes its own.
 */
function ProvenanceText({ material, field, label = field, maxLength, t }: ProvenanceTextProps) {
  // A value that is null and a material that is not read yet both give an empty text; `disabled`
  // tells them apart.
  const stored = (field === "name" ? material?.name : material?.provenance[field]) ?? "";
  const send = useSending(stored, async (value, isRepeated) => {
    if (!material) return true;
    const { materialId } = material;
    const { updateMaterialName, patchMaterialProvenance } = useAppStore.getState();
    // The name has an action of its own. The other fields send a patch with one key, and an
    // emptied text goes out as null: clearing the author sends `{ author: null }`. For a repeated
    // commit null silences the success message, while undefined brings in the default key.
    return field === "name"
      ? save(material, () => updateMaterialName(materialId, value), "materials.provenance.nameSaved")
      : save(
          material,
          () => patchMaterialProvenance(materialId, { [field]: value || null }),
          isRepeated ? null : undefined,
        );
  });
  // The description is the one field that commits during typing.
  const text = useCommittedField({
    stored,
    commitsWhileTyping: field === "description",
    commit(typed, isRepeated) {
      // Trimmed before it is compared, so a space added at the end sends nothing.
      const value = typed.trim();
      // A material always has a name: the last one comes back.
      return field === "name" && !value ? undefined : send(value, isRepeated);
    },
  });
  const control = { ...text, maxLength, placeholder: "—" };
  return (
    <Field label={t(`materials.provenance.${label}`)} disabled={!material}>
      {field === "description" ? <TextArea {...control} rows={2} /> : <TextInput {...control} />}
    </Field>
  );
}

function MediumChoice({ material, t }: ProvenancePartProps) {
  const stored = material?.provenance.medium ?? "";
  const choice = useStoredChoice(stored, material, (medium) => ({ medium }));
  // A stored medium outside the offered ones is added at the end, as the select would otherwise
  // have no option for it. The set keeps an offered one from appearing twice.
  const mediums = new Set([...MATERIAL_MEDIUM_OPTIONS, ...(stored ? [stored] : [])]);
  // Stands for "nothing stored yet". It is disabled, so a medium can be replaced here but not
  // taken away.
  const options = [
    { value: "", label: t("materials.provenance.mediumPlaceholder"), disabled: true },
    ...Array.from(mediums, (value) => ({ value, label: mediumLabel(value, t) })),
  ];
  return (
    <Field label={t("materials.provenance.medium")} disabled={!material}>
      <Select {...choice} disabled={!material} options={options} />
    </Field>
  );
}

function TierChoice({ material, t }: ProvenancePartProps) {
  const choice = useStoredChoice(material?.provenance.tier ?? "unspecified", material, (tier) => ({ tier }));
  const options = TIER_OPTIONS.map((value) => ({ value, label: t(`materials.tier.${value}`) }));
  return (
    <Field label={t("materials.provenance.tier")} disabled={!material}>
      <Select {...choice} disabled={!material} options={options} />
    </Field>
  );
}

/** A choice that is stored as soon as it is made. One that was refused stays in sight. */
function useStoredChoice<Value extends string>(
  stored: Value,
  material: Material | undefined,
  patchOf: (value: Value) => MaterialProvenancePatch,
) {
  // Undefined means that the stored value is shown.
  const [chosen, setChosen] = useState<Value>();
  const send = useSending(stored, async (value: Value) => {
    if (!material) return true;
    const { patchMaterialProvenance } = useAppStore.getState();
    return save(material, () => patchMaterialProvenance(material.materialId, patchOf(value)));
  });
  return {
    value: chosen ?? stored,
    async onValueChange(value: Value) {
      setChosen(value);
      // Once stored, the choice is let go, so later changes from elsewhere show up. If B was
      // chosen while A was being sent, the answer for A finds B as the latest and leaves it.
      if (await send(value)) setChosen((latest) => (latest === value ? undefined : latest));
    },
  };
}

/** Sends a value, unless it is stored already or will be in a moment. */
function useSending<Value>(stored: Value, send: (value: Value, isRepeated: boolean) => Promise<boolean>) {
  // A ref, because the next call has to see the value at once, before any render.
  const onItsWay = useRef<Value>(undefined);
  return async (value: Value, isRepeated = false) => {
    // The value on its way outranks the stored one. With "x" stored and "y" on its way, "y" is
    // skipped and "x" is sent, since "x" would otherwise be overwritten when "y" arrives.
    if (value === (onItsWay.current ?? stored)) return true;
    onItsWay.current = value;
    const isStored = await send(value, isRepeated);
    // An earlier answer leaves a later value in place. A refused value is cleared too, which lets
    // the same value be sent again.
    if (onItsWay.current === value) onItsWay.current = undefined;
    return isStored;
  };
}
