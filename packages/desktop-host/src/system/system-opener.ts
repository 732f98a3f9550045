import { spawn } from "node:child_process";
import { access } from "node:fs/promises";
import { dirname, isAbsolute } from "node:path";
import { pathToFileURL } from "node:url";
import type { SystemOpener } from "../platform";
import { moveToTrash } from "./trash";

/** Some systems start the program behind a path and wait for it: one that still runs by then has opened. */
const OPENED_AFTER_MS = 3000;

interface SystemCommand {
  program: string;
  args: string[];
}

/** Hands paths and links to the programs that the author's system has for them. */
export function createSystemOpener(): SystemOpener {
  const openPath = async (path: string) => {
    const refusal = await unopenable(path);
    return refusal ?? run(commandsOf[family].open(path));
  };
  return {
    openPath,
    async revealPath(path) {
      if (await unopenable(path)) return;
      const failure = await run(commandsOf[family].reveal(path));
      // Without a file manager that can point at a file, its folder says nearly as much.
      if (failure) await openPath(dirname(path));
    },
    openLink(httpsUrl) {
      const { protocol, href } = new URL(httpsUrl);
      // Any other scheme could start any program that registered for it.
      if (protocol !== "https:") throw new Error(`Only secure web links are opened, not "${protocol}"`);
      void run(commandsOf[family].browse(href));
    },
    moveToTrash,
  };
}

const family = process.platform === "win32" || process.platform === "darwin" ? process.platform : "linux";

const commandsOf: Record<typeof family, Record<"open" | "reveal" | "browse", (target: string) => SystemCommand>> = {
  linux: {
    open: (path) => ({ program: "xdg-open", args: [path] }),
    reveal: (path) => ({
      program: "dbus-send",
      args: [
        "--session",
        "--print-reply",
        "--dest=org.freedesktop.FileManager1",
        "/org/freedesktop/FileManager1",
        "org.freedesktop.FileManager1.ShowItems",
        `array:string:${pathToFileURL(path).href.replaceAll(",", "%2C")}`, // a comma would begin the next item
        "string:",
      ],
    }),
    browse: (link) => ({ program: "xdg-open", args: [link] }),
  },
  darwin: {
    open: (path) => ({ program: "open", args: [path] }),
    reveal: (path) => ({ program: "open", args: ["-R", path] }),
    browse: (link) => ({ program: "open", args: [link] }),
  },
  // Explorer takes a comma outside of quotes for the end of the path. No path or address holds a quote itself.
  win32: {
    open: (path) => ({ program: "explorer.exe", args: [`"${path}"`] }),
    reveal: (path) => ({ program: "explorer.exe", args: [`/select,"${path}"`] }),
    browse: (link) => ({ program: "rundll32.exe", args: ["url.dll,FileProtocolHandler", link] }),
  },
};

async function unopenable(path: string): Promise<string | undefined> {
  if (!isAbsolute(path)) return `Not an absolute path: ${path}`;
  return access(path).then(
    () => undefined,
    (error: Error) => error.message,
  );
}

/** Empty text when the command worked, else what went wrong. */
function run({ program, args }: SystemCommand): Promise<string> {
  return new Promise((resolve) => {
    // What it opens stays open when the application ends.
    const child = spawn(program, args, { detached: true, stdio: "ignore", windowsVerbatimArguments: true });
    child.unref();
    child.once("error", (error) => resolve(error.message));
    child.once("exit", (code) => {
      // Explorer ends with 1 whether it worked or not.
      const hasWorked = code === 0 || program === "explorer.exe";
      resolve(hasWorked ? "" : `${program} ended with ${code}`);
    });
    setTimeout(() => resolve(""), OPENED_AFTER_MS).unref();
  });
}
