/*
 * Puts the whole sample page together. The store gives language and wallpaper, `SampleLanguage`
 * passes the language down to each `useSay`, and `LookSwitches` writes new choices to the store,
 * which renders this page again.
 */
import { Fragment } from "react";
import { useAppStore } from "../../store/use-app-store";
import { Wallpaper } from "../wallpaper";
import { Buttons, Choices, IconButtons, Inputs, Selects, SwitchesAndSliders } from "./buttons-and-fields";
import { Comparison, LineColours, Marks, Panes, Reports } from "./drawn-parts";
import { Dialogs, Menus, Toasts } from "./floating-parts";
import { LookSwitches } from "./look-switches";
import { PageParts } from "./page-parts";
import { Cards, Rows } from "./rows-and-cards";
import styles from "./sample-page.module.css";
import { SampleLanguage } from "./samples";

/** Every part once, in all its states. */
export function SamplePage() {
  // Also the key of the content below: going from "zh-CN" to "en-US" mounts all samples anew,
  // which resets their open dialogs and typed text. `LookSwitches` stands outside and is kept.
  const locale = useAppStore((state) => state.resolvedLocale);
  const wallpaper = useAppStore((state) => state.wallpaperUrl);
  const opacity = useAppStore((state) => state.wallpaperOpacity);
  const frostBlur = useAppStore((state) => state.wallpaperFrostBlur);
  // Tested here by hand, because this component stands above the provider: `useSay` would read the
  // context's default and not `locale`.
  const chinese = locale.startsWith("zh");
  return (
    <SampleLanguage value={locale}>
      {wallpaper && <Wallpaper address={wallpaper} opacity={opacity} frostBlur={frostBlur} />}
      <main className={styles.sheet}>
        <LookSwitches />
        {/* Anew in each language, so that inputs show its words. */}
        <Fragment key={locale}>
          <h1>{chinese ? "组件" : "The kit"}</h1>
          <p>{chinese ? "每样东西一次，带上它的全部状态。" : "Every part once, in all its states."}</p>
          <Buttons />
          <IconButtons />
          <Inputs />
          <Selects />
          <SwitchesAndSliders />
          <Choices />
          <Rows />
          <Cards />
          <Marks />
          <Menus />
          <Dialogs />
          <Toasts />
          <Reports />
          <Panes />
          <Comparison />
          <LineColours />
          <PageParts />
        </Fragment>
      </main>
    </SampleLanguage>
  );
}
