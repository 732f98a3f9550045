/*
 * Lists the imported addresses in the order they were started, each with a badge for its state
 * and, once settled, what came of it. It holds no state, so a row changes when the dialog passes
 * new pages.
 */
import { Badge } from "../kit/badge";
import { errorText } from "../locales/error-text";
import type { Lookup } from "../locales/translate";
import type { ImportedPage } from "./online-import-batch";
import styles from "./online-import-dialog.module.css";

/** What became of each address, the last at the end. */
export function OnlineImportResults({ pages, t }: { pages: readonly ImportedPage[]; t: Lookup }) {
  // Before the first import there is not even a heading.
  if (pages.length === 0) return null;
  return (
    <section className={styles.results}>
      <h3>{t("materials.online.resultTitle")}</h3>
      <ul>
        {pages.map((page, place) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same address can be imported again, and rows only join
          <li key={place}>
            <Result page={page} t={t} />
            <span className={styles.address}>{page.url}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}

/**
 * The two early returns narrow the type, so error and message can be read at the end.
 */
function Result({ page, t }: { page: ImportedPage; t: Lookup }) {
  if (page.status === "pending") return <Badge tone="work">{t("materials.online.importing")}</Badge>;
  if (page.status === "ok") {
    return (
      <>
        <Badge tone="success">{t(`materials.online.outcome.${page.outcome}`)}</Badge>
        <span>{page.name}</span>
        {page.truncated && <Badge tone="warning">{t("materials.online.resultTruncated")}</Badge>}
      </>
    );
  }
  // The kind of failure has a text of its own, and the message follows if it is not empty:
  // "fetch-failed" with "HTTP 404" shows both.
  return (
    <>
      <Badge tone="danger">{t("materials.online.resultFailed")}</Badge>
      <span>{t(`materials.online.failureKind.${page.error}`)}</span>
      {page.message && <span className={styles.reason}>{errorText(page.message, t)}</span>}
    </>
  );
}
