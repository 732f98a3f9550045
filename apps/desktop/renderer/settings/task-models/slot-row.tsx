/*
 * Shows one slot: a select for its own model and, once there is one, its thinking control and its
 * fallback chain. The row keeps no state and sends each edit up as a complete chain, so a change
 * to the own model's thinking puts the untouched fallbacks back behind it. An empty chain stands
 * for automatic and hides the details.
 */
import type { ModelProtocol } from "@tessary/shared-contracts";
import { Field } from "../../kit/field";
import { Select, type SelectOption } from "../../kit/select";
import type { Lookup } from "../../locales/translate";
import { modelOptionValue, readModelOption, staleOption } from "../model-settings/model-options";
import { FallbackChain } from "./fallback-chain";
import { bareChoice, type ChainLink } from "./model-chain";
import styles from "./task-models.module.css";
import { slotThinkingInfo } from "./thinking-choices";
import { ThinkingControl } from "./thinking-control";

interface SlotRowProps {
  label: string;
  description: string;
  /** The slot's own model first; empty while the system chooses. */
  chain: readonly ChainLink[];
  onChange: (chain: ChainLink[]) => void;
  options: readonly SelectOption[];
  protocolOf: (keyId: string) => ModelProtocol | undefined;
  t: Lookup;
}

/** Which models do one kind of work. */
export function SlotRow({ label, description, chain, onChange, options, protocolOf, t }: SlotRowProps) {
  const [own, ...fallbacks] = chain;
  // Undefined without an own model, and also for a model that has no thinking settings; the
  // control is left out in both cases.
  const info = own && slotThinkingInfo(own.choice, protocolOf(own.choice.keyId));

  /** How the former model thought, and who took over from it, says nothing about another one. */
  function choose(value: string) {
    const ref = readModelOption(value);
    // Picking D while the chain is A, B, C gives just D. The empty value of the automatic entry
    // gives an empty chain, and any other value that cannot be read is ignored, so the stored
    // models are not lost to it.
    if (ref) onChange([bareChoice(ref)]);
    else if (!value) onChange([]);
  }
  return (
    <div className={styles.slot}>
      <Field label={label} className={styles.model}>
        <Select
          value={modelOptionValue(own?.choice)}
          onValueChange={choose}
          options={[
            { value: "", label: t("settings.taskModelAuto") },
            ...staleOption(own?.choice, options, t),
            ...options,
          ]}
        />
      </Field>
      {own && (
        <div className={styles.details}>
          {info && (
            <ThinkingControl
              explained
              link={own}
              info={info}
              onChange={(changed) => onChange([changed, ...fallbacks])}
              t={t}
            />
          )}
          <FallbackChain chain={chain} onChange={onChange} options={options} protocolOf={protocolOf} t={t} />
        </div>
      )}
      <p className={styles.description}>{description}</p>
    </div>
  );
}
