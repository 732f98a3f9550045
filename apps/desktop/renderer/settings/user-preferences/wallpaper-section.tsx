/*
 * Lets the user choose, preview, tune and remove the window's wallpaper. The desktop side handles
 * the picture's file, while the store keeps its address, opacity and blur. Choosing and resetting
 * wait for the desktop first and then change the address, from which the section redraws.
 */
import { useState } from "react";
import { Button } from "../../kit/button";
import { SettingRow } from "../../kit/setting-row";
import type { Lookup } from "../../locales/translate";
import { useAppStore } from "../../store/use-app-store";
import { SettingsHeader } from "../controls/settings-header";
import { SliderRow } from "./slider-row";
import styles from "./user-preferences.module.css";

/** The picture behind the whole window. */
export function WallpaperSection({ t }: { t: Lookup }) {
  // Empty means no wallpaper: the preview, the reset button and both sliders are then left out.
  const url = useAppStore((state) => state.wallpaperUrl);
  // A fraction in the store, a percentage on the slider. 0.29 * 100 gives 28.999999999999996,
  // hence the rounding to 29; on the way back 29 / 100 is stored.
  const opacity = useAppStore((state) => state.wallpaperOpacity);
  const frostBlur = useAppStore((state) => state.wallpaperFrostBlur);
  const { setPreferences } = useAppStore.getState();
  return (
    <>
      <SettingsHeader title={t("settings.background")} subtitle={t("settings.backgroundDesc")} />
      <SettingRow label={t("settings.background")}>
        <span className={styles.wallpaper}>
          {url ? <Preview key={url} url={url} /> : t("settings.backgroundNone")}
          <Button onClick={() => void chooseWallpaper()}>{t("settings.backgroundChoose")}</Button>
          {url && (
            <Button quiet onClick={() => void resetWallpaper()}>
              {t("settings.backgroundReset")}
            </Button>
          )}
        </span>
      </SettingRow>
      {url && (
        <>
          <SliderRow
            label={t("settings.backgroundOpacity")}
            value={Math.round(opacity * 100)}
            min={10}
            max={100}
            unit="%"
            onChange={(percent) => setPreferences({ wallpaperOpacity: percent / 100 })}
          />
          <SliderRow
            label={t("settings.backgroundFrost")}
            value={frostBlur}
            min={0}
            max={50}
            unit="px"
            onChange={(wallpaperFrostBlur) => setPreferences({ wallpaperFrostBlur })}
          />
        </>
      )}
    </>
  );
}

/**
 * Hides a picture that fails to load. The flag is not cleared here: the caller's key={url} mounts
 * a new Preview for each address, so one broken picture does not hide the next.
 */
function Preview({ url }: { url: string }) {
  const [isBroken, setIsBroken] = useState(false);
  return isBroken ? null : <img src={url} alt="" onError={() => setIsBroken(true)} />;
}

async function chooseWallpaper() {
  // After a failure warn returns undefined, so the check below leaves the old wallpaper in place.
  const picked = await useAppStore.desktop.importWallpaper().catch(warn);
  // Another picture under the old name would have the old address, and the page would show the old one from memory.
  if (picked) useAppStore.getState().setPreferences({ wallpaperUrl: `${picked.url}?v=${Date.now()}` });
}

async function resetWallpaper() {
  // A failure is logged and swallowed, so the address is emptied in either case.
  await useAppStore.desktop.clearWallpaper().catch(warn);
  useAppStore.getState().setPreferences({ wallpaperUrl: "" });
}

const warn = (error: unknown) => console.warn("[preferences] the wallpaper's file:", error);
