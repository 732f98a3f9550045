import type { ReactNode } from "react";
import { classNames } from "./class-names";
import styles from "./page.module.css";

interface PageProps {
  className?: string;
  children: ReactNode;
}

/** A page that is read from top to bottom. Its parts are `section`s with an `h2`. */
export function Page({ className, children }: PageProps) {
  return <div className={classNames(styles.page, className)}>{children}</div>;
}

/** Sections side by side, where the page is wide enough. */
export function PageColumns({ className, children }: PageProps) {
  return <div className={classNames(styles.columns, className)}>{children}</div>;
}

/** Buttons in a line. */
export function ActionLine({ className, children }: PageProps) {
  return <div className={classNames(styles.actions, className)}>{children}</div>;
}
