/*
 * Lets the user set line height, interface scale, reading font and wallpaper. Each control on the
 * page takes its value from the app store through a selector and answers a choice with
 * setPreferences and a patch of one key. No draft is kept here, so what is marked as chosen
 * follows from the store. The font and wallpaper sections subscribe on their own and need nothing
 * but the translator.
 */
import { INTERFACE_SCALE_PRESETS } from "@tessary/shared-contracts";
import { useMemo } from "react";
import { SettingRow } from "../../kit/setting-row";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { CHINESE_FONT_PRESETS, isFontInstalled } from "../../store/user-preferences/fonts";
import { OptionButtons } from "../controls/option-buttons";
import { SettingsHeader } from "../controls/settings-header";
import { FontPicker } from "./font-picker";
import { nearestPreset } from "./nearest-preset";
import { WallpaperSection } from "./wallpaper-section";

/**
 * The labels are written out because the number 2 would print as "2", not "2.0".
 */
const LINE_HEIGHT_OPTIONS = [
  { value: 1.5, label: "1.5" },
  { value: 1.75, label: "1.75" },
  { value: 2, label: "2.0" },
];

/**
 * CSS font weights. The same number is stored and used to draw its own button's label, so each
 * choice shows how heavy it is. Labels are kept as keys, as the translator is known only while
 * drawing.
 */
const WEIGHT_OPTIONS = [
  { value: 400, labelKey: "settings.fontWeightNormal" },
  { value: 500, labelKey: "settings.fontWeightMedium" },
  { value: 600, labelKey: "settings.fontWeightSemibold" },
  { value: 700, labelKey: "settings.fontWeightBold" },
];

/**
 * Stored as fractions, with 1 under the default's label. These go to the buttons as they are,
 * without nearestPreset, unlike the interface scale.
 */
const SCALE_OPTIONS = [
  { value: 0.9, labelKey: "settings.fontSizeSmall" },
  { value: 1, labelKey: "settings.fontSizeDefault" },
  { value: 1.15, labelKey: "settings.fontSizeLarge" },
  { value: 1.3, labelKey: "settings.fontSizeXLarge" },
];

export function AppearanceSettingsPage({ t }: { t: Lookup }) {
  const lineHeight = useAppStore((state) => state.editorLineHeight);
  // May lie between the presets. nearestPreset then only decides which button is marked: 0.9 marks
  // 85%, and the stored 0.9 stays until a button is chosen. The labels are rounded because 1.15 *
  // 100 gives 114.99999999999999, which should read 115%.
  const interfaceScale = useAppStore((state) => state.interfaceScale);
  // Taken without subscribing, as these are actions to call and not values to draw.
  const { setPreferences } = useAppStore.getState();
  return (
    <>
      <SettingsHeader title={t("settings.appearance")} />
      <SettingRow label={t("settings.editorLineHeight")}>
        <OptionButtons
          aria-label={t("settings.editorLineHeight")}
          options={LINE_HEIGHT_OPTIONS}
          value={lineHeight}
          onChoose={(editorLineHeight) => setPreferences({ editorLineHeight })}
        />
      </SettingRow>

      <SettingsHeader title={t("settings.interfaceScale")} subtitle={t("settings.interfaceScaleDesc")} />
      <SettingRow label={t("settings.interfaceScale")}>
        <OptionButtons
          aria-label={t("settings.interfaceScale")}
          options={INTERFACE_SCALE_PRESETS.map((scale) => ({ value: scale, label: `${Math.round(scale * 100)}%` }))}
          value={nearestPreset(interfaceScale, INTERFACE_SCALE_PRESETS)}
          onChoose={(interfaceScale) => setPreferences({ interfaceScale })}
        />
      </SettingRow>

      <ReadingFontSection t={t} />
      <WallpaperSection t={t} />
    </>
  );
}

function ReadingFontSection({ t }: { t: Lookup }) {
  const family = useAppStore((state) => state.readingFontFamily);
  const weight = useAppStore((state) => state.readingFontWeight);
  const scale = useAppStore((state) => state.readingFontScale);
  // Imported families are listed after the installed presets, with the name as both value and
  // label. Since they come from the store, a new import appears in the open picker's options
  // without a remount.
  const imported = useAppStore((state) => state.importedFontFamilies);
  const { setPreferences, importFonts } = useAppStore.getState();
  // Looks for the presets on mount and not at each draw. A font installed in the system while this
  // section is open is therefore not listed until the section is mounted again.
  const installed = useMemo(() => CHINESE_FONT_PRESETS.filter((preset) => isFontInstalled(preset.family)), []);
  return (
    <>
      <SettingsHeader title={t("settings.readingFont")} subtitle={t("settings.readingFontDesc")} />
      <SettingRow label={t("settings.fontFamily")}>
        <FontPicker
          aria-label={t("settings.fontFamily")}
          value={family}
          onChange={(readingFontFamily) => setPreferences({ readingFontFamily })}
          options={[...installed, ...imported.map((name) => ({ value: name, label: name }))]}
          defaultLabel={t("settings.fontFamilyDefault")}
          sampleText={t("settings.fontSample")}
          importLabel={t("settings.fontImport")}
          onImport={() => void importFonts()}
        />
      </SettingRow>
      <SettingRow label={t("settings.fontWeight")}>
        <OptionButtons
          aria-label={t("settings.fontWeight")}
          options={WEIGHT_OPTIONS.map(({ value, labelKey }) => ({
            value,
            label: <span style={{ fontWeight: value }}>{t(labelKey)}</span>,
          }))}
          value={weight}
          onChoose={(readingFontWeight) => setPreferences({ readingFontWeight })}
        />
      </SettingRow>
      <SettingRow label={t("settings.fontSize")}>
        <OptionButtons
          aria-label={t("settings.fontSize")}
          options={SCALE_OPTIONS.map(({ value, labelKey }) => ({ value, label: t(labelKey) }))}
          value={scale}
          onChoose={(readingFontScale) => setPreferences({ readingFontScale })}
        />
      </SettingRow>
    </>
  );
}
