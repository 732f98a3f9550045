/*
 * Lets one model link choose how much the model thinks: a select of levels and, while "custom" is
 * picked, a field for a free value. Neither part keeps what is chosen. Both draw from the link and
 * its info and hand a whole new link to onChange, with a new policy or with only the draft
 * changed, so the parent must pass that link back for the choice to show. With explained set,
 * hints, errors and facts about the model are added.
 */
import { useId } from "react";
import { classNames } from "../../kit/class-names";
import { Field } from "../../kit/field";
import { Select } from "../../kit/select";
import { TextInput } from "../../kit/text-input";
import { Tooltip } from "../../kit/tooltip";
import type { Lookup } from "../../locales/translate";
import { type ChainLink, withPolicy } from "./model-chain";
import styles from "./task-models.module.css";
import {
  formatTokenLimit,
  isStoredPolicyIllegal,
  policyOfCustom,
  THINKING_LEVEL_KEYS,
  type ThinkingInfo,
  thinkingSelectValue,
  UNIFIED_LEVELS,
  type UnifiedLevel,
} from "./thinking-choices";

interface ThinkingControlProps {
  link: ChainLink;
  info: ThinkingInfo;
  onChange: (link: ChainLink) => void;
  /** With everything that there is to know. Fallbacks do without. */
  explained?: boolean;
  t: Lookup;
}

/** How much a model thinks before it answers. */
export function ThinkingControl({ link, info, onChange, explained, t }: ThinkingControlProps) {
  const { profile, isBlocked } = info;
  const value = thinkingSelectValue(info, link.choice, link.draft);

  // "off" without offLegal stays in the list as a disabled entry instead of vanishing. Its tooltip
  // has a reason only when explained is set.
  const levelOption = (level: UnifiedLevel) => {
    const label = t(THINKING_LEVEL_KEYS[level]);
    if (level !== "off" || profile.offLegal) return { value: level, label };
    const reason = explained && t("settings.thinkingForcedReason");
    return {
      value: level,
      disabled: true,
      label: (
        <Tooltip label={reason}>
          <span>{label}</span>
        </Tooltip>
      ),
    };
  };
  // Filtering UNIFIED_LEVELS keeps its order, whatever order the profile lists. When blocked,
  // neither levels nor custom are offered and "auto" alone remains.
  const levels = isBlocked ? [] : UNIFIED_LEVELS.filter((level) => profile.levels.includes(level));
  const takesCustom = !isBlocked && profile.customHint !== "none";
  const options = [
    { value: "auto", label: t("settings.thinkingAuto") },
    ...levels.map(levelOption),
    ...(takesCustom ? [{ value: "custom", label: t("settings.thinkingCustom") }] : []),
  ];

  function choose(chosen: string) {
    // The search narrows the select's plain string to a UnifiedLevel. "auto" matches none and so
    // leads to an empty policy.
    const level = UNIFIED_LEVELS.find((each) => each === chosen);
    // Picking custom changes no policy yet: it only starts a draft, from the stored custom value
    // if there is one, and the link's choice stays as it was.
    if (chosen === "custom") onChange({ ...link, draft: link.choice.thinkingCustom ?? "" });
    else onChange(withPolicy(link, level ? { thinking: level } : {}));
  }

  const notes = explained ? notesOn(link, info, t) : [];
  const facts = explained ? factsOf(info, t) : "";
  return (
    <>
      <Field label={t("settings.thinkingLevel")} hint={notes.join("\n")} className={styles.thinking}>
        <Select value={value} onValueChange={choose} options={options} />
      </Field>
      {value === "custom" && <CustomThinking link={link} info={info} onChange={onChange} explained={explained} t={t} />}
      {facts && <p className={styles.faint}>{facts}</p>}
    </>
  );
}

function CustomThinking({ link, info, onChange, explained, t }: ThinkingControlProps) {
  // Ties the text field to its datalist by an id that stays unique when several of these controls
  // are on one page.
  const suggestions = useId();
  const { kind, profile } = info;
  const isNumeric = profile.customHint === "numeric";
  // The zeros only fill the hint when the profile has no range; the input is given the range
  // itself, and so no bounds in that case.
  const { min = 0, max = 0 } = profile.numericRange ?? {};
  // An emptied draft is "" and not undefined, so ?? keeps the field empty instead of bringing the
  // stored value back.
  const typed = link.draft ?? link.choice.thinkingCustom ?? "";
  const hint = isNumeric ? t("settings.thinkingCustomNumericHint", { min, max }) : t("settings.thinkingCustomEnumHint");

  /** The field shows what is typed; only a value that the model takes is stored. */
  function type(text: string) {
    const policy = policyOfCustom(kind, text);
    onChange(policy ? withPolicy(link, policy, text) : { ...link, draft: text });
  }
  return (
    <Field
      label={t("settings.thinkingCustomLabel")}
      hint={explained && hint}
      error={explained && !policyOfCustom(kind, typed) && t("settings.thinkingCustomInvalid")}
      className={classNames(styles.thinking)}
    >
      {isNumeric ? (
        <TextInput
          type="number"
          {...profile.numericRange}
          step={1}
          value={typed}
          onValueChange={(text, { event }) => {
            // A number field answers nothing for what is no number yet, and nothing would clear the policy.
            if (!(event.target as HTMLInputElement).validity.badInput) type(text);
          }}
        />
      ) : (
        <TextInput value={typed} onValueChange={type} spellCheck={false} list={explained ? suggestions : undefined} />
      )}
      {explained && !isNumeric && (
        <datalist id={suggestions}>
          {profile.customEnumValues?.map((each) => (
            <option key={each} value={each} />
          ))}
        </datalist>
      )}
    </Field>
  );
}

function notesOn({ choice }: ChainLink, info: ThinkingInfo, t: Lookup): string[] {
  const { profile, isBlocked, protocol } = info;
  const notes: string[] = [];
  // This asks the profile's own levels, not the list that blocking empties, so it can stand beside
  // the note on the protocol but is not caused by blocking.
  if (profile.levels.length === 0) notes.push(t("settings.thinkingPassthroughUnverified"));
  if (isBlocked) {
    const isAnthropic = protocol === "anthropic-compatible";
    const name = t(isAnthropic ? "settings.protocolAnthropicCompatible" : "settings.protocolOpenAICompatible");
    notes.push(t("settings.thinkingProtocolUnsupported", { protocol: name }));
  } else if (isStoredPolicyIllegal(info, choice)) notes.push(t("settings.thinkingStoredPolicyDropped"));
  return notes;
}

function factsOf({ profile, limits }: ThinkingInfo, t: Lookup): string {
  const returns = {
    none: t("settings.thinkingExternalNone"),
    "reasoning-field": t("settings.thinkingExternalReturns"),
    "thinking-blocks": t("settings.thinkingExternalReturns"),
    unknown: undefined,
  }[profile.externalForm];
  const limit = limits?.maxOutputTokens;
  // Without a limit this is falsy and the filter drops it, like the undefined of "unknown". With
  // neither fact the result is "", and no paragraph is drawn.
  const topped = limit && t("settings.thinkingOutputLimit", { limit: formatTokenLimit(limit) });
  return [returns, topped].filter(Boolean).join(" · ");
}
