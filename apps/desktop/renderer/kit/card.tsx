import type { HTMLAttributes, ReactNode, Ref } from "react";
import styles from "./card.module.css";
import { classNames } from "./class-names";

interface CardProps extends Omit<HTMLAttributes<HTMLElement>, "title"> {
  /** "button" for a card that is opened by a press and holds no buttons of its own. */
  as?: "article" | "li" | "button" | "section";
  ref?: Ref<HTMLElement>;
  title?: ReactNode;
  /** Badges behind the title. */
  badges?: ReactNode;
  text?: ReactNode;
  children?: ReactNode;
}

/** A thing of its own that can be opened, moved or answered. `aria-selected` says that it is the chosen one. */
export function Card({ as = "article", ref, title, badges, text, className, children, ...rest }: CardProps) {
  const Element = as as "article";
  return (
    <Element
      {...(as === "button" && { type: "button" })}
      {...rest}
      ref={ref}
      data-kit="card"
      className={classNames(styles.card, className)}
    >
      {(title || badges) && (
        <span className={styles.title}>
          {title}
          {badges}
        </span>
      )}
      {text && <span className={styles.text}>{text}</span>}
      {children}
    </Element>
  );
}
