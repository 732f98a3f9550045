/*
 * Searches the project's files when Enter is pressed and lists the lines found, each with its
 * match marked. A request runs through `requests`, and its outcome arrives in `end`, which sets
 * hits, error and the answered query together. The drawing compares that query with the one in the
 * field to tell an empty answer from a question not asked yet. Pressing a hit opens the file at
 * its line and column.
 */
import type { SearchHit } from "@tessary/shared-contracts";
import { type KeyboardEvent, useRef, useState } from "react";
import { TextInput } from "../kit/text-input";
import { errorText } from "../locales/error-text";
import { useI18n } from "../locales/use-i18n";
import { isComposing } from "../shell/keys";
import { createLatestRequest, loading } from "../store/latest-request";
import { baseName, normalizePath } from "../store/project/project-paths";
import { useAppStore } from "../store/use-app-store";
import { openProjectFile } from "./open-project-file";
import styles from "./search-panel.module.css";

/**
 * Sent with the request and also compared with the number of hits: a full list of 100 brings up
 * the note that only the first ones are shown.
 */
const MAX_HITS = 100;

/** Finds lines in the files of the open project. */
export function SearchPanel() {
  const path = useAppStore((state) => state.currentProject?.path);
  // Hits belong to their project: the same path may exist in the next one.
  return <Search key={path} projectPath={path} />;
}

function Search({ projectPath }: { projectPath: string | undefined }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // The function itself is passed, so it runs once and every search of this panel goes through the
  // same object.
  const [requests] = useState(createLatestRequest);
  const [query, setQuery] = useState("");
  const [hits, setHits] = useState<readonly SearchHit[]>([]);
  const [isSearching, setIsSearching] = useState(false);
  const [error, setError] = useState<string>();
  /** What the hits answer. */
  const [answered, setAnswered] = useState("");
  const list = useRef<HTMLOListElement>(null);

  function search(event: KeyboardEvent) {
    const sought = query.trim();
    // Enter that merely confirms a word of the input method starts nothing, nor does a query of
    // spaces or a panel without a project.
    if (event.key !== "Enter" || isComposing(event) || !sought || !projectPath) return;
    // Ends a search either way; without a reason the former error is cleared. The list goes back
    // to its top, since the old position means nothing among new hits.
    const end = (found: readonly SearchHit[], reason?: string) => {
      setIsSearching(false);
      setHits(found);
      setAnswered(sought);
      setError(reason);
      list.current?.scrollTo({ top: 0 });
    };
    const load = loading({
      begin() {
        setIsSearching(true);
        setError(undefined);
      },
      ask: () => useAppStore.desktop.searchProject(projectPath, sought, MAX_HITS),
      end,
      // A failed search empties the list, so that no older hits stand under the error.
      fail: (reason) => end([], reason),
    });
    void requests.restart(sought, load);
  }

  // Nothing has been sought yet while the author types.
  const hasAnswer = answered !== "" && answered === query.trim();
  return (
    <section className={styles.panel} aria-label={t("nav.search")}>
      <TextInput
        autoFocus
        icon="search"
        className={styles.query}
        aria-label={t("nav.search")}
        placeholder={t("searchPanel.placeholder")}
        value={query}
        onValueChange={setQuery}
        onKeyDown={search}
      />
      <div role="status">
        {isSearching && <p className={styles.waiting}>{t("searchPanel.searching")}</p>}
        {!isSearching && error !== undefined && <p className={styles.error}>{errorText(error, t)}</p>}
        {!isSearching && error === undefined && hits.length === 0 && hasAnswer && (
          <p>{t("searchPanel.nothingFound")}</p>
        )}
        {!isSearching && hits.length === MAX_HITS && <p>{t("searchPanel.onlyFirst", { n: MAX_HITS })}</p>}
      </div>
      <ol ref={list}>
        {hits.map((hit) => (
          <li key={`${hit.path}:${hit.line}`}>
            <button type="button" onClick={() => openHit(hit)}>
              <span>
                {baseName(hit.path) || hit.path}
                <small>:{hit.line}</small>
              </span>
              <MatchInLine {...hit} />
            </button>
          </li>
        ))}
      </ol>
    </section>
  );
}

const LETTERS_BEFORE_MATCH = 12;
/** Han characters are twice as wide, and the match would be out of sight. */
const HAN = /\p{Script=Han}/u;
/** More than fits into the widest panel. */
const SHOWN_CHARACTERS = 200;

/**
 * With the match at 30, units 4 to 30 are taken: 26 units hold at least 13 characters even if each
 * is a pair, one more than the 12 shown, which is enough to decide on the "…". Plain letters then
 * show the last 12, and text with a Han character the last 6. With the match at 5, all five stand
 * there without a "…".
 */
function MatchInLine({ text, match: { start, end } }: SearchHit) {
  // Some characters are two units long.
  const before = [...text.slice(Math.max(start - 2 * LETTERS_BEFORE_MATCH - 2, 0), start)];
  const most = HAN.test(before.join("")) ? LETTERS_BEFORE_MATCH / 2 : LETTERS_BEFORE_MATCH;
  // Match and rest share this limit. A match of 30 leaves 170 units for what follows; one longer
  // than 200 is cut, and the rest is empty.
  const lastEnd = start + SHOWN_CHARACTERS;
  return (
    <span>
      {before.length > most && "…"}
      {before.slice(-most)}
      <mark>{text.slice(start, Math.min(end, lastEnd))}</mark>
      {text.slice(end, lastEnd)}
    </span>
  );
}

/** The caret stands before the match, and nothing is selected that the next key would replace. */
function openHit({ path, line, column }: SearchHit) {
  const project = useAppStore.getState().currentProject;
  // A hit's path has no leading "/", unlike an entry of the tree, so one is put between.
  if (project) void openProjectFile(useAppStore, normalizePath(`${project.path}/${path}`), { line, column });
}
