import { mkdirSync, readFileSync, readlinkSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { homedir, hostname } from "node:os";
import { join } from "node:path";

export interface ProfileSettings {
  scale: number;
  locale: string;
}

interface Preferences {
  [name: string]: unknown;
  partition?: Record<string, unknown>;
  profile?: Record<string, unknown>;
}

/** Where the browser keeps what our pages store. */
export function profileFolder(program: string, userDataDir: string): string {
  // A browser from Ubuntu's snap store may not write into hidden folders, but has one of its own in the home folder.
  if (isSnap(program)) return join(homedir(), "snap", "chromium", "common", "tessary-browser");
  return join(userDataDir, "browser");
}

function isSnap(program: string): boolean {
  const file = realpathSync(program);
  return (
    file === "/usr/bin/snap" ||
    (file.endsWith("chromium-browser") && readFileSync(file, "latin1").includes("/snap/bin/"))
  );
}

/** Some of what the application wants of its window can be said only in the browser's own settings, before it starts. */
export function prepareProfile(profileDir: string, { scale, locale }: ProfileSettings): void {
  const folder = join(profileDir, "Default");
  const file = join(folder, "Preferences");
  mkdirSync(folder, { recursive: true });
  removeForeignLock(join(profileDir, "SingletonLock"));
  const before = readPreferences(file);
  const languages = [...new Set([locale, new Intl.Locale(locale).language, "en"])].join();
  const wanted: Preferences = {
    ...before,
    translate: { enabled: false },
    // Without an address nothing of the manuscript can be sent to a search engine; the browser's menu then offers none.
    default_search_provider_data: { template_url_data: { keyword: "none", short_name: "none", url: "" } },
    // Printed pages would carry the internal address.
    printing: { print_header_footer: false },
    credentials_enable_service: false,
    intl: { accept_languages: languages, selected_languages: languages },
    partition: { ...before.partition, default_zoom_level: { x: zoomLevel(scale) }, per_host_zoom_levels: {} },
    profile: {
      ...before.profile,
      // After a power cut the browser would offer to restore pages.
      exit_type: "Normal",
      // Several exports in a row need no permission, and a "no" of earlier times is forgotten.
      content_settings: {},
      default_content_setting_values: { automatic_downloads: 1 },
    },
  };
  writeFileSync(file, JSON.stringify(wanted));
}

/**
 * After a crash the browser's own lock stays behind. It takes it over, unless the machine has been renamed since: then it
 * refuses to start. That nobody else uses the profile is known before we come here.
 */
function removeForeignLock(lock: string): void {
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) rmSync(lock);
  } catch {
    // There is no lock.
  }
}

function readPreferences(file: string): Preferences {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return {}; // The first start, or a damaged file that the browser would discard too.
  }
}

/** The browser counts its zoom in steps of a fifth. */
const zoomLevel = (scale: number) => Math.log(scale) / Math.log(1.2);
