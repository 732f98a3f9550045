/*
 * Renders the quoted passages behind a craft card and lets the author rank each one. A changed
 * rank goes out through the `judge` callback; nothing here keeps a copy of it. `Source` puts the
 * badges for where a passage comes from above its quote, and its button hands the passage to
 * `jumpTo`, which tries to open the derived text and reports the outcome to the author.
 */
import {
  CRAFT_TEACHING_RANKS,
  type CraftCard,
  type CraftCardReviewInput,
  type CraftTeaching,
} from "@tessary/shared-contracts";
import { Badge } from "../../kit/badge";
import { Button } from "../../kit/button";
import { Segmented } from "../../kit/segmented";
import { Tooltip } from "../../kit/tooltip";
import { toldText } from "../../locales/told-text";
import type { Lookup } from "../../locales/translate";
import { openDerivedText } from "../../material-library/open-derived-text";
import { tellAuthor } from "../../store/tell-author";
import { useAppStore } from "../../store/use-app-store";
import { craftRankLabelKey } from "../craft-view";
import styles from "./card-detail.module.css";

interface TeachingsProps {
  card: CraftCard;
  judge: (input: CraftCardReviewInput, successKey: string) => Promise<void>;
  t: Lookup;
}

/**
 * Indexed by a teaching's `originTier`, so a tier in use needs an entry here; `as const` keeps the
 * keys literal for that lookup.
 */
const ORIGIN_TIER_BADGE = {
  original: "craft.card.tierOriginal",
  community: "craft.card.tierCommunity",
  criticism: "craft.card.tierCriticism",
} as const;

/** The passages that bear out the card. */
export function Teachings({ card, judge, t }: TeachingsProps) {
  return (
    <section className={styles.teachings}>
      <h2>{t("craft.card.teachings", { count: card.teachings.length })}</h2>
      {card.teachings.map((teaching) => (
        <article key={teaching.teachingId}>
          <Source teaching={teaching} t={t} />
          <blockquote>{teaching.quote}</blockquote>
          {teaching.note !== null && <p>{toldText(teaching.note, t, "teaching.") ?? teaching.note}</p>}
          <Segmented
            small
            aria-label={teaching.author ?? t("craft.card.unknownAuthor")}
            disabled={card.status === "rejected"}
            value={teaching.rank}
            options={CRAFT_TEACHING_RANKS.map((rank) => ({ value: rank, label: t(craftRankLabelKey(rank)) }))}
            onValueChange={(rank) => {
              const teachingRank = { teachingId: teaching.teachingId, rank };
              // Picking the rank already in force sends nothing, so no needless review is saved
              // and no toast appears. The promise is dropped on purpose, since the handler has
              // nothing to do after it.
              if (rank !== teaching.rank) void judge({ cardId: card.cardId, teachingRank }, "craft.toast.rankSaved");
            }}
          />
        </article>
      ))}
    </section>
  );
}

/**
 * Both ends are shown even when they are equal: paragraphs 4 to 4 read "4–4".
 */
const range = (start: number, end: number) => `${start}–${end}`;

function Source({ teaching, t }: { teaching: CraftTeaching; t: Lookup }) {
  const { author, originKind, originTier, stale, anchor } = teaching;
  // A title of nothing but blanks counts as no title and gets the text without one. Otherwise the
  // title is passed on as it stands, because `trim` serves only the test.
  const book = teaching.bookTitle?.trim() ? teaching.bookTitle : undefined;
  const para = range(anchor.paraStart, anchor.paraEnd);
  const chars = range(anchor.charStart, anchor.charEnd);
  return (
    <header>
      <Badge>{author ?? t("craft.card.unknownAuthor")}</Badge>
      {originKind === "decon_instance" && (
        <Badge className={styles.study}>
          {book === undefined ? t("craft.card.originDeconNoTitle") : t("craft.card.originDecon", { book })}
        </Badge>
      )}
      {originTier && <Badge>{t(ORIGIN_TIER_BADGE[originTier])}</Badge>}
      {stale && (
        <Badge tone="warning" hint={t("craft.card.staleHint")}>
          {t("craft.badge.stale")}
        </Badge>
      )}
      <Tooltip label={t("craft.card.anchorHint", { para, chars })} placement="top" multiline>
        <Button small quiet icon="open_in_new" onClick={() => void jumpTo(teaching)}>
          {t("craft.card.anchorJump")}
        </Button>
      </Tooltip>
    </header>
  );
}

/**
 * Hands over the store itself, not a snapshot of its state. The quote goes along with the anchor,
 * and the paragraphs told on success come from the stored anchor, not from the answer.
 */
async function jumpTo({ materialId, quote, anchor }: CraftTeaching) {
  const opening = await openDerivedText(useAppStore, materialId, { quote, anchor });
  // Each outcome ends in one message with its own tone. Only "copied" reads a `path` from the
  // answer, which the switch on `outcome` makes available to it.
  switch (opening.outcome) {
    case "opened":
      return tellAuthor(useAppStore, "success", "craft.card.anchorOpened", {
        para: range(anchor.paraStart, anchor.paraEnd),
      });
    case "copied":
      return tellAuthor(useAppStore, "info", "craft.card.anchorPathCopied", { path: opening.path });
    case "missing":
      return tellAuthor(useAppStore, "warning", "craft.card.anchorMissing");
    case "failed":
      return tellAuthor(useAppStore, "error", "craft.card.anchorOpenFailed");
  }
}
