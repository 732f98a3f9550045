/*
 * Draws the differences between two values of a plan field as a list of added, changed and removed
 * things, each with its old and new members. planChanges finds the differences, and this code puts
 * them into words: ids become names, stored codes become translated labels, and places counted
 * from 0 are counted from 1. The names come from the store's plan together with the proposed
 * value, and travel with the translator as one `Words` object through the helpers. MemberChanges
 * and useWords are exported, so they can serve other views too.
 */
import { assetCardTypeSchema, isFilledText, isRecord } from "@tessary/shared-contracts";
import { useMemo, useState } from "react";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { chapterOfScene } from "../../locales/chapter-of-scene";
import type { Lookup } from "../../locales/translate";
import { fieldI18nKey, groupLabelFor } from "../../setting-cards/card-labels";
import { useAppStore } from "../../store/use-app-store";
import { textOr } from "../labels/text-or";
import { TAGS } from "./change-tags";
import styles from "./outline-diff-view.module.css";
import { type MemberChange, namesById, ownName, planChanges, type ThingChange } from "./plan-changes";

/** A first plan has thousands of things. */
const SHOWN_AT_FIRST = 60;

interface PlanChangesViewProps {
  field: string;
  before: unknown;
  after: unknown;
  t: Lookup;
}

/** What a proposal changes in the plan, in the author's words. */
export function PlanChangesView({ field, before, after, t }: PlanChangesViewProps) {
  const changes = useMemo(() => planChanges(before, after), [before, after]);
  // Decided on the first render only. With 61 changes, 60 are drawn and the button offers the
  // remaining 1; with 60 there is no button.
  const [showsAll, setShowsAll] = useState(changes.length <= SHOWN_AT_FIRST);
  const words = useWords(after, t);
  return (
    <div className={styles.diff}>
      <ul>
        {(showsAll ? changes : changes.slice(0, SHOWN_AT_FIRST)).map((change, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the changes of a proposal keep their places
          <Thing key={at} change={change} name={nameOf(change, field, words)} words={words} />
        ))}
      </ul>
      {!showsAll && (
        <Button small quiet onClick={() => setShowsAll(true)}>
          {t("creative.patch.showRest", { count: changes.length - SHOWN_AT_FIRST })}
        </Button>
      )}
    </div>
  );
}

/**
 * A new member whose value equals the heading is left out, so an added scene does not show its
 * title twice. A changed title has an old value and stays.
 */
function Thing({ change, name, words }: { change: ThingChange; name: string; words: Words }) {
  const { kind, thing, members } = change;
  return (
    <li className={styles.card} data-kind={kind}>
      <span>
        <Badge tone={TAGS[kind].tone}>{words.t(`creative.patch.${kind}`)}</Badge> <b>{name}</b>
      </span>
      <MemberChanges
        thing={thing}
        members={members.filter(({ before, after }) => before !== undefined || after !== name)}
        words={words}
      />
    </li>
  );
}

interface MemberChangesProps {
  thing: ThingChange["thing"];
  members: readonly MemberChange[];
  words: Words;
}

/** What each part of a thing was and would be. */
export const MemberChanges = ({ thing, members, words }: MemberChangesProps) =>
  members.map(({ path, before, after }) => {
    const { t } = words;
    const textOf = (value: unknown) =>
      cardWord(thing, path, value, t) ?? placeWord(path, value, t) ?? valueText(value, words);
    // An empty old text is not drawn at all, but an empty new one becomes a dash, so that a value
    // taken away can be seen.
    const [old, proposed] = [textOf(before), textOf(after)];
    return (
      <dl key={path} className={styles.text}>
        <dt>{labelOf(thing, path, t)}</dt>
        <dd>
          {old && <del>{old}</del>}
          <span>{proposed || "—"}</span>
        </dd>
      </dl>
    );
  });

/** A setting card has words of its own for these. */
function cardWord({ type }: ThingChange["thing"], path: string, value: unknown, t: Lookup): string | undefined {
  // Both conditions matter: paths such as "status" also occur on things that are not setting
  // cards, and those go on to the general wording.
  const isOfCard = assetCardTypeSchema.safeParse(type).success && ["type", "status", "tier"].includes(path);
  return isOfCard && isFilledText(value) ? t(`settingPage.${path}.${value}`) : undefined;
}

/** Stored places count from 0, the author's from 1. */
function placeWord(path: string, value: unknown, t: Lookup): string | undefined {
  if (typeof value !== "number") return undefined;
  if (path === "presentationOrder.chapter") return chapterOfScene(value, t);
  // Position 0 becomes "1". Numbers at other paths return undefined and are left to valueText.
  return path === PLACE_IN_CHAPTER ? String(value + 1) : undefined;
}

const PLACE_IN_CHAPTER = "presentationOrder.pos";

interface Words {
  names: ReadonlyMap<string, string>;
  t: Lookup;
}

/** With the names that things have in the plan, and would have in `after`. */
export function useWords(after: unknown, t: Lookup): Words {
  const plan = useAppStore((state) => state.creativeFields);
  // Later values overwrite earlier names, so `after` must come last: a renamed thing goes by its
  // proposed name, while one that is removed keeps the name it has in the plan.
  const names = useMemo(() => namesById(...Object.values(plan), after), [plan, after]);
  return { names, t };
}

/** A thing without a name is called by those that it belongs to. */
function nameOf({ list, thing }: ThingChange, field: string, words: Words): string {
  // Its own title, name, label or summary comes first; the ids below are a fallback.
  const called = ownName(thing);
  if (called) return called;
  const { from, to, promiseId, sceneRef, refId, characterId, arcRef, episodeId } = thing;
  // A thing with `from` is a link and is called by its two ends, as in "灯油 → 靠岸". Others take one
  // owner and one place: arcRef "growth:c1" with episodeId "e4" gives "祝小满 · 渡口".
  const belongsTo = isFilledText(from)
    ? [from, to]
    : [promiseId ?? arcRef ?? characterId ?? refId, sceneRef ?? episodeId];
  // An id without a known name is dropped, as is a missing one, which String turns into
  // "undefined". One name alone is enough for the heading.
  const names = belongsTo.flatMap((id) => nameOfId(String(id), words) ?? []);
  if (names.length > 0) return names.join(isFilledText(from) ? " → " : " · ");
  // An empty `list` means the change belongs to the field itself, so the field's own label is
  // used.
  return list ? memberLabel(list, words.t) : words.t(`creative.tabs.${field}`);
}

/** A character's growth is an arc, which is named after the character's card. */
const nameOfId = (id: string, { names }: Words): string | undefined => names.get(id.replace(/^growth:/, ""));

function labelOf(thing: ThingChange["thing"], path: string, t: Lookup): string {
  if (path === PLACE_IN_CHAPTER) return t("creative.member.placeInChapter");
  const type = assetCardTypeSchema.safeParse(thing.type).data;
  // Only the first step of the path is looked up: "presentationOrder.chapter" takes the label of
  // "presentationOrder".
  const [group = ""] = path.split(".");
  // The empty fallback lets the chain below go on from the card's own label to the member's, and
  // at last to the group's.
  const ofCard = type && textOr("", fieldI18nKey(type, path), t);
  return ofCard || textOr("", `creative.member.${group}`, t) || groupLabelFor(group, t);
}

const memberLabel = (name: string, t: Lookup): string => textOr(name, `creative.member.${name}`, t);

/**
 * Turns a stored value of any shape into text, calling itself for list items and members. Null and
 * undefined become "", which callers filter out or replace.
 */
function valueText(value: unknown, words: Words): string {
  const { t } = words;
  if (value === undefined || value === null) return "";
  if (typeof value === "boolean") return t(value ? "creative.patch.yes" : "creative.patch.no");
  // A string is tried as an id first, then as a coded value, and otherwise shown as it is.
  if (typeof value === "string") return nameOfId(value, words) ?? textOr(value, `creative.value.${value}`, t);
  if (Array.isArray(value)) {
    const texts = value.map((item) => valueText(item, words)).filter((text) => text !== "");
    // Records and texts that end like a sentence go on lines of their own, while short words share
    // one line. ["雾。", "灯"] takes two lines because one item ends with a full stop.
    const areSentences = value.some(isRecord) || texts.some((text) => /[。！？…!?.]$/.test(text));
    return texts.join(areSentences ? "\n" : t("common.listSeparator"));
  }
  if (!isRecord(value)) return String(value);
  const members = Object.entries(value).filter(([name]) => name !== "id");
  return members
    .map(([, member]) => valueText(member, words))
    .filter((text) => text !== "")
    .join(" · ");
}
