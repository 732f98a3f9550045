import { type ComponentProps, type ReactNode, useState } from "react";
import styles from "./book.module.css";
import { classNames } from "./class-names";
import { Icon, type IconName } from "./icon";

interface BookProps extends Omit<ComponentProps<"button">, "name" | "type"> {
  /** Address of the cover picture. */
  cover?: string;
  /** Stands in for a cover that is missing or cannot be read. */
  icon: IconName;
  name?: ReactNode;
  /** The kind of work. */
  kind?: ReactNode;
  /** A place where a book will stand. */
  free?: boolean;
}

/** A work as it stands on the shelf. */
export function Book({ cover, icon, name, kind, free, className, ...rest }: BookProps) {
  const [unreadable, setUnreadable] = useState<string>();
  return (
    <button type="button" {...rest} className={classNames(styles.book, free && styles.free, className)}>
      <span className={styles.cover}>
        {cover && cover !== unreadable ? (
          <img src={cover} alt="" onError={() => setUnreadable(cover)} />
        ) : (
          <Icon name={icon} />
        )}
      </span>
      {name && <span className={styles.name}>{name}</span>}
      {kind && <span className={styles.type}>{kind}</span>}
    </button>
  );
}
