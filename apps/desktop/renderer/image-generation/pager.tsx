/*
 * Draws the previous and next buttons with the position between them; it keeps no state, so the
 * caller must pass the new `page` back after `onChange`.
 */
import { Button } from "../kit/button";
import type { Lookup } from "../locales/translate";
import styles from "./image-gen-editor.module.css";

interface PagerProps {
  /** Counted from 0. */
  page: number;
  /**
   * A count, not an index: of 3 pages the last is page 2.
   */
  total: number;
  onChange: (page: number) => void;
  t: Lookup;
}

export function Pager({ page, total, onChange, t }: PagerProps) {
  return (
    <nav aria-label="Pagination" className={styles.pager}>
      <Button small quiet disabled={page === 0} onClick={() => onChange(page - 1)}>
        {t("imageGen.pager.prev")}
      </Button>
      <span role="status">{t("imageGen.pager.status", { current: page + 1, total })}</span>
      <Button small quiet disabled={page === total - 1} onClick={() => onChange(page + 1)}>
        {t("imageGen.pager.next")}
      </Button>
    </nav>
  );
}
