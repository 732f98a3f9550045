/*
 * Renders the models behind the slot's own one as numbered rows, each with a model select, buttons
 * to move or remove it and, where the model has thinking settings, a control for them. It keeps no
 * state: an edit builds a new chain from the `chain` prop and hands the whole of it to `onChange`,
 * and the rows follow once the parent renders again. Entry 0 is edited by the parent but stays in
 * the array, so the indexes used here are positions in the full chain.
 */
import type { ModelProtocol } from "@tessary/shared-contracts";
import { Button } from "../../kit/button";
import { IconButton } from "../../kit/icon-button";
import { Select, type SelectOption } from "../../kit/select";
import type { Lookup } from "../../locales/translate";
import { modelOptionValue, readModelOption, staleOption } from "../model-settings/model-options";
import { bareChoice, type ChainLink, swapped } from "./model-chain";
import styles from "./task-models.module.css";
import { slotThinkingInfo } from "./thinking-choices";
import { ThinkingControl } from "./thinking-control";

interface FallbackChainProps {
  /** The slot's own model first. */
  chain: readonly ChainLink[];
  onChange: (chain: ChainLink[]) => void;
  options: readonly SelectOption[];
  protocolOf: (keyId: string) => ModelProtocol | undefined;
  t: Lookup;
}

/** The models that take over when the slot's own one fails, in the order in which they are tried. */
export function FallbackChain({ chain, onChange, options, protocolOf, t }: FallbackChainProps) {
  const values = chain.map(({ choice }) => modelOptionValue(choice));
  // The first option that stands nowhere in the chain: with options A, B, C and a chain of A, C it
  // is B. Undefined once all are used, which disables the add button.
  const free = options.find(({ value }) => !values.includes(value));
  const add = () => {
    const ref = free && readModelOption(free.value);
    if (ref) onChange([...chain, bareChoice(ref)]);
  };
  // `with` copies the array, so the prop stays as it was. It throws for an index outside the
  // chain; `at` comes from the `map` below and is within it.
  const replace = (at: number, link: ChainLink) => onChange(chain.with(at, link));

  return (
    <fieldset className={styles.chain}>
      <legend>{t("settings.fallbackChain")}</legend>
      {chain.length < 2 && <p className={styles.faint}>{t("settings.fallbackChainHint")}</p>}
      {chain.map((link, at) => {
        // Skipping here instead of slicing keeps `at` equal to the chain position, which
        // `replace`, `swapped` and `toSpliced` rely on.
        if (at === 0) return null;
        // Only models further up are disabled. In a chain of A, B, C the first row blocks A but
        // still lets C be picked, and C then stands twice.
        const earlier = values.slice(0, at);
        const info = slotThinkingInfo(link.choice, protocolOf(link.choice.keyId));
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: a model may stand here twice, and the rows hold nothing themselves
          <div key={at} className={styles.fallback}>
            <div className={styles.fallbackLine}>
              <span>{at}</span>
              <Select
                aria-label={t("settings.fallbackEntryModel")}
                value={values[at] ?? null}
                onValueChange={(value) => {
                  // A newly picked model starts without the former one's thinking policy or draft.
                  // A value that cannot be read changes nothing.
                  const ref = readModelOption(value);
                  if (ref) replace(at, bareChoice(ref));
                }}
                options={[
                  ...staleOption(link.choice, options, t),
                  ...options.map((option) => ({ ...option, disabled: earlier.includes(option.value) })),
                ]}
              />
              <IconButton
                icon="arrow_upward"
                label={t("settings.fallbackMoveUp")}
                disabled={at === 1}
                onClick={() => onChange(swapped(chain, at, at - 1))}
              />
              <IconButton
                icon="arrow_downward"
                label={t("settings.fallbackMoveDown")}
                disabled={at === chain.length - 1}
                onClick={() => onChange(swapped(chain, at, at + 1))}
              />
              <IconButton
                icon="close"
                label={t("settings.fallbackRemove")}
                onClick={() => onChange(chain.toSpliced(at, 1))}
              />
            </div>
            {info && <ThinkingControl link={link} info={info} onChange={(changed) => replace(at, changed)} t={t} />}
          </div>
        );
      })}
      <Button quiet small icon="add" disabled={!free} onClick={add}>
        {t("settings.fallbackAdd")}
      </Button>
    </fieldset>
  );
}
