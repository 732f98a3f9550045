/*
 * Draws the cards as one flat run of headings and rows, under chips that filter by type. The rows
 * are grouped by filter and query, then flattened into lines that each carry a pixel height. From
 * these heights the slice in view is worked out, and only that slice is rendered. The filter and
 * the selected card live in the app store, while rows and query come from the parent.
 */
import { useMemo } from "react";
import { FilterChip } from "../kit/chip";
import { CodexRow } from "../kit/codex";
import { useLinesInView } from "../kit/lines-in-view";
import type { Lookup } from "../locales/translate";
import { useAppStore } from "../store/use-app-store";
import { CardBadges } from "./card-badges";
import { typeLabelFor } from "./card-labels";
import {
  CARD_GROUP_KEYS,
  type CardGroup,
  type CardRow,
  cardSummary,
  countByGroupKey,
  effectiveTypeFilter,
  groupCards,
} from "./card-rows";
import styles from "./setting-page.module.css";

interface SettingCardListProps {
  rows: readonly CardRow[];
  query: string;
  selectedId: string | undefined;
  t: Lookup;
}

/** All cards by their type, with filters above them. */
export function SettingCardList({ rows, query, selectedId, t }: SettingCardListProps) {
  const storedFilter = useAppStore((state) => state.settingView.typeFilter);
  const { setSettingTypeFilter } = useAppStore.getState();
  // Only the view falls back to "all"; the stored filter is left alone and applies again once a
  // card of its type exists.
  const filter = effectiveTypeFilter(storedFilter, rows);
  // Counted before the search, so the chips and their numbers stay the same while a query narrows
  // the list.
  const counts = useMemo(() => countByGroupKey(rows), [rows]);
  const lines = useMemo(() => linesOf(groupCards(rows, filter, query)), [rows, filter, query]);
  return (
    <>
      <div className={styles.filters}>
        <FilterChip pressed={filter === "all"} count={rows.length} onPress={() => setSettingTypeFilter("all")}>
          {t("settingPage.filter.all")}
        </FilterChip>
        {CARD_GROUP_KEYS.filter((key) => counts.has(key)).map((key) => (
          <FilterChip
            key={key}
            pressed={filter === key}
            count={counts.get(key)}
            onPress={() => setSettingTypeFilter(key)}
          >
            {typeLabelFor(key, t)}
          </FilterChip>
        ))}
      </div>
      {lines.length > 0 ? (
        <Lines lines={lines} selectedId={selectedId} t={t} />
      ) : (
        <p className={styles.hint}>{t("settingPage.filter.noMatch")}</p>
      )}
    </>
  );
}

/** A heading, or a card below it. */
type Line = { height: number } & ({ group: CardGroup } | { row: CardRow; summary: string | undefined });

/** With the room around it. */
const HEADING_PX = 36;
/**
 * Card heights serve both the reckoning of what is in view and the row's own style, so the two
 * agree.
 */
const CARD_PX = 34;
const CARD_WITH_SUMMARY_PX = 52;

const linesOf = (groups: readonly CardGroup[]): Line[] =>
  groups.flatMap((group) => [
    { group, height: HEADING_PX },
    ...group.rows.map((row) => {
      const summary = cardSummary(row);
      // A group of two cards, one of them with a summary, takes 36 + 34 + 52 = 122 pixels.
      return { row, summary, height: summary ? CARD_WITH_SUMMARY_PX : CARD_PX };
    }),
  ]);

/** A long saga has thousands of cards: only those in view are drawn. */
function Lines({ lines, selectedId, t }: { lines: readonly Line[]; selectedId: string | undefined; t: Lookup }) {
  // Keeps the same array until the lines change, so a new selection alone does not hand the hook
  // new heights.
  const heights = useMemo(() => lines.map(({ height }) => height), [lines]);
  const { list, first, end, paddingBlock } = useLinesInView(lines.length, heights);
  const { selectSettingCard } = useAppStore.getState();
  return (
    <div ref={list} style={{ paddingBlock }}>
      {lines.slice(first, end).map((line) => {
        // Only headings have `group`, so this check also tells the compiler that what remains is a
        // card.
        if ("group" in line) {
          return (
            <h2 key={line.group.key} className={styles.heading}>
              {typeLabelFor(line.group.key, t)} <small>{line.group.rows.length}</small>
            </h2>
          );
        }
        const { row, summary } = line;
        return (
          <CodexRow
            key={row.id}
            name={row.name}
            badges={<CardBadges row={row} t={t} />}
            summary={summary}
            current={row.id === selectedId}
            onClick={() => selectSettingCard(row.id)}
            className={styles.card}
            style={{ height: line.height }}
          />
        );
      })}
    </div>
  );
}
