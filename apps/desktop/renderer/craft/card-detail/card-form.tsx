/*
 * Lets the author edit the fields of a card, each stored on its own through `savePatch`. Typed
 * text first passes `changeByText`, which gives no patch when nothing changed; the dispute chip
 * and the term choice build their patch directly. Apart from text being typed, the values come
 * from the `card` prop, so a stored change shows once the parent passes the new card. While a card
 * is rejected, its fields are disabled.
 */
import type { CraftCard } from "@tessary/shared-contracts";
import { FilterChip } from "../../kit/chip";
import { useCommittedField } from "../../kit/committed-field";
import { Field } from "../../kit/field";
import { Select } from "../../kit/select";
import { TextArea } from "../../kit/text-area";
import { TextInput } from "../../kit/text-input";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { baselineDraft, type CraftCardDraft, linesOf } from "../craft-view";
import styles from "./card-detail.module.css";
import { savePatch } from "./card-saves";
import { changeByText } from "./claim-draft";
import { TagList } from "./tag-list";
import { termGroups } from "./term-groups";

interface CardPartProps {
  card: CraftCard;
  t: Lookup;
}

export function CardForm({ card, t }: CardPartProps) {
  const isRejected = card.status === "rejected";
  return (
    <div className={styles.form}>
      <div className={styles.first}>
        <CardText card={card} field="title" t={t} />
        <TermChoice card={card} t={t} />
        <div className={styles.labelled}>
          <span>{t("craft.card.disputeToggle")}</span>
          <FilterChip
            pressed={card.dispute}
            disabled={isRejected}
            onPress={() => void savePatch(card, { dispute: !card.dispute })}
          >
            {t(card.dispute ? "craft.card.disputeOn" : "craft.card.disputeOff")}
          </FilterChip>
        </div>
      </div>
      <TagList card={card} t={t} />
      <CardText card={card} field="condensed" t={t} />
      <CardText card={card} field="points" t={t} />
      <CardText card={card} field="scenarios" t={t} />
      <CardText card={card} field="counterexamples" t={t} />
    </div>
  );
}

/**
 * Edits one text of the card. The title is the only field not committed while it is being typed.
 */
function CardText({ card, field, t }: CardPartProps & { field: keyof CraftCardDraft }) {
  const text = useCommittedField({
    stored: baselineDraft(card)[field],
    commitsWhileTyping: field !== "title",
    // Returns undefined when there is nothing to store, otherwise the promise of the save. A
    // repeated commit is quiet: its success goes untold, a refusal does not.
    commit(typed, isRepeated) {
      const patch = changeByText(card, field, typed);
      return patch && savePatch(card, patch, { quiet: isRepeated });
    },
  });
  // In these fields each line is one item of the claim.
  const isList = field !== "title" && field !== "condensed";
  // The box grows with the list: five items give five rows, none or one still gives two. The
  // condensed text has three whatever its length.
  const rows = isList ? Math.max(2, linesOf(text.value).length) : 3;
  return (
    <Field label={t(`craft.card.${field}`)} disabled={card.status === "rejected"}>
      {field === "title" ? (
        <TextInput {...text} />
      ) : (
        <TextArea {...text} rows={rows} placeholder={isList ? t("craft.card.listFieldPlaceholder") : undefined} />
      )}
    </Field>
  );
}

/**
 * Choosing the term that the card already has sends nothing.
 */
function TermChoice({ card, t }: CardPartProps) {
  const terms = useAppStore((state) => state.craftTerms);
  // The card's own term is passed along because it must be among the options even when it is not
  // active; otherwise the select would have no entry for its value. A pending term is marked by a
  // suffix.
  const options = termGroups(terms, card.termId).map((group) => ({
    heading: t(`craft.category.${group.category}`),
    options: group.terms.map(({ termId, name, status }) => ({
      value: termId,
      label: status === "pending" ? name + t("craft.terms.pendingSuffix") : name,
    })),
  }));
  return (
    <Field label={t("craft.card.term")} disabled={card.status === "rejected"}>
      <Select
        value={card.termId}
        options={options}
        disabled={card.status === "rejected"}
        onValueChange={(termId) => termId !== card.termId && void savePatch(card, { termId })}
      />
    </Field>
  );
}
