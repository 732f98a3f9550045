/*
 * Renders the form of one card: head, field groups for its type, relationships, free details and
 * the delete button. Controls do not build a card themselves; they hand `change` a function that
 * edits one. `change` runs it on the newest card, remembers the result and gives it whole to
 * `onSave`, from where it comes back as the `card` prop. The kind of a field decides which control
 * is drawn and which path helper applies what it commits.
 */
import { type AssetCardType, isFilledText, recordsIn } from "@tessary/shared-contracts";
import { useLayoutEffect, useRef } from "react";
import { Button } from "../../kit/button";
import { Checkbox } from "../../kit/checkbox";
import { Field } from "../../kit/field";
import { Fold, useFold } from "../../kit/fold";
import { FormGrid, wholeLine } from "../../kit/form";
import type { Lookup } from "../../locales/translate";
import { groupLabelFor, labelFor } from "../card-labels";
import {
  addChipValue,
  type CardRecord,
  commitNumberField,
  commitTextField,
  type EditedCard,
  getPathValue,
  removeChipValue,
  setCardDetails,
  setPathValue,
} from "../card-paths";
import { type CardField, displayGroups, type FieldGroup, isMainGroup, isUntitledGroup } from "../field-table";
import styles from "./card-form.module.css";
import { CardHead } from "./card-head";
import { FormChipsControl } from "./chips-control";
import { DetailsTable } from "./details-table";
import { FormNumberControl, FormSelectControl, FormTextControl } from "./text-controls";

interface CardFormProps {
  card: CardRecord;
  type: AssetCardType;
  /** Gets the whole card after each edit. */
  onSave: (card: CardRecord) => void;
  readOnly: boolean;
  /**
   * Only tells the parent that the button was pressed; the form removes nothing itself.
   */
  onDeleteRequest: () => void;
  /** Of any card, by its id. */
  nameOf: (cardId: unknown) => string | undefined;
  t: Lookup;
}

/** Changes the card as it is by then; without an answer, nothing is saved. */
type Change = (edit: (card: CardRecord) => EditedCard) => void;

/** Everything about one card. Give it a `key` that names the card. */
export function CardForm({ card, type, onSave, readOnly, onDeleteRequest, nameOf, t }: CardFormProps) {
  // The newest card known here: the one last drawn, or the result of an edit that the parent has
  // not drawn yet.
  const latest = useRef(card);
  // Runs only when `card` is another object, so a render for some other reason does not put back
  // the card from before a pending edit.
  useLayoutEffect(() => {
    latest.current = card;
  }, [card]);

  // Each edit starts from the result of the one before. If a name and a detail are committed in
  // one flush, the second edit gets the card that already has the new name, and its save does not
  // undo the first.
  const change: Change = (edit) => {
    const edited = readOnly ? undefined : edit(latest.current);
    // Nothing is saved for a read-only form, where the edit is not even run, or when the edit
    // returns undefined, as the head does for a value equal to the stored one.
    if (!edited) return;
    // Several fields may be saved at once, before any of them is drawn anew.
    latest.current = edited;
    onSave(edited);
  };
  const shared = { card, type, change, disabled: readOnly, t };
  return (
    <>
      <CardHead
        {...shared}
        onChange={(field, value) =>
          change((now) => (now[field] === value ? undefined : setPathValue(now, field, value)))
        }
      />
      {displayGroups(type).map((group) => (
        <GroupSection key={group.key} group={group} {...shared} />
      ))}
      <Relationships card={card} nameOf={nameOf} t={t} />
      <section className={styles.group}>
        <h3>{groupLabelFor("details", t)}</h3>
        <div className={styles.body}>
          <DetailsTable
            details={card.details}
            onCommit={(details) => change((now) => setCardDetails(now, details))}
            disabled={readOnly}
            t={t}
          />
        </div>
      </section>
      {!readOnly && (
        <Button quiet danger icon="delete" onClick={onDeleteRequest}>
          {t("settingPage.action.delete")}
        </Button>
      )}
    </>
  );
}

/**
 * What the form hands down unchanged through a group to its controls. `change` is the one way back
 * up.
 */
interface FieldsProps {
  card: CardRecord;
  type: AssetCardType;
  change: Change;
  disabled: boolean;
  t: Lookup;
}

/**
 * The controls exist only while the fold is open, so closing it unmounts them. `useFold` is told
 * whether this is a main group of the card's type.
 */
function GroupSection({ group, ...shared }: FieldsProps & { group: FieldGroup }) {
  const { type, t } = shared;
  const fold = useFold(isMainGroup(type, group.key));
  const isUntitled = isUntitledGroup(group);
  return (
    <section className={styles.group}>
      <Fold {...fold}>{groupLabelFor(group.key, t)}</Fold>
      {fold.open && (
        <FormGrid className={styles.body}>
          {group.fields.map((field) => {
            const control = <FieldControl field={field} isUntitled={isUntitled} {...shared} />;
            // The box of chips and a lone field are named by themselves.
            if (isUntitled)
              return (
                <div key={field.path} className={wholeLine}>
                  {control}
                </div>
              );
            // Here the `Field` carries the label, which is why the control gets no `aria-label` of
            // its own.
            return (
              <Field
                key={field.path}
                label={labelFor(type, field.path, t)}
                className={takesWholeLine(group, field) ? wholeLine : undefined}
              >
                {control}
              </Field>
            );
          })}
        </FormGrid>
      )}
    </section>
  );
}

/** Sentences need the room. The two sides of a secret stand side by side, and basic facts are a few words. */
function takesWholeLine({ key }: FieldGroup, { control }: CardField): boolean {
  // Chips take the whole line in any group. A textarea does so except among the secrets, and a
  // plain text except among the basics, so a plain text among the secrets still gets the full
  // width. Selects, numbers and checkboxes share a line.
  return (
    control === "string[]" || (control === "textarea" && key !== "secrets") || (control === "text" && key !== "basics")
  );
}

/**
 * Reads the stored value by the field's path and binds that same path into each commit. The edit
 * functions receive the card as `now`, and must use it instead of `card`, which may be older by
 * the time a control commits.
 */
function FieldControl({ field, isUntitled, ...shared }: FieldsProps & { field: CardField; isUntitled: boolean }) {
  const { card, type, change, disabled, t } = shared;
  const { path } = field;
  const value = getPathValue(card, path);
  const label = labelFor(type, path, t);
  // `value` is passed on as stored, of whatever kind, and the text and number controls decide what
  // they can show. The label is set only where no `Field` surrounds the control.
  const control = { value, disabled, "aria-label": isUntitled ? label : undefined };
  const commitText = (text: string) => change((now) => commitTextField(now, path, text));
  switch (field.control) {
    case "text":
    case "textarea":
      return <FormTextControl {...control} multiline={field.control === "textarea"} onCommit={commitText} />;
    // A select is a free text with suggestions, so it commits through the same helper as the text
    // fields and may store a word outside the vocabulary.
    case "select":
      return <FormSelectControl {...control} suggestions={field.vocabulary} onCommit={commitText} t={t} />;
    case "number":
      return (
        <FormNumberControl
          {...control}
          min={field.min}
          max={field.max}
          onCommit={(number) => change((now) => commitNumberField(now, path, number))}
        />
      );
    // The control reports one item to add or remove, never the whole list, so the list is built
    // from the newest card and not from the chips on screen.
    case "string[]":
      return (
        <FormChipsControl
          label={label}
          value={value}
          disabled={disabled}
          onAdd={(item) => change((now) => addChipValue(now, path, item))}
          onRemove={(item) => change((now) => removeChipValue(now, path, item))}
          t={t}
        />
      );
    // Anything but a stored `true` is drawn unticked, a missing value included.
    case "boolean":
      return (
        <Checkbox
          checked={value === true}
          disabled={disabled}
          onCheckedChange={(isTicked) => change((now) => setPathValue(now, path, isTicked))}
        />
      );
  }
}

/** Read-only: which card stands in which relation. One that is gone shows its id. */
function Relationships({ card: { relationships }, nameOf, t }: Pick<CardFormProps, "card" | "nameOf" | "t">) {
  // An entry without a text as `targetId` is left out, and the number in the heading counts just
  // the lines shown. With no entry left the whole section disappears. In a line, parts that are
  // missing drop out together with their dot.
  const relations = recordsIn(relationships).filter(({ targetId }) => typeof targetId === "string");
  if (relations.length === 0) return null;
  return (
    <section className={styles.group}>
      <h3>
        {groupLabelFor("relationships", t)} <small>{relations.length}</small>
      </h3>
      <div className={styles.body}>
        <ul>
          {relations.map(({ targetId, relationType, label }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two equal relations are allowed, and none is edited here
            <li key={at}>{[nameOf(targetId) ?? targetId, relationType, label].filter(isFilledText).join(" · ")}</li>
          ))}
        </ul>
        <p>{t("settingPage.relationships.readonlyHint")}</p>
      </div>
    </section>
  );
}
