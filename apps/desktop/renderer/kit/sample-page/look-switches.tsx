/*
 * Offers the switches for theme, wallpaper, scale, language and reading font at the head of the
 * sample page. Values come from the app store and each choice goes back through `setPreferences`,
 * so no copy is kept here and the switches follow changes made elsewhere.
 */
import { useShallow } from "zustand/react/shallow";
import { useAppStore } from "../../store/use-app-store";
import { CHINESE_FONT_PRESETS } from "../../store/user-preferences/fonts";
import { Segmented } from "../segmented";
import { Select } from "../select";
import styles from "./sample-page.module.css";

/**
 * A picture drawn in the code, so no file has to be loaded. The encoding is needed because a bare
 * "#", as in the colours and in `url(#sky)`, would end the data of the address and begin a
 * fragment.
 */
const PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 160 90" preserveAspectRatio="none"><defs><linearGradient id="sky" y2="1" x2="0"><stop stop-color="#27485c"/><stop offset=".6" stop-color="#c98f5e"/><stop offset="1" stop-color="#f1dcb4"/></linearGradient></defs><path fill="url(#sky)" d="M0 0h160v90H0z"/><path fill="#16303f" d="M0 62q40-12 80 0t80 0v28H0z"/></svg>',
)}`;

const THEMES = [
  { value: "light", label: "浅色 Light" },
  { value: "dark", label: "深色 Dark" },
  { value: "system", label: "跟随系统 System" },
];
/**
 * Values are strings because `Segmented` takes strings; they must read exactly as
 * `String(interfaceScale)` gives them, so "1" and not "1.0". Rounding hides binary fractions: 1.15
 * times 100 comes to 114.99999999999999 and is shown as 115 %.
 */
const SCALES = ["0.8", "1", "1.15", "1.3"].map((value) => ({ value, label: `${Math.round(Number(value) * 100)} %` }));
const FONTS = [
  { value: "", label: "默认 Default" },
  ...CHINESE_FONT_PRESETS.map(({ value, label }) => ({ value, label })),
];

/** The author's own preferences, as every page has them: what is chosen here stays chosen. */
export function LookSwitches() {
  // The selector builds a new object at each call. `useShallow` compares its fields and hands back
  // the former object while they are equal; without it the store would seem changed at every look
  // and rendering could loop.
  const look = useAppStore(
    useShallow((state) => ({
      theme: state.theme,
      wallpaperUrl: state.wallpaperUrl,
      interfaceScale: state.interfaceScale,
      resolvedLocale: state.resolvedLocale,
      readingFontFamily: state.readingFontFamily,
    })),
  );
  // Read once without subscribing, since an action is needed here and not a value to be drawn.
  const { setPreferences } = useAppStore.getState();
  // The wallpaper switch knows two answers: whatever picture is set counts as "picture", while
  // choosing that answer puts in `PICTURE`.
  return (
    <div className={styles.looks}>
      <Segmented
        small
        aria-label="主题 Theme"
        value={look.theme}
        onValueChange={(theme) => setPreferences({ theme })}
        options={THEMES}
      />
      <Segmented
        small
        aria-label="壁纸 Wallpaper"
        value={look.wallpaperUrl ? "picture" : "none"}
        onValueChange={(choice) => setPreferences({ wallpaperUrl: choice === "picture" ? PICTURE : "" })}
        options={[
          { value: "none", label: "无壁纸 Plain" },
          { value: "picture", label: "壁纸 Picture" },
        ]}
      />
      <Segmented
        small
        aria-label="缩放 Scale"
        value={String(look.interfaceScale)}
        onValueChange={(scale) => setPreferences({ interfaceScale: Number(scale) })}
        options={SCALES}
      />
      <Segmented
        small
        aria-label="语言 Language"
        value={look.resolvedLocale}
        onValueChange={(locale) => setPreferences({ locale })}
        options={[
          { value: "zh-CN", label: "中文" },
          { value: "en-US", label: "English" },
        ]}
      />
      <Select
        aria-label="正文字体 Reading font"
        value={look.readingFontFamily}
        onValueChange={(readingFontFamily) => setPreferences({ readingFontFamily })}
        options={FONTS}
        style={{ width: "9rem" }}
      />
    </div>
  );
}
