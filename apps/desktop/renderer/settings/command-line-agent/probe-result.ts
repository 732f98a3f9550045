/*
 * Turns the last probe of a login into a text and a chip colour. No snapshot means not probed yet,
 * which is neutral and not an error.
 */
import type { CliProbeSnapshot } from "@tessary/shared-contracts";
import type { Lookup } from "../../locales/translate";
import type { StateTone } from "../controls/state-chip";

export function statusTextOf(snapshot: CliProbeSnapshot | undefined, t: Lookup): string {
  if (!snapshot) return t("settings.cliProbeUnprobed");
  if (snapshot.status === "ok") return t("settings.cliProbeStatusOk", { time: formatProbeTime(snapshot.probedAt) });
  // Any status other than "ok" and "auth-dead" reads as a plain failure.
  return t(snapshot.status === "auth-dead" ? "settings.cliProbeAuthDead" : "settings.cliProbeFailed");
}

export function toneOf(snapshot: CliProbeSnapshot | undefined): StateTone {
  if (!snapshot) return "neutral";
  return snapshot.status === "ok" ? "positive" : "error";
}

/** Local time as "09:05"; empty for a text that is no date. */
export function formatProbeTime(iso: string): string {
  const time = new Date(iso);
  if (Number.isNaN(time.getTime())) return "";
  // Hours 9 and minutes 5 become "09" and "05", then "09:05".
  return [time.getHours(), time.getMinutes()].map((part) => String(part).padStart(2, "0")).join(":");
}
