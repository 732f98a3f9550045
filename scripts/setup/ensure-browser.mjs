import { spawnSync } from "node:child_process";
import { canInstallSystemPackages, installSystemPackages, windowPackages } from "./system-packages.mjs";

/** The window is drawn by an installed browser. Ends with a word on what to install where we may not do it ourselves. */
export async function ensureBrowser(buildDir) {
  const { findBrowser } = await import(new URL("main/find-browser.js", buildDir).href);
  const whyMissing = () => {
    try {
      findBrowser();
    } catch (error) {
      return error.message;
    }
  };
  if (whyMissing() && canInstallSystemPackages()) installSystemPackages(windowPackages());
  const reason = whyMissing();
  if (reason) {
    console.error(reason);
    process.exit(1);
  }
  if (lacksChineseFonts() && canInstallSystemPackages()) installSystemPackages(["fonts-noto-cjk"]);
  if (lacksChineseFonts()) {
    console.warn(
      "No Chinese font is installed, so the window can show empty boxes in place of its texts. Debian and Ubuntu have one in the package fonts-noto-cjk, Fedora in google-noto-sans-cjk-fonts, Arch in noto-fonts-cjk.",
    );
  }
}

/** Only Linux leaves them out, and only there is this program found. */
function lacksChineseFonts() {
  const { status, stdout } = spawnSync("fc-list", [":lang=zh"]);
  return status === 0 && stdout.length === 0;
}
