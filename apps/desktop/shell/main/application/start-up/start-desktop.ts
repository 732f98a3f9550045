/*
 * Gathers what the start needs from the build folder, the environment and the package version,
 * then hands it to startApplication together with a browser platform. DEVELOPMENT_SERVER decides
 * three things at once, which have to agree: whether the build counts as packaged, whether a
 * debugging port may be opened, and where the pages come from. The log travels as a function, so
 * startApplication chooses when it is opened.
 */
import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { type BrowserPlatformOptions, createBrowserPlatform } from "@tessary/desktop-host";
import { version } from "../../../../package.json";
import { DEVELOPMENT_SERVER } from "../../ground/development-server";
import type { Logger } from "../../ground/logging/process-logger";
import { CSP } from "../main-window/content-policy";
import { debuggingPort } from "../main-window/debugging-port";
import { UPDATE_REPO } from "../updates/published-release";
import { startApplication } from "./start-application";

export interface DesktopOptions extends Pick<BrowserPlatformOptions, "headless" | "extraBrowserFlags"> {
  /** Holds the built pages and the script that gives them the desktop API. */
  buildDir: string;
}

/** Starts the application in the browser of this machine. */
export async function startDesktop({ buildDir, headless, extraBrowserFlags = [] }: DesktopOptions): Promise<void> {
  // Without a development server the log is not opened here, because the conditional skips the
  // await along with the port.
  const port = DEVELOPMENT_SERVER ? debuggingPort(process.env.BRIMEL_CDP_PORT, await openLog()) : undefined;
  const platform = createBrowserPlatform({
    name: "Tessary",
    version,
    packaged: !DEVELOPMENT_SERVER,
    resourcesDir: join(buildDir, "..", "resources"),
    headless,
    extraBrowserFlags: port ? [...extraBrowserFlags, `--remote-debugging-port=${port}`] : extraBrowserFlags,
  });

  await startApplication({
    platform,
    openLog,
    home: homedir(),
    smokeMode: process.env.BRIMEL_SMOKE === "1",
    textThreadProgram: join(import.meta.dirname, "text-thread.js"),
    updateRepository: UPDATE_REPO,
    pages: DEVELOPMENT_SERVER
      ? { kind: "dev-server", address: DEVELOPMENT_SERVER }
      : { kind: "bundle", dir: join(buildDir, "renderer"), policy: CSP },
    bridge: readFileSync(join(buildDir, "page-bridge", "page-bridge.js"), "utf8"),
  });
}

/**
 * Imported on the call, so the logger's module does not load together with this one.
 */
async function openLog(): Promise<Logger> {
  const { getLogger } = await import("../../ground/logging/process-logger");
  return getLogger();
}
