import type { ReactNode } from "react";
import { IconButton } from "../../kit/icon-button";
import { Notice, type NoticeTone } from "../../kit/notice";
import styles from "./controls.module.css";

export type BannerKind = "error" | "warning" | "notice";

const TONES: Record<BannerKind, NoticeTone> = { error: "danger", warning: "warning", notice: "plain" };

interface SettingsBannerProps {
  kind: BannerKind;
  title?: ReactNode;
  /** With both, the author can close it. */
  onDismiss?: () => void;
  dismissLabel?: string;
  children?: ReactNode;
}

/** What went wrong, or what the author should know, above the fields it concerns. Only an error interrupts. */
export function SettingsBanner({ kind, title, onDismiss, dismissLabel, children }: SettingsBannerProps) {
  return (
    <Notice
      tone={TONES[kind]}
      role={kind === "error" ? "alert" : "status"}
      className={styles.banner}
      actions={
        onDismiss && dismissLabel && <IconButton icon="close" label={dismissLabel} onClick={() => onDismiss()} />
      }
    >
      {title && <strong className={styles.bannerTitle}>{title}</strong>}
      {children}
    </Notice>
  );
}
