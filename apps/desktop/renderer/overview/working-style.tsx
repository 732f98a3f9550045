/*
 * Shows one segmented choice for each planning axis and a free note below them, all read from a
 * single `creative_preferences` record in the app store. A choice or a committed note builds a
 * whole new record from what the store holds at that moment and hands it to `storePreferences`.
 * Axes and note therefore share one field, and a write must carry along the parts that it doesn't
 * change.
 */
import { type CreativePreferences, recordOf } from "@tessary/shared-contracts";
import { useCommittedField } from "../kit/committed-field";
import { Field } from "../kit/field";
import { Segmented } from "../kit/segmented";
import { TextArea } from "../kit/text-area";
import { Tooltip } from "../kit/tooltip";
import { useI18n } from "../locales/use-i18n";
import { useAppStore } from "../store/use-app-store";
import styles from "./overview.module.css";

/** Each value's words stand under the axis's key, "_" and the value. */
const AXES = [
  { key: "outline_depth", labelKey: "overview.workingStyleOutlineDepth", values: ["skeleton", "volume", "chapter"] },
  { key: "arc_timing", labelKey: "overview.workingStyleArcTiming", values: ["upfront", "as_you_go"] },
  { key: "world_depth", labelKey: "overview.workingStyleWorldDepth", values: ["shell", "upfront"] },
  { key: "character_depth", labelKey: "overview.workingStyleCharacterDepth", values: ["framework", "full"] },
] as const;

/**
 * One shared object for reads without stored preferences. A selector that made a new {} at each
 * call would look like changed state each time.
 */
const NONE: CreativePreferences = {};

/** How much the author wants to plan before writing. The leader asks for the same and stores it here. */
export function WorkingStyleSection() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const stored = useAppStore(storedPreferences);
  return (
    <section>
      <h2>{t("overview.workingStyleSection")}</h2>
      {AXES.map(({ key, labelKey, values }) => (
        <div key={key} className={styles.axis}>
          <span>{t(labelKey)}</span>
          <Segmented
            small
            isQuestion
            aria-label={t(labelKey)}
            value={stored[key] ?? ""}
            options={values.map((value) => ({
              value,
              label: (
                <Tooltip label={t(`${labelKey}_${value}_desc`)} placement="top">
                  <span>{t(`${labelKey}_${value}`)}</span>
                </Tooltip>
              ),
            }))}
            onValueChange={(value) => storePreferences({ ...storedPreferences(useAppStore.getState()), [key]: value })}
          />
          {!stored[key] && <small>{t("overview.workingStyleUnset")}</small>}
        </div>
      ))}
      <Note stored={stored.note ?? ""} />
    </section>
  );
}

function Note({ stored }: { stored: string }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // Until the document has been read the note is read-only, since `storePreferences` would drop
  // whatever was typed.
  const isRead = useAppStore((state) => state.projectDocumentHydrated);
  const field = useCommittedField({
    stored,
    commitsWhileTyping: true,
    // Outer spaces alone are no change: with "slow" stored, " slow " returns early. The axes are
    // read at the moment of the commit, so a choice made while the author was typing is kept. The
    // old note is taken out first, so that a blank text removes the key instead of leaving an
    // empty one.
    commit(text) {
      if (text.trim() === stored) return;
      const { note: _replaced, ...axes } = storedPreferences(useAppStore.getState());
      storePreferences(text.trim() ? { ...axes, note: text } : axes);
    },
  });
  return (
    <Field label={t("overview.workingStyleNote")} className={styles.note}>
      <TextArea {...field} readOnly={!isRead} placeholder={t("overview.workingStyleNotePlaceholder")} />
    </Field>
  );
}

/**
 * Takes the state as an argument, so it serves both as a selector for drawing and as a fresh read
 * inside handlers.
 */
const storedPreferences = ({ creativeFields }: ReturnType<typeof useAppStore.getState>): CreativePreferences =>
  recordOf(creativeFields.creative_preferences) ?? NONE;

/** Does nothing before the document has been read: what is stored would be lost. */
function storePreferences(preferences: CreativePreferences) {
  const { projectDocumentHydrated, updateField } = useAppStore.getState();
  if (projectDocumentHydrated) updateField("creative_preferences", preferences);
}
