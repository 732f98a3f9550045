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
}
