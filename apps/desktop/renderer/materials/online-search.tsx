/*
 * Searches online sources for a typed query, lists the hits with a checkbox beside each, and
 * imports the ticked addresses under one category. A new search empties the hits and ticks before
 * it asks, so what can be ticked comes from the latest answer. The import itself and `busy` come
 * in through the props; while `busy` is set, searching, ticking and importing are blocked. Nothing
 * is kept outside the component's own state.
 */
import { errorMessage, type MaterialOnlineCategory, type OnlineSourceHit } from "@tessary/shared-contracts";
import { useState } from "react";
import { Badge } from "../kit/badge";
import { Button } from "../kit/button";
import { Checkbox } from "../kit/checkbox";
import { Notice } from "../kit/notice";
import { TextInput } from "../kit/text-input";
import type { Lookup } from "../locales/translate";
import { onEnter } from "../shell/keys";
import { materialRequests } from "../store/materials/material-requests";
import { useAppStore } from "../store/use-app-store";
import styles from "./online-import-dialog.module.css";
import { CategoryField, type OnlineImportWayProps } from "./online-import-way";

/** Looks for pages in the web and in wikis, and imports those that are ticked. */
export function OnlineSearch({ busy, runImportUrls, t }: OnlineImportWayProps) {
  const [query, setQuery] = useState("");
  const [searching, setSearching] = useState(false);
  const [error, setError] = useState<string>();
  const [hits, setHits] = useState<readonly OnlineSourceHit[]>([]);
  // Set once an answer has come, and not reset. It keeps "nothing found" from showing before the
  // first search.
  const [hasSearched, setHasSearched] = useState(false);
  // Ticks are kept by address, apart from the hits.
  const [ticked, setTicked] = useState<ReadonlySet<string>>(new Set());
  const [category, setCategory] = useState<MaterialOnlineCategory>("other");
  // Builds a new set each time: React compares state by identity, so a changed but identical set
  // would not be rendered.
  const toggle = (url: string) =>
    setTicked((urls) => new Set(urls.has(url) ? [...urls].filter((other) => other !== url) : [...urls, url]));
  // Runs over the hits, so the addresses go out in the order of the list: ticking the third and
  // then the first sends first, third.
  const chosen = hits.map(({ url }) => url).filter((url) => ticked.has(url));

  async function handleSearch() {
    // Enter in the text field gets here without passing the button, so the button's conditions are
    // checked again.
    if (!query.trim() || searching || busy) return;
    setSearching(true);
    setError(undefined);
    setHits([]);
    // Without this, a page found again by the next search would come up already ticked.
    setTicked(new Set());
    try {
      const found = await materialRequests(useAppStore.desktop).searchOnlineSources({ query: query.trim() });
      setHits(found);
      setHasSearched(true);
      // The first hit that carries a hint decides and replaces the category chosen so far. With no
      // hint among the hits, the category stays.
      const hint = found.find(({ categoryHint }) => categoryHint)?.categoryHint;
      if (hint) setCategory(hint);
    } catch (reason) {
      setError(errorMessage(reason));
    }
    // Reached after success and failure alike, because the catch does not throw again.
    setSearching(false);
  }
  return (
    <div className={styles.way}>
      <div className={styles.search}>
        <TextInput
          icon="search"
          aria-label={t("materials.online.tabSearch")}
          value={query}
          onValueChange={setQuery}
          disabled={searching || busy}
          placeholder={t("materials.online.queryPlaceholder")}
          onKeyDown={onEnter(() => void handleSearch())}
        />
        <Button busy={searching} disabled={busy || !query.trim()} onClick={() => void handleSearch()}>
          {t(searching ? "materials.online.searching" : "materials.online.search")}
        </Button>
      </div>
      {error !== undefined && (
        <Notice tone="warning" role="alert">
          {t("materials.online.searchFailed", { message: error })}
        </Notice>
      )}
      {hasSearched && hits.length === 0 && !searching && error === undefined && (
        <p className={styles.faint}>{t("materials.online.searchEmpty")}</p>
      )}
      {hits.length > 0 && (
        <>
          <ul className={styles.hits}>
            {hits.map((hit) => (
              <li key={hit.url}>
                <Checkbox checked={ticked.has(hit.url)} disabled={busy} onCheckedChange={() => toggle(hit.url)}>
                  <Hit hit={hit} t={t} />
                </Checkbox>
              </li>
            ))}
          </ul>
          <CategoryField category={category} onChoose={setCategory} busy={busy} t={t} />
          <Button
            primary
            className={styles.import}
            busy={busy}
            disabled={chosen.length === 0}
            onClick={() => void runImportUrls(chosen, category)}
          >
            {busy ? t("materials.online.importing") : t("materials.online.importChecked", { count: chosen.length })}
          </Button>
        </>
      )}
    </div>
  );
}

/**
 * A source that begins with "wiki:" gets the wiki badge; whatever else it says counts as the web.
 */
const Hit = ({ hit: { source, title, snippet, url }, t }: { hit: OnlineSourceHit; t: Lookup }) => (
  <span className={styles.hit}>
    <span>
      <Badge>{t(source.startsWith("wiki:") ? "materials.online.sourceWiki" : "materials.online.sourceWeb")}</Badge>
      {title}
    </span>
    <span className={styles.snippet}>{snippet}</span>
    <span className={styles.address}>{url}</span>
  </span>
);
