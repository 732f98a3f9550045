import { recordOf, recordsIn } from "@tessary/shared-contracts";
import { Checkbox } from "../../kit/checkbox";
import { useI18n } from "../../locales/use-i18n";
import { useAppStore } from "../../store/use-app-store";
import { CURVE_OVERLAY_KEYS, OVERLAY_KEYS } from "../vocabularies";
import styles from "./timeline-panel.module.css";

/** What the cards show besides their scene. A box without a curve keeps its choice until there is one. */
export function OverlayToolbar() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const overlays = useAppStore((state) => state.overlayToggles);
  const toggleOverlay = useAppStore((state) => state.toggleOverlay);
  const hasCurve = {
    emotion: useAppStore((state) => hasPoints(state.creativeFields.emotion_curve)),
    pacing: useAppStore((state) => hasPoints(state.creativeFields.pacing_curve)),
  };
  return (
    // biome-ignore lint/a11y/useSemanticElements: boxes in a bar are no form
    <div className={styles.overlays} role="group" aria-label={t("structure.overlay.title")}>
      {OVERLAY_KEYS.map((key) => (
        <Checkbox key={key} checked={overlays[key]} onCheckedChange={() => toggleOverlay(key)}>
          {t(`structure.overlay.${key}`)}
        </Checkbox>
      ))}
      <hr />
      {CURVE_OVERLAY_KEYS.map((key) => (
        <span key={key} title={hasCurve[key] ? undefined : t(`structure.overlay.${key}Missing`)}>
          <Checkbox checked={overlays[key]} disabled={!hasCurve[key]} onCheckedChange={() => toggleOverlay(key)}>
            {t(`structure.overlay.${key}`)}
          </Checkbox>
        </span>
      ))}
      <span title={t("structure.overlay.foreshadowHint")}>
        <Checkbox checked={false} disabled onCheckedChange={() => undefined}>
          {t("structure.overlay.foreshadow")}
        </Checkbox>
      </span>
    </div>
  );
}

/** Thousands of points are checked one by one only when they are to be shown. */
const hasPoints = (curve: unknown): boolean => recordsIn(recordOf(curve)?.points).length > 0;
