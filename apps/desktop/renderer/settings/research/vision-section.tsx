/*
 * Chooses the model for pictures and tries it out, apart from the draft that the rest of the
 * research page edits. A choice goes straight into the model configuration; once it is saved, a
 * probe asks the model, and its outcome shows both as a line in the section and as a toast. The
 * button runs the same probe again for the model in the store. Choices and probes share one
 * tracker of requests, so that a late reply cannot overwrite the state of a newer one.
 */
import type { ModelRef } from "@tessary/shared-contracts";
import { useState } from "react";
import { Button } from "../../kit/button";
import { Select } from "../../kit/select";
import { SettingRow } from "../../kit/setting-row";
import { errorText } from "../../locales/error-text";
import type { Lookup } from "../../locales/translate";
import { createLatestRequest } from "../../store/latest-request";
import { useToastStore } from "../../store/toasts";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import {
  buildEnabledModelOptions,
  modelOptionValue,
  readModelOption,
  staleOption,
} from "../model-settings/model-options";
import { saveModelConfiguration } from "../model-settings/save-model-configuration";
import { ProbeLine } from "./probe-line";
import styles from "./research-page.module.css";
import { canaryProbeVisionModel } from "./research-requests";

/** The model that looks at pictures. Saved at once, and tried, since some providers drop pictures without a word. */
export function VisionSection({ t }: { t: Lookup }) {
  const keys = useAppStore((state) => state.modelConfig.keys);
  const visionModel = useAppStore((state) => state.modelConfig.visionModel);
  // Null means that nothing has been tried since the section was opened or the model last chosen.
  const [canary, setCanary] = useState<{ ok: boolean; text: string } | "probing" | null>(null);
  // Kept in state so that one tracker lasts over all renders; a new one at each render would know
  // nothing of the probes before it.
  const [canaries] = useState(createLatestRequest);
  const groups = buildEnabledModelOptions(keys);
  const models = [...staleOption(visionModel, groups, t), ...groups];
  const isProbing = canary === "probing";

  const probe = (model: ModelRef) =>
    canaries.restart("", async (isNewest) => {
      setCanary("probing");
      const reply = await canaryProbeVisionModel(useAppStore.desktop, model);
      // An overtaken probe leaves before it touches the line or shows a toast. Whatever overtook
      // it has set the state already.
      if (!isNewest()) return;
      const { showToast } = useToastStore.getState();
      if (reply?.ok) {
        const { answer } = reply;
        setCanary({ ok: true, text: t("researchSettings.visionProbeOk", { answer }) });
        showToast(t("researchSettings.visionProbeAutoOk", { answer }), "success");
      } else {
        // No reply at all gets a general text; a reply that is not ok brings its own message, put
        // into the window's language.
        const text = reply ? errorText(reply.message, t) : t("researchSettings.visionProbeUnavailable");
        setCanary({ ok: false, text });
        showToast(text, "error");
      }
    });

  async function choose(model: ModelRef | undefined) {
    // Comes before the save: a probe of the former model that is still running would otherwise
    // report its outcome beneath the new choice.
    canaries.supersede();
    setCanary(null);
    const isSaved = await saveModelConfiguration(useAppStore.getState, (held) => ({ ...held, visionModel: model }));
    // Read anew, because the `visionModel` of this render is the one from before the save.
    const { visionModel: chosen } = useAppStore.getState().modelConfig;
    // Compared by identity: if another model was chosen while this one was being saved, the store
    // holds a different object and this probe is left out. Choosing none saves undefined and
    // probes nothing.
    if (isSaved && model && chosen === model) await probe(model);
  }

  return (
    <section className={styles.section}>
      <SettingsHeader
        title={t("researchSettings.visionTitle")}
        subtitle={t("researchSettings.visionSubtitle")}
        actions={
          <Button
            icon="visibility"
            busy={isProbing}
            disabled={!visionModel}
            onClick={() => visionModel && void probe(visionModel)}
          >
            {t(isProbing ? "researchSettings.visionTesting" : "researchSettings.visionTest")}
          </Button>
        }
      />
      <SettingRow
        label={t("researchSettings.visionModel")}
        hint={models.length === 0 && t("researchSettings.visionHint")}
      >
        {models.length > 0 && (
          <Select
            value={modelOptionValue(visionModel)}
            onValueChange={(value) => void choose(readModelOption(value))}
            options={[{ value: "", label: t("researchSettings.visionNone") }, ...models]}
            style={{ width: "20rem" }}
          />
        )}
      </SettingRow>
      {canary && canary !== "probing" && <ProbeLine ok={canary.ok}>{canary.text}</ProbeLine>}
      <p className={styles.note}>
        {t(visionModel ? "researchSettings.visionProbeNote" : "researchSettings.visionManualNote")}
      </p>
    </section>
  );
}
