/*
 * Lets the author edit genre tags and world rules, and lists the commitments of the brief for
 * reading. Tags and commitments live in creative_brief, the rules in world_setting. What is being
 * typed stays in local state until storeField answers true, and then the input is emptied. Each
 * change hands over the whole field, with its other entries copied in.
 */
import { recordOf, recordsIn, textsIn } from "@tessary/shared-contracts";
import { useRef, useState } from "react";
import { Button } from "../kit/button";
import { Chip } from "../kit/chip";
import { ChipBox } from "../kit/chip-box";
import { Fold, useFold } from "../kit/fold";
import { IconButton } from "../kit/icon-button";
import { TextInput } from "../kit/text-input";
import { useI18n } from "../locales/use-i18n";
import { onEnter } from "../shell/keys";
import { useAppStore } from "../store/use-app-store";
import styles from "./overview.module.css";

/**
 * A pick is stored as a tag exactly as it stands here, whatever the language of the interface.
 */
export const PLAYBOOK_GENRE_QUICK_PICKS = ["玄幻仙侠", "都市职场", "言情", "历史穿越", "悬疑推理", "科幻末世"];

/**
 * What the genre promises the reader, and what never happens in this world. Enter adds what is typed, and so does leaving
 * the field.
 */
export function GenreContract() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const brief = useAppStore((state) => recordOf(state.creativeFields.creative_brief));
  const isRead = useAppStore((state) => state.projectDocumentHydrated);
  // Before the document is read this list can be empty without meaning anything, so the "empty"
  // text below waits for isRead.
  const commitments = recordsIn(brief?.commitments);
  return (
    <section className={styles.contract}>
      <h2>{t("overview.contractSection")}</h2>
      <GenreTags />
      <WorldRules />
      <h3>{t("overview.contractCommitments")}</h3>
      {commitments.length > 0 ? (
        <ul className={styles.rules}>
          {commitments.map(({ type, content }, position) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the list is only read
            <li key={position}>
              <span className={styles.faint}>{String(type)}</span>
              {String(content)}
            </li>
          ))}
        </ul>
      ) : (
        isRead && <p className={styles.faint}>{t("overview.contractCommitmentsEmpty")}</p>
      )}
    </section>
  );
}

function GenreTags() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const brief = useAppStore((state) => recordOf(state.creativeFields.creative_brief));
  const [typed, setTyped] = useState("");
  const picks = useFold(false);
  // Is null while the fold is closed. Leaving the input then counts as leaving for elsewhere, and
  // the typed text is added.
  const pickList = useRef<HTMLDivElement>(null);
  const tags = textsIn(brief?.genre_tags);

  // The order of the spread matters: the empty rawRequirement is a default that an existing brief
  // overrides, and genre_tags comes last to replace the old list. Without a brief the result is an
  // empty rawRequirement and the tags.
  const store = (genre_tags: string[]) => storeField("creative_brief", { rawRequirement: "", ...brief, genre_tags });
  const add = (text: string) => {
    const tag = text.trim();
    // Tags are unique, since they also serve as React keys. " 言情 " is stored as "言情"; typing it
    // again changes nothing and leaves the text in the input. The input is also kept when the
    // store refuses the change, so no typing is lost. A quick pick that is stored clears whatever
    // was half typed.
    if (tag && !tags.includes(tag) && store([...tags, tag])) setTyped("");
  };
  return (
    <>
      <h3>{t("overview.contractGenreTags")}</h3>
      <ChipBox>
        {tags.map((tag) => (
          <Chip
            key={tag}
            removeLabel={t("overview.contractGenreTagsRemove")}
            onRemove={() => store(tags.filter((other) => other !== tag))}
          >
            {tag}
          </Chip>
        ))}
        <input
          value={typed}
          aria-label={t("overview.contractGenreTags")}
          placeholder={t("overview.contractGenreTagsHint")}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={onEnter(() => add(typed))}
          onBlur={({ relatedTarget }) => {
            // A quick pick takes the place of what was typed.
            if (!pickList.current?.contains(relatedTarget)) add(typed);
          }}
        />
      </ChipBox>
      <Fold {...picks} className={styles.picks}>
        {t("overview.contractGenreTagsQuickPick")}
      </Fold>
      {picks.open && (
        <div ref={pickList} className={styles.pickList}>
          {PLAYBOOK_GENRE_QUICK_PICKS.filter((pick) => !tags.includes(pick)).map((pick) => (
            <Button key={pick} small onClick={() => add(pick)}>
              {pick}
            </Button>
          ))}
        </div>
      )}
    </>
  );
}

/**
 * Unlike tags, equal rules may stand side by side. They are therefore keyed and removed by
 * position, not by text.
 */
function WorldRules() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const world = useAppStore((state) => recordOf(state.creativeFields.world_setting));
  const [typed, setTyped] = useState("");
  const rules = textsIn(world?.world_constitution);

  // Spreading an undefined world adds nothing, so the first rule creates a world_setting with
  // world_constitution alone.
  const store = (world_constitution: string[]) => storeField("world_setting", { ...world, world_constitution });
  const add = () => {
    const rule = typed.trim();
    // Once Enter has stored the rule the input is empty, so leaving it afterwards adds nothing
    // more.
    if (rule && store([...rules, rule])) setTyped("");
  };
  return (
    <>
      <h3>{t("overview.contractWorldConstitution")}</h3>
      {rules.length > 0 && (
        <ul className={styles.rules}>
          {rules.map((rule, position) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the same rule may stand there twice
            <li key={position}>
              <span>{rule}</span>
              <IconButton
                icon="close"
                label={t("overview.contractWorldConstitutionRemove")}
                onClick={() => store(rules.toSpliced(position, 1))}
              />
            </li>
          ))}
        </ul>
      )}
      <TextInput
        value={typed}
        aria-label={t("overview.contractWorldConstitution")}
        placeholder={t("overview.contractWorldConstitutionHint")}
        onValueChange={setTyped}
        onKeyDown={onEnter(add)}
        onBlur={add}
      />
    </>
  );
}

/**
 * The answer tells whether the store took the value. Callers clear their input on true, so it must
 * be passed on.
 */
const storeField = (field: "creative_brief" | "world_setting", value: object): boolean =>
  useAppStore.getState().updateField(field, value);
