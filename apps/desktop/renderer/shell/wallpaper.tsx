import { Wallpaper } from "../kit/wallpaper";
import { useAppStore } from "../store/use-app-store";

/** The picture that the author has chosen for the window, if any. */
export function ChosenWallpaper() {
  const address = useAppStore((state) => state.wallpaperUrl);
  const opacity = useAppStore((state) => state.wallpaperOpacity);
  const frostBlur = useAppStore((state) => state.wallpaperFrostBlur);
  return address ? <Wallpaper address={address} opacity={opacity} frostBlur={frostBlur} /> : null;
}
