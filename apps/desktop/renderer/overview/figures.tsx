/*
 * Shows the key numbers of the project in a row of tiles. Chapters and words come from the app
 * store, while health and world facts are handed in by the page. FigureText draws a number for
 * plain tiles and for the buttons that lead to the setting cards. Those buttons set the card
 * filter first and then change the page.
 */
import { errorMessage, recordsIn } from "@tessary/shared-contracts";
import { type KeyboardEvent, useEffect } from "react";
import { Icon, type IconName } from "../kit/icon";
import type { Lookup } from "../locales/translate";
import { formatCount } from "../shell/format-count";
import { useAppStore } from "../store/use-app-store";
import styles from "./overview.module.css";
import type { WorldFacts } from "./summarize-world";
import type { Health } from "./version-health";

/**
 * While health is undefined its tile is left out, so nothing is claimed before the first check has
 * answered.
 */
interface FiguresProps {
  t: Lookup;
  health: Health | undefined;
  world: WorldFacts;
}

export function Figures({ t, health, world }: FiguresProps) {
  const chapterCount = useAppStore((state) => state.novelChapters.length);
  const wordCount = useAppStore((state) => state.projectWordCount);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another chapter has words of its own
  useEffect(() => {
    // Runs on mount and again when the number of chapters changes. A failed count is logged and
    // does not disturb the page.
    const { refreshWordCount } = useAppStore.getState();
    refreshWordCount().catch((error) => console.warn("[overview] the words were not counted:", errorMessage(error)));
  }, [chapterCount]);

  return (
    <section className={styles.figures}>
      {health && <HealthTile t={t} health={health} />}
      <Figure icon="menu_book" value={chapterCount} label={t("overview.chapters")} />
      <Figure icon="text_fields" value={wordCount} label={t("overview.words")} />
      <SettingFigure t={t} type="character" value={world.characterCount} />
      <SettingFigure t={t} type="location" value={world.locations.length} />
    </section>
  );
}

const HEALTH_ICONS: Record<Health["status"], IconName> = { ok: "check_circle", warn: "warning", error: "error" };

function HealthTile({ t, health: { status, hintKey, values } }: { t: Lookup; health: Health }) {
  const hint = t(hintKey, values);
  return (
    <div className={styles.health} data-status={status} title={hint}>
      <b>
        <Icon name={HEALTH_ICONS[status]} className={styles.mark} />
      </b>
      <span>{hint}</span>
    </div>
  );
}

interface FigureProps {
  icon: IconName;
  value: number;
  label: string;
}

const Figure = (props: FigureProps) => (
  <div>
    <FigureText {...props} />
  </div>
);

function FigureText({ icon, value, label }: FigureProps) {
  // To read the plan of a long work takes seconds, in which it does not have "0 chapters".
  const isRead = useAppStore((state) => state.projectDocumentHydrated);
  // A count above 0 is shown at once, but a 0 shows as a dash until the document has been read: 0
  // unread gives "–", 0 read goes through formatCount.
  return (
    <>
      <b>{value > 0 || isRead ? formatCount(value) : "–"}</b>
      <span>
        <Icon name={icon} />
        {label}
      </span>
    </>
  );
}

/**
 * The keys are the type values that the cards carry, so they serve both to look up the icon and
 * label and to filter the cards.
 */
const SETTING_FIGURES = {
  character: { icon: "person", labelKey: "overview.characters" },
  location: { icon: "location_on", labelKey: "overview.locations" },
} as const;

interface SettingFigureProps {
  t: Lookup;
  type: keyof typeof SETTING_FIGURES;
  value: number;
}

/** Leads to the cards that it counts. */
function SettingFigure({ t, type, value }: SettingFigureProps) {
  const { icon, labelKey } = SETTING_FIGURES[type];
  // Handles the keys in place of the button's own click: preventDefault keeps Enter from jumping a
  // second time, and a held key, which repeats, jumps once.
  const hearKey = (event: KeyboardEvent) => {
    if (event.key !== "Enter" && event.key !== " ") return;
    event.preventDefault();
    if (!event.repeat) jumpToSettingCards(type);
  };
  return (
    <button type="button" title={t("nav.setting")} onClick={() => jumpToSettingCards(type)} onKeyDown={hearKey}>
      <FigureText icon={icon} value={value} label={t(labelKey)} />
    </button>
  );
}

function jumpToSettingCards(type: keyof typeof SETTING_FIGURES) {
  const { creativeFields, setSettingTypeFilter, setActivePage } = useAppStore.getState();
  // The figure can count places that have no card, because summarizeWorld falls back to the world
  // setting. With 3 such places and no location card, a filter on "location" would lead to an
  // empty list, so "all" is set.
  const hasCards = recordsIn(creativeFields.asset_cards).some((card) => card.type === type);
  setSettingTypeFilter(hasCards ? type : "all");
  setActivePage("setting");
}
