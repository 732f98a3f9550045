import { type KeyboardEvent, useId, useLayoutEffect, useMemo, useRef, useState } from "react";
import { Button } from "../kit/button";
import { IconButton } from "../kit/icon-button";
import { TextInput } from "../kit/text-input";
import { Tooltip } from "../kit/tooltip";
import { useI18n } from "../locales/use-i18n";
import { isComposing } from "../shell/keys";
import type { FindMode } from "../store/panels/editor-command";
import { useAppStore } from "../store/use-app-store";
import { computeMatches, type FindMatch } from "./compute-matches";
import styles from "./find-replace-bar.module.css";

/** What the bar needs of an editor. A new adapter tells it that the text has changed. */
export interface FindAdapter {
  getText(): string;
  /** Selects the match and brings it into view. The keyboard stays in the bar. */
  highlight(match: FindMatch): void;
  replaceOne(match: FindMatch, replacement: string): void;
  /** In ascending order and without overlaps. */
  replaceAll(matches: readonly FindMatch[], replacement: string): void;
}

/** A new one for each time that the author asks for the bar, which then takes the keyboard, also when it stands there. */
export interface FindWish {
  mode: FindMode;
}

interface FindReplaceBarProps {
  adapter: FindAdapter;
  onClose: () => void;
  wish: FindWish;
}

/**
 * Finds and replaces in the editor below. It selects only for what the author does here: while they type in the text, list
 * and count follow, and the text is left alone.
 */
export function FindReplaceBar({ adapter, onClose, wish }: FindReplaceBarProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [query, setQuery] = useState("");
  const [replacement, setReplacement] = useState("");
  const [caseSensitive, setCaseSensitive] = useState(false);
  const [active, setActive] = useState(0);
  const [isExpanded, setIsExpanded] = useState(false);
  const queryInput = useRef<HTMLInputElement>(null);
  const replaceRow = useId();

  const matches = useMemo(
    () => computeMatches(adapter.getText(), query, caseSensitive),
    [adapter, query, caseSensitive],
  );
  const activeIndex = active < matches.length ? active : 0;
  const hasMatches = matches.length > 0;

  useLayoutEffect(() => {
    queryInput.current?.focus();
    queryInput.current?.select();
    if (wish.mode === "replace") setIsExpanded(true);
  }, [wish]);

  const show = (found: readonly FindMatch[], index: number) => {
    const match = found[index] ?? found[0];
    setActive(match === found[index] ? index : 0);
    if (match) adapter.highlight(match);
  };
  const search = (nextQuery: string, nextCase: boolean) => {
    setQuery(nextQuery);
    setCaseSensitive(nextCase);
    show(computeMatches(adapter.getText(), nextQuery, nextCase), activeIndex);
  };
  const step = (by: 1 | -1) => {
    if (hasMatches) show(matches, (activeIndex + by + matches.length) % matches.length);
  };

  const replace = () => {
    const match = matches[activeIndex];
    if (!match) return;
    adapter.replaceOne(match, replacement);
    // The new text may hold the query itself: what was just written is passed over.
    const behind = match.start + replacement.length;
    const left = computeMatches(adapter.getText(), query, caseSensitive);
    show(
      left,
      Math.max(
        0,
        left.findIndex(({ start }) => start >= behind),
      ),
    );
  };
  const replaceAll = () => {
    if (hasMatches) adapter.replaceAll(matches, replacement);
  };

  const hearKey = (enter: (event: KeyboardEvent) => void) => (event: KeyboardEvent) => {
    if (isComposing(event) || (event.key !== "Enter" && event.key !== "Escape")) return;
    event.preventDefault();
    if (event.key === "Enter") enter(event);
    else onClose();
  };

  return (
    <search className={styles.bar}>
      <IconButton
        icon={isExpanded ? "expand_more" : "chevron_right"}
        label={t("findReplace.toggleReplace")}
        aria-expanded={isExpanded}
        aria-controls={replaceRow}
        onClick={() => setIsExpanded(!isExpanded)}
      />
      <div className={styles.row}>
        <TextInput
          ref={queryInput}
          className={styles.input}
          value={query}
          placeholder={t("findReplace.findPlaceholder")}
          aria-label={t("findReplace.findPlaceholder")}
          onValueChange={(text) => search(text, caseSensitive)}
          onKeyDown={hearKey((event) => step(event.shiftKey ? -1 : 1))}
        />
        <span className={styles.count} aria-live="polite">
          {hasMatches ? `${activeIndex + 1}/${matches.length}` : "0/0"}
        </span>
        <Tooltip label={t("findReplace.caseSensitive")} placement="bottom">
          <Button quiet small aria-pressed={caseSensitive} onClick={() => search(query, !caseSensitive)}>
            Aa
          </Button>
        </Tooltip>
        <IconButton icon="keyboard_arrow_up" label={t("findReplace.previous")} onClick={() => step(-1)} />
        <IconButton icon="keyboard_arrow_down" label={t("findReplace.next")} onClick={() => step(1)} />
        <IconButton icon="close" label={t("findReplace.close")} onClick={onClose} />
      </div>
      {isExpanded && (
        <div className={styles.row} id={replaceRow}>
          <TextInput
            className={styles.input}
            value={replacement}
            placeholder={t("findReplace.replacePlaceholder")}
            aria-label={t("findReplace.replacePlaceholder")}
            onValueChange={setReplacement}
            onKeyDown={hearKey(replace)}
          />
          <Button small disabled={!hasMatches} onClick={replace}>
            {t("findReplace.replace")}
          </Button>
          <Button small disabled={!hasMatches} onClick={replaceAll}>
            {t("findReplace.replaceAll")}
          </Button>
        </div>
      )}
    </search>
  );
}
