/*
 * Sums up the state of a job in one notice. The kind of banner is derived from the job and the
 * review it waits for, and that kind picks the look, the text and the action. For a running job
 * the text follows the live event, with its pass, its unit and the time elapsed. Notes from the
 * event or about a changed text come after it.
 */
import type { DeconJobDetail, DeconReviewRow } from "@tessary/shared-contracts";
import { Button } from "../../kit/button";
import type { IconName } from "../../kit/icon";
import { Notice, type NoticeTone } from "../../kit/notice";
import { errorText } from "../../locales/error-text";
import type { Lookup } from "../../locales/translate";
import { formatElapsedMs } from "../../shell/format-elapsed";
import { type DeconBannerKind, deconBannerKind } from "../job-rules";
import { deconPassText } from "../pass-labels";
import styles from "./job-panel.module.css";
import { useElapsedMs, useLiveEvent } from "./live-event";
import { unitText } from "./unit-text";

/**
 * Typed by kind, so a new kind of banner does not compile without an entry here. An empty one
 * leaves tone and icon to the notice.
 */
const LOOKS: Readonly<Record<DeconBannerKind, { tone?: NoticeTone; icon?: IconName }>> = {
  pending: {},
  running: { tone: "work", icon: "play_circle" },
  "gate-paused": { tone: "author" },
  paused: { icon: "pause_circle" },
  capped: { tone: "warning", icon: "toll" },
  stale: { tone: "warning" },
  failed: { tone: "danger" },
  done: { icon: "check_circle" },
  cancelled: { icon: "block" },
};

interface JobBannerProps {
  detail: DeconJobDetail;
  /** What the job waits for. */
  waiting: DeconReviewRow | null;
  onOpenReading: () => void;
  t: Lookup;
}

/** What state the job is in, and what the author can do about it. */
export function JobBanner({ detail: { job, chapterLabels, freshReason }, waiting, onOpenReading, t }: JobBannerProps) {
  const event = useLiveEvent(job);
  const elapsedMs = useElapsedMs(event);
  // The rule takes a list of reviews, so no review becomes an empty list.
  const kind = deconBannerKind(job, waiting ? [waiting] : []);

  function text(): string {
    // The second test also tells TypeScript that there is a review whose checkpoint can be named.
    if (kind === "gate-paused" && waiting) {
      return t("decon.banner.gate-paused", { checkpoint: t(`decon.review.${waiting.checkpoint}`) });
    }
    // The kind is part of the key, so each kind but running needs a text under decon.banner. The
    // message is passed whatever the kind, and is empty when the job has no error.
    if (kind !== "running") return t(`decon.banner.${kind}`, { message: job.error ?? "" });
    // Before an event has named a pass there is no phase to tell, so the plain status stands in.
    if (!event?.pass) return t("decon.status.running");
    // An event may lack a unit; the falsy part is filtered out before joining, or a separator
    // would be left hanging.
    const phase = [deconPassText(event.pass, t), event.unit && unitText(event.unit, chapterLabels, t)];
    return t("decon.banner.running", {
      phase: phase.filter(Boolean).join(t("common.dot")),
      elapsed: formatElapsedMs(elapsedMs),
    });
  }
  return (
    <Notice
      {...LOOKS[kind]}
      actions={
        kind === "done" && (
          <Button small onClick={onOpenReading}>
            {t("decon.banner.openReading")}
          </Button>
        )
      }
    >
      {text()}
      {!waiting && event?.note && <span className={styles.note}>{errorText(event.note, t)}</span>}
      {freshReason === "stale" && <span className={styles.note}>{t("decon.banner.textChanged")}</span>}
    </Notice>
  );
}
