/*
 * Shows a card's tags and lets the author add or remove them while earlier saves are still
 * unanswered. Each change goes to `createTagChanges`, which works out the whole new list and
 * stores it through `savePatch`.
 */
import type { CraftCard } from "@tessary/shared-contracts";
import { useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../kit/button";
import { Chip } from "../../kit/chip";
import { ChipBox } from "../../kit/chip-box";
import type { Lookup } from "../../locales/translate";
import { onEnter } from "../../shell/keys";
import styles from "./card-detail.module.css";
import { savePatch } from "./card-saves";
import { createTagChanges } from "./tag-changes";

/** Shows the tags that are stored: one that is being added appears with the answer. */
export function TagList({ card, t }: { card: CraftCard; t: Lookup }) {
  const [typed, setTyped] = useState("");
  // `changes` outlives many renders, and its save callback would otherwise keep the first card,
  // with an old title and status for `savePatch`.
  const latest = useRef(card);
  // Without a dependency list this runs after every commit, before the browser paints.
  useLayoutEffect(() => {
    latest.current = card;
  });
  // Made once, because it remembers the list last sent and counts the saves under way; a new one
  // for each render would forget both.
  const [changes] = useState(() => createTagChanges((tags) => savePatch(latest.current, { tags })));

  const isRejected = card.status === "rejected";
  // Enter, blur and the button all come here. Clicking the button blurs the input first: the blur
  // sends the tag and clears the text, and the click then adds an empty tag, which `changes`
  // ignores.
  function add() {
    setTyped("");
    void changes.add(card.tags, typed.trim());
  }
  return (
    <div className={styles.labelled}>
      <span>{t("craft.card.tags")}</span>
      <ChipBox>
        {card.tags.map((tag) => (
          <Chip
            key={tag}
            onRemove={isRejected ? undefined : () => void changes.remove(card.tags, tag)}
            removeLabel={t("craft.card.tagRemove", { tag })}
          >
            #{tag}
          </Chip>
        ))}
        {!isRejected && (
          <>
            <input
              value={typed}
              aria-label={t("craft.card.tagPlaceholder")}
              placeholder={t("craft.card.tagPlaceholder")}
              onChange={(event) => setTyped(event.target.value)}
              onKeyDown={onEnter(add)}
              onBlur={add}
            />
            <Button small quiet onClick={add}>
              {t("craft.card.tagAdd")}
            </Button>
          </>
        )}
      </ChipBox>
    </div>
  );
}
