/*
 * Reads the model configuration from the app store and shows a row for each slot, then pickers for
 * the embedding and the rerank model. An edit in a row comes back as a whole chain and is split:
 * the drafts go into local state, the assignment goes to `save`, and the next render joins them
 * again through `chainOf`. The promise of the latest save is kept in a ref, so that the preset bar
 * can wait for it before it works with presets.
 */
import type { RedactedModelConfig, TaskModelSlot } from "@tessary/shared-contracts";
import { useEffect, useMemo, useRef, useState } from "react";
import type { SelectOption } from "../../kit/select";
import type { Lookup } from "../../locales/translate";
import { useAgyBridgeStore } from "../../store/agent/bridge-consent-store";
import { listNovelTextModelRefs } from "../../store/chapter-files/text-model-choices";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import { modelOptionValue } from "../model-settings/model-options";
import { saveModelConfiguration } from "../model-settings/save-model-configuration";
import { assignmentOf, type ChainLink, chainOf, draftsOf } from "./model-chain";
import { SidecarModelPicker } from "./sidecar-model-picker";
import { SlotRow } from "./slot-row";
import styles from "./task-models.module.css";
import { TaskPresetBar } from "./task-preset-bar";
import { TASK_MODEL_SLOT_DEFS } from "./task-slots";

/** Which model does which kind of work. Every choice is saved at once. */
export function ModelAssignmentSections({ t }: { t: Lookup }) {
  const modelConfig = useAppStore((state) => state.modelConfig);
  const loadModelConfig = useAppStore((state) => state.loadModelConfig);
  // As long as there is no status, the tools count as missing and the options carry the badge that
  // says so.
  const hasBridgeTools = useAgyBridgeStore((state) => state.status?.state === "ok");
  // The default lets the lookups by slot below give undefined, which reads as automatic, when
  // nothing has been assigned yet.
  const { keys, taskModels = {} } = modelConfig;
  const options = useMemo(() => buildTaskModelOptions(keys, hasBridgeTools, t), [keys, hasBridgeTools, t]);
  /** Thinking values that are being typed, for the models of each slot. */
  const [drafts, setDrafts] = useState<Partial<Record<TaskModelSlot, readonly (string | undefined)[]>>>({});
  // A ref, because the preset bar reads it only when it is about to send a request and no render
  // depends on it. Before the first save it is undefined, and waiting for that ends at once.
  const lastSave = useRef<Promise<unknown>>(undefined);

  // `void` drops the promise, since React takes whatever an effect returns for its cleanup
  // function.
  useEffect(() => void useAgyBridgeStore.getState().refreshStatus(useAppStore.desktop), []);

  // Callers pass a function of the held configuration instead of a finished one, so each edit
  // replaces its own field and carries the others over.
  const save = (change: (held: RedactedModelConfig) => RedactedModelConfig) => {
    lastSave.current = saveModelConfiguration(useAppStore.getState, change);
  };

  // Drafts are stored before the comparison, because typing an unfinished thinking value changes
  // only the draft and must still show up in the field.
  function changeChain(slot: TaskModelSlot, chain: readonly ChainLink[]) {
    setDrafts((known) => ({ ...known, [slot]: draftsOf(chain) }));
    const assignment = assignmentOf(chain);
    // Skips the save when only a draft changed. Two undefined assignments also compare as equal,
    // so choosing automatic again saves nothing. A different key order would count as a change and
    // cost no more than a needless save.
    if (JSON.stringify(assignment) === JSON.stringify(taskModels[slot])) return;
    save((held) => ({ ...held, taskModels: withSlot(held.taskModels, slot, assignment) }));
  }

  // Undefined when the key of a stored model has been removed; `slotThinkingInfo` then does not
  // block the thinking levels.
  const protocolOf = (keyId: string) => keys.find(({ id }) => id === keyId)?.protocol;
  // Stored assignments keep the rows on the page even when no model is left to offer, so they can
  // still be seen and reset.
  const hasSlots = options.length > 0 || Object.keys(taskModels).length > 0;
  return (
    <>
      <section aria-label={t("settings.taskModels")}>
        <SettingsHeader title={t("settings.taskModels")} subtitle={t("settings.taskModelsAutoHint")} />
        <TaskPresetBar
          activePreset={modelConfig.activePreset}
          untilSaved={async () => lastSave.current}
          reloadConfig={loadModelConfig}
          t={t}
        />
        {hasSlots ? (
          TASK_MODEL_SLOT_DEFS.map(({ slot, labelKey, descriptionKey }) => {
            // `chainOf` gives at least one link, so an unassigned slot has to get its empty chain
            // here to show as automatic.
            const assignment = taskModels[slot];
            return (
              <SlotRow
                key={slot}
                label={t(labelKey)}
                description={t(descriptionKey)}
                chain={assignment ? chainOf(assignment, drafts[slot] ?? []) : []}
                onChange={(chain) => changeChain(slot, chain)}
                options={options}
                protocolOf={protocolOf}
                t={t}
              />
            );
          })
        ) : (
          <p className={styles.faint}>{t("settings.taskModelsHint")}</p>
        )}
      </section>
      <div className={styles.sidecars}>
        <SidecarModelPicker
          keys={keys}
          labelKey="settings.embeddingModel"
          autoLabelKey="settings.embeddingModelAuto"
          hintKey="settings.embeddingModelHint"
          current={modelConfig.embeddingModel}
          onChoose={(embeddingModel) => save((held) => ({ ...held, embeddingModel }))}
          t={t}
        />
        <SidecarModelPicker
          keys={keys}
          labelKey="settings.rerankModel"
          autoLabelKey="settings.rerankModelAuto"
          hintKey="settings.rerankModelHint"
          current={modelConfig.rerankModel}
          onChoose={(rerankModel) => save((held) => ({ ...held, rerankModel }))}
          t={t}
        />
      </div>
      {keys.length === 0 && <p className={styles.faint}>{t("settings.agentNoKeyHint")}</p>}
    </>
  );
}

/** Every model that can write. Those of the command-line agent say whether they can use tools. */
function buildTaskModelOptions(keys: RedactedModelConfig["keys"], hasBridgeTools: boolean, t: Lookup): SelectOption[] {
  const badge = t(hasBridgeTools ? "settings.cliBridgeToolsBadge" : "settings.cliNoToolsBadge");
  return listNovelTextModelRefs(keys, { includeCli: true }).map(({ ref, label, protocol }) => ({
    value: modelOptionValue(ref),
    label: protocol === "antigravity-cli" ? `${label} · ${badge}` : label,
  }));
}

/** Without an assignment the slot goes: the system chooses for it. */
function withSlot(
  slots: RedactedModelConfig["taskModels"],
  slot: TaskModelSlot,
  assignment: ReturnType<typeof assignmentOf>,
): RedactedModelConfig["taskModels"] {
  // Takes the slot out of a copy. Storing it as undefined instead would leave its key behind, and
  // the `Object.keys` check that decides whether the rows are shown would count it.
  const { [slot]: _, ...others } = slots ?? {};
  return assignment ? { ...others, [slot]: assignment } : others;
}
