/*
 * Puts together the page for a project's setting cards and documents. The stored cards pass
 * through coerceAssetCards into rows, and these feed the list, the tab's count and the card that
 * is open beside it. The tab and the selection live in the store's settingView, the search text is
 * local, and the documents come from a hook of their own. Changes travel the other way: the form
 * hands its edit to ChosenCard, which writes the asset_cards field through updateField, and the
 * new value comes round again as rows.
 */
import { memo, useEffect, useMemo, useRef, useState } from "react";
import { Button } from "../kit/button";
import { Codex } from "../kit/codex";
import { EmptyState } from "../kit/empty-state";
import { Notice } from "../kit/notice";
import { Tabs } from "../kit/tabs";
import { TextInput } from "../kit/text-input";
import type { Lookup } from "../locales/translate";
import { useI18n } from "../locales/use-i18n";
import { requestConfirm } from "../shell/dialogs/request-confirm";
import { PageSkeleton } from "../shell/page-skeleton";
import { stillOpen } from "../store/project/still-open";
import { useAppStore } from "../store/use-app-store";
import { CardForm } from "./card-form/card-form";
import { removeCardById, replaceCardById } from "./card-list-edits";
import type { CardRecord } from "./card-paths";
import { type CardRow, cardStatus, coerceAssetCards, shownCard } from "./card-rows";
import { CardSummary } from "./card-summary";
import { isKnownCardType } from "./field-table";
import { NewCardMenu } from "./new-card-menu";
import { SettingCardList } from "./setting-card-list";
import { SettingDocsList } from "./setting-docs-list";
import { docsTab } from "./setting-documents";
import styles from "./setting-page.module.css";
import { useSettingDocs } from "./use-setting-docs";

/** The cards of everybody and everything in the work, and the documents about its world. */
export function SettingPage() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const projectPath = useAppStore((state) => state.currentProject?.path);
  const stored = useAppStore((state) => state.creativeFields.asset_cards);
  // The lock turns off the menu for new cards, makes the form read-only and brings up the notice
  // whose button toggles it.
  const isLocked = useAppStore((state) => state.fieldMetadata.asset_cards?.locked === true);
  // Until then there only seem to be none.
  const isRead = useAppStore((state) => state.projectDocumentHydrated);
  const { tab, selectedCardId } = useAppStore((state) => state.settingView);
  // Actions are taken from the store without a subscription, as the page need not render again for
  // them.
  const { hydrateSettingViewState, setSettingTab, toggleFieldLock } = useAppStore.getState();
  const [query, setQuery] = useState("");
  const docs = useSettingDocs(projectPath);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each project has a view of its own
  useEffect(() => hydrateSettingViewState(), [projectPath, hydrateSettingViewState]);

  // The rows keep their identity until the stored value changes, which spares the memoized
  // ChosenCard a render while somebody types in the search field.
  const rows = useMemo(() => coerceAssetCards(stored), [stored]);
  const shown = shownCard(rows, selectedCardId);
  // The stored tab is a wish, not a fact. With "docs" stored and a finished reading that found
  // nothing in a project without earlier documents, both flags are false and the page shows the
  // cards, though the store still says "docs".
  const { isShown: hasDocsTab, isActive: isOnDocs } = docsTab(tab, docs);
  return (
    <Codex
      title={t("settingPage.title")}
      tools={
        <>
          <NewCardMenu disabled={isLocked || !isRead} t={t} />
          <TextInput
            icon="search"
            placeholder={t("settingPage.toolbar.searchPlaceholder")}
            aria-label={t("settingPage.toolbar.searchPlaceholder")}
            value={query}
            onValueChange={(text) => {
              setQuery(text);
              // It finds cards, and nothing would seem to happen.
              if (isOnDocs) setSettingTab("cards");
            }}
          />
        </>
      }
      list={
        <Tabs
          value={isOnDocs ? "docs" : "cards"}
          onValueChange={setSettingTab}
          items={[
            { value: "cards", label: t("settingPage.tab.cards"), count: rows.length || (isRead ? 0 : undefined) },
            ...(hasDocsTab
              ? [{ value: "docs" as const, label: t("settingPage.tab.docs"), count: docs.entries.length }]
              : []),
          ]}
        >
          {isOnDocs ? (
            <SettingDocsList docs={docs} t={t} />
          ) : rows.length === 0 ? (
            isRead ? (
              <NoCards isLocked={isLocked} t={t} />
            ) : (
              <PageSkeleton variant="sidebar" />
            )
          ) : (
            <SettingCardList rows={rows} query={query} selectedId={shown?.id} t={t} />
          )}
        </Tabs>
      }
    >
      {isLocked && (
        <Notice
          icon="lock"
          className={styles.locked}
          actions={
            <Button small onClick={() => toggleFieldLock("asset_cards")}>
              {t("settingPage.locked.unlock")}
            </Button>
          }
        >
          {t("settingPage.locked.banner")}
        </Notice>
      )}
      {shown ? (
        <ChosenCard key={`${projectPath}\n${shown.id}`} row={shown} rows={rows} isLocked={isLocked} t={t} />
      ) : (
        rows.length > 0 && <p className={styles.hint}>{t("settingPage.selectHint")}</p>
      )}
    </Codex>
  );
}

/**
 * Comes up only when the project's document has been read and holds no cards. The lock bars making
 * a card by hand, but not the way to the agent.
 */
function NoCards({ isLocked, t }: { isLocked: boolean; t: Lookup }) {
  return (
    <EmptyState
      title={t("settingPage.empty.title")}
      actions={
        <>
          <Button primary onClick={() => useAppStore.getState().turnToAgent()}>
            {t("settingPage.empty.ctaAi")}
          </Button>
          <NewCardMenu variant="cta" disabled={isLocked} t={t} />
        </>
      }
    />
  );
}

interface ChosenCardProps {
  row: CardRow;
  /** All cards. */
  rows: readonly CardRow[];
  isLocked: boolean;
  t: Lookup;
}

/** What is typed here belongs to this card of this project, also when another one is open by the time it is stored. */
const ChosenCard = memo(function ChosenCard({ row, rows, isLocked, t }: ChosenCardProps) {
  // The lazy initializer calls stillOpen once, when the card is mounted, and the check it returns
  // is kept for as long as the card is shown. Calling it anew in each render would tie the check
  // to a later moment than the one at which this card was opened.
  const [isStillOpen] = useState(() => stillOpen(useAppStore.getState));
  // The status worked out for the row overrides the raw one, so the form and the rest of the page
  // agree on it. The object stays the same while the row does.
  const card = useMemo(() => ({ ...row.raw, status: cardStatus(row) }), [row]);
  const top = useRef<HTMLDivElement>(null);
  // The page gives this component a key of project path and card id, so another card is a fresh
  // mount. That is why an effect without dependencies is enough to bring each newly opened card
  // back to the top.
  useEffect(() => void top.current?.parentElement?.scrollTo(0, 0), []);

  function save(changed: CardRecord) {
    if (!isStillOpen()) return;
    // The cards are read from the store at the time of saving, not from the rows of the last
    // render. Otherwise a late save could put back an older list and undo changes to other cards.
    const { creativeFields, updateField } = useAppStore.getState();
    const cards = replaceCardById(creativeFields.asset_cards, changed);
    // Without a list from replaceCardById nothing is written.
    if (cards) updateField("asset_cards", cards);
  }
  async function askToDelete() {
    const isConfirmed = await requestConfirm({
      title: t("settingPage.action.delete"),
      message: t("settingPage.action.deleteConfirm", { name: row.name }),
      confirmLabel: t("common.delete"),
      variant: "danger",
    });
    // The dialog may stay open for long, so the project is checked again after the answer and not
    // only before the question.
    if (!isConfirmed || !isStillOpen()) return;
    const { creativeFields, updateField, selectSettingCard } = useAppStore.getState();
    const cards = creativeFields.asset_cards;
    // The card may have gone while the question was open. Then the field is left untouched, and
    // only the selection is cleared.
    if (coerceAssetCards(cards).some(({ id }) => id === row.id)) {
      updateField("asset_cards", removeCardById(cards, row.id));
    }
    selectSettingCard(null);
  }
  return (
    <div ref={top}>
      {isKnownCardType(row.type) ? (
        <CardForm
          card={card}
          type={row.type}
          onSave={save}
          readOnly={isLocked}
          onDeleteRequest={() => void askToDelete()}
          nameOf={(cardId) => rows.find(({ id }) => id === cardId)?.name}
          t={t}
        />
      ) : (
        <CardSummary row={row} t={t} />
      )}
    </div>
  );
});
