import type { CSSProperties } from "react";
import styles from "./wallpaper.module.css";

interface WallpaperProps {
  address: string;
  /** From 0.1 to 1. */
  opacity: number;
  /** In pixels. */
  frostBlur: number;
}

/** The author's picture behind the whole window. The root's `data-wallpaper` lets it show through. */
export function Wallpaper({ address, opacity, frostBlur }: WallpaperProps) {
  const frosted: CSSProperties = { filter: `blur(${frostBlur}px)`, scale: 1 + frostBlur / 400 };
  return (
    <div className={styles.wallpaper}>
      <img src={address} alt="" style={{ opacity, ...(frostBlur > 0 && frosted) }} />
    </div>
  );
}
