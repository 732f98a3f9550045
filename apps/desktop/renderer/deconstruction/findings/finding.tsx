import { memo } from "react";
import { Badge } from "../../kit/badge";
import type { Lookup } from "../../locales/translate";
import type { FindingLike } from "./findings";
import styles from "./findings.module.css";

/** One thing that the book does, with the passages that show it. */
export const Finding = memo(function Finding({ finding, t }: { finding: FindingLike; t: Lookup }) {
  const { insight, elaboration, evidence, craftHint } = finding;
  return (
    <article className={styles.finding}>
      <h4>
        {insight}
        {typeof craftHint?.category === "string" && (
          <Badge>{t("decon.review.craftHintChip", { category: t(`craft.category.${craftHint.category}`) })}</Badge>
        )}
      </h4>
      <p>{elaboration}</p>
      {evidence.map(({ quote, paraRange: { start, end } }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the list is only read, and may hold a passage twice
        <blockquote key={at}>
          {quote.replace(/^#+ +/gm, "") /* the source is Markdown, and a passage may begin with a heading */}
          <small>{t("decon.review.evidencePara", { start, end })}</small>
        </blockquote>
      ))}
    </article>
  );
});
