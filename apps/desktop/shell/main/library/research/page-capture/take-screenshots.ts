/*
 * Saves pictures of a loaded page in the project's media folder and returns their paths in the
 * order taken. The height measured at the start decides whether it scrolls through the page in
 * steps of one viewport. Remarks and failures go into the caller's notes array, which is changed
 * in place.
 */
import { randomUUID } from "node:crypto";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { HiddenPage } from "@tessary/desktop-host";
import { errorMessage } from "@tessary/shared-contracts";
import { makeMediaFolder, pruneMediaDir } from "../../picture-reading/media-folder";
import { PAGE_HEIGHT, scrollTo } from "./page-scripts";

export const VIEWPORT = { width: 1280, height: 800 };
const MAX_SEGMENTS = 3;
const SCROLL_SETTLE_MS = 300;

/** Never fails: what went wrong is a note, and the pictures taken until then stay. */
export async function takeScreenshots(page: HiddenPage, projectDir: string, notes: string[]): Promise<string[]> {
  const images: string[] = [];
  try {
    const folder = makeMediaFolder(projectDir);
    const height = await pageHeight(page);
    const needed = Math.ceil(height / VIEWPORT.height);
    // A page of 5000 px needs ceil(5000 / 800) = 7 segments, which is more than 3, so it is
    // captured at 0, 800 and 1600 px.
    const isLong = needed > MAX_SEGMENTS;
    const start = Date.now();
    for (let segment = 0; segment < (isLong ? MAX_SEGMENTS : 1); segment++) {
      if (isLong) {
        await page.run(scrollTo(segment * VIEWPORT.height));
        await sleep(SCROLL_SETTLE_MS);
      }
      const png = await page.capture();
      if (png.length === 0) {
        notes.push(`第 ${segment + 1} 段截图为空，已跳过（隐藏窗口可能尚未完成绘制）。`);
        continue;
      }
      const path = join(folder, `render-${start}-${randomUUID().slice(0, 8)}-${segment}.png`);
      await writeFile(path, png);
      images.push(path);
    }
    if (isLong) {
      notes.push(`页面超长（约 ${height}px，需 ${needed} 段），仅截取前 ${MAX_SEGMENTS} 段。`);
      const newHeight = await pageHeight(page);
      // Growth of up to one viewport passes without a note: from 5000 px, one is due only above
      // 5800.
      if (newHeight > height + VIEWPORT.height)
        notes.push(`页面在滚动截图过程中继续增长（约 ${newHeight}px），底部内容未完整捕获。`);
    }
    await pruneMediaDir(folder);
  } catch (error) {
    notes.push(`截图失败（${errorMessage(error)}），本次仅返回文本。`);
  }
  return images;
}

/**
 * An answer that is no number counts as 0, which still leads to one capture.
 */
const pageHeight = async (page: HiddenPage): Promise<number> => Number(await page.run(PAGE_HEIGHT)) || 0;
