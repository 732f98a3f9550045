/*
 * Offers theme, language, update checks and the context redline on one page. Values come from
 * store selectors, and each choice goes back as a small patch through setPreferences, so the page
 * holds no state. The update button is the exception: it starts an action and changes no
 * preference here.
 */
import { REDLINE_PERCENT_MAX, REDLINE_PERCENT_MIN } from "@tessary/shared-contracts";
import { Button } from "../../kit/button";
import { SettingRow } from "../../kit/setting-row";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { OptionButtons } from "../controls/option-buttons";
import { SettingsHeader } from "../controls/settings-header";
import { SliderRow } from "./slider-row";

export function GeneralSettingsPage({ t }: { t: Lookup }) {
  const theme = useAppStore((state) => state.theme);
  // The choice itself, which can be "system". App translates with resolvedLocale instead, so the
  // two must not be mixed up. The names "English" and "中文" bypass the translator and stay readable
  // whatever language is on.
  const locale = useAppStore((state) => state.locale);
  // A plain boolean, so false is a real choice with a button of its own, not a missing value.
  const autoCheckUpdates = useAppStore((state) => state.autoCheckUpdates);
  // While this is empty the row shows the caption alone; with "1.2.0" it ends in " v1.2.0".
  const appVersion = useAppStore((state) => state.appVersion);
  // Read under a flat name but written nested, as contextCompaction: { redlinePercent }. Whoever
  // renames one side has to keep the store's link between the two. The slider's limits are the
  // shared constants, not numbers of this page.
  const redlinePercent = useAppStore((state) => state.contextRedlinePercent);
  const { setPreferences, checkForUpdate } = useAppStore.getState();
  const currentVersion = t("settings.currentVersion");
  return (
    <>
      <SettingsHeader title={t("settings.general")} />
      <SettingRow label={t("settings.theme")}>
        <OptionButtons
          aria-label={t("settings.theme")}
          options={[
            { value: "system", label: t("settings.themeSystem") },
            { value: "light", label: t("settings.themeLight") },
            { value: "dark", label: t("settings.themeDark") },
          ]}
          value={theme}
          onChoose={(theme) => setPreferences({ theme })}
        />
      </SettingRow>
      <SettingRow label={t("settings.language")}>
        <OptionButtons
          aria-label={t("settings.language")}
          options={[
            { value: "system", label: t("settings.languageSystem") },
            { value: "en-US", label: "English" },
            { value: "zh-CN", label: "中文" },
          ]}
          value={locale}
          onChoose={(locale) => setPreferences({ locale })}
        />
      </SettingRow>

      <SettingsHeader title={t("settings.updates")} subtitle={t("settings.updatesDesc")} />
      <SettingRow label={t("settings.autoCheckUpdates")}>
        <OptionButtons
          aria-label={t("settings.autoCheckUpdates")}
          options={[
            { value: true, label: t("settings.on") },
            { value: false, label: t("settings.off") },
          ]}
          value={autoCheckUpdates}
          onChoose={(autoCheckUpdates) => setPreferences({ autoCheckUpdates })}
        />
      </SettingRow>
      <SettingRow label={appVersion ? `${currentVersion} v${appVersion}` : currentVersion}>
        <Button onClick={() => void checkForUpdate()}>{t("topbar.checkForUpdate")}</Button>
      </SettingRow>

      <SettingsHeader title={t("settings.contextTitle")} subtitle={t("settings.contextCompactionDesc")} />
      <SliderRow
        label={t("settings.contextRedline")}
        hint={t("settings.contextRedlineHint")}
        value={redlinePercent}
        min={REDLINE_PERCENT_MIN}
        max={REDLINE_PERCENT_MAX}
        unit="%"
        onChange={(redlinePercent) => setPreferences({ contextCompaction: { redlinePercent } })}
      />
    </>
  );
}
