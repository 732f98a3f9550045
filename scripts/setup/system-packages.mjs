import { execFileSync, spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";

export const onPath = (program) =>
  (process.env.PATH ?? "").split(delimiter).some((folder) => folder && existsSync(join(folder, program)));

/** Only root on Debian, Ubuntu and their kin; everybody else is told what to install. */
export const canInstallSystemPackages = () => process.getuid?.() === 0 && onPath("apt-get");

/** What the window needs on a bare system: the browser that draws it, Chinese fonts, dialogs. */
export const windowPackages = () => [
  ...(isUbuntu() ? ["chromium-browser"] : ["chromium", "chromium-sandbox"]),
  "fonts-noto-cjk",
  "zenity",
];

/** Says so when it fails and leaves it to the caller whether that matters. */
export function installSystemPackages(names) {
  const missing = names.filter((name) => !isInstalled(name));
  if (missing.length === 0) return;
  console.log(`Installing ${missing.join(", ")} …`);
  try {
    apt("update");
    apt("install", "--yes", "--no-install-recommends", ...missing);
  } catch {
    console.warn(`apt-get could not install ${missing.join(", ")}.`);
  }
}

function apt(...args) {
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  execFileSync("apt-get", ["-qq", ...args], { stdio: ["ignore", "ignore", "inherit"], env });
}

function isInstalled(name) {
  const { stdout } = spawnSync("dpkg", ["--status", name], { encoding: "utf8" });
  return /^Status: .* installed$/m.test(stdout);
}

function isUbuntu() {
  return existsSync("/etc/os-release") && /^ID=ubuntu$/m.test(readFileSync("/etc/os-release", "utf8"));
}
