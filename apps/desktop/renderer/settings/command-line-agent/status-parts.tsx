import type { ReactNode } from "react";
import { Button } from "../../kit/button";
import { Icon } from "../../kit/icon";
import { Notice } from "../../kit/notice";
import { Tooltip } from "../../kit/tooltip";
import { SettingsHeader } from "../controls/settings-header";
import styles from "./command-line-agent.module.css";

export function ReadingStatus({ children }: { children: ReactNode }) {
  return (
    <p className={styles.reading} role="status">
      <Icon name="progress_activity" small turning />
      {children}
    </p>
  );
}

interface UnreadableStatusProps {
  title: string;
  text: string;
  again: string;
  onAgain: () => void;
}

export function UnreadableStatus({ title, text, again, onAgain }: UnreadableStatusProps) {
  return (
    <section>
      <SettingsHeader title={title} />
      <Notice
        tone="danger"
        role="alert"
        actions={
          <Button small onClick={onAgain}>
            {again}
          </Button>
        }
      >
        {text}
      </Notice>
    </section>
  );
}

/** A line that says where something lies or how it stands. */
export function Fact({ label, children }: { label: string; children: ReactNode }) {
  return (
    <p className={styles.fact}>
      <span>{label}</span>
      {children}
    </p>
  );
}

export function PathOf({ path }: { path: string }) {
  return (
    <Tooltip label={path} placement="bottom">
      <code>{path}</code>
    </Tooltip>
  );
}

interface ObstacleProps {
  title: string;
  /** Rules or paths, as they are written. */
  names: readonly string[];
  /** What the author can do. */
  hint: string;
  /** In place of the names, where there are none. */
  unnamed?: string;
  actions?: ReactNode;
}

/** Something of the author's own that stands in the way, and that only they may change. */
export function Obstacle({ title, names, hint, unnamed, actions }: ObstacleProps) {
  return (
    <Notice tone="warning" role="alert" className={styles.obstacle} actions={actions}>
      <b>{title}</b>
      {names.length > 0 ? (
        <ul>
          {names.map((name) => (
            <li key={name}>
              <code>{name}</code>
            </li>
          ))}
        </ul>
      ) : (
        unnamed && <p>{unnamed}</p>
      )}
      <p>{hint}</p>
    </Notice>
  );
}
