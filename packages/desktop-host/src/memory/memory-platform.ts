import { rename } from "node:fs/promises";
import { join } from "node:path";
import { openSealedText, sealText } from "../credentials/sealed-text";
import { createEventListeners } from "../event-listeners";
import { createAppLifecycle } from "../lifecycle/app-lifecycle";
import { EncodedReply } from "../messages/encoded-reply";
import { createMessageHandlers } from "../messages/message-handlers";
import { createPictures } from "../pictures/pictures";
import type {
  AppFacts,
  AppWindow,
  HiddenPage,
  Plain,
  Platform,
  Rect,
  RequestFacts,
  Stop,
  WindowEnd,
  WindowEvents,
  WindowSpec,
  Windows,
} from "../platform";
import { createFileSchemes } from "../window/serve-requests";

export interface MemoryPlatformOptions {
  facts: Pick<AppFacts, "userDataDir" | "documentsDir"> & Partial<AppFacts>;
  /** Another start of the application already runs. */
  alreadyRunning?: boolean;
  /** A promise stands for a store that the author has to unlock first. */
  credentialsAvailable?: boolean | Promise<boolean>;
  workAreas?: Rect[];
  /** What a hidden research page answers to a script. */
  browse?: (address: string, script: string) => Plain;
}

/** The same platform without a desktop, in which a test plays the page, the author and the system. */
export interface MemoryPlatform extends Platform {
  windows: { open(spec: WindowSpec): Promise<AppWindow> } & Windows;
  page: MemoryPage;
  author: MemoryAuthor;
  /** Lets the current window report something, such as a move by the author or a crash of its page. */
  windowReports<Event extends keyof WindowEvents>(event: Event, ...args: Parameters<WindowEvents[Event]>): void;
  /** The absolute path that an address of a served scheme stands for; throws where it is refused. */
  resolveFile(url: string): string;
  /** The exit code, once the application has ended its process. */
  exitCode(): number | undefined;
}

/** The page's end of the wire, as the desktop API would use it. */
export interface MemoryPage {
  request(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  on(channel: string, listener: (payload: unknown) => void): Stop;
  /** Everything pushed so far. */
  readonly heard: { channel: string; payload: unknown }[];
}

/** What the author picks in the dialogs to come, and what was shown to them. */
export interface MemoryAuthor {
  picksFolder?: string;
  picksFiles: string[];
  picksSaveTarget?: string;
  readonly errorBoxes: { title: string; text: string }[];
  /** Paths and links opened in other programs. */
  readonly opened: string[];
  /** Where the trashed files and folders lay. They are in the user data folder now, as "trashed-1" and so on. */
  readonly trashed: string[];
  /** PNGs that were put on the clipboard. */
  readonly copiedPictures: Uint8Array[];
}

export function createMemoryPlatform(options: MemoryPlatformOptions): MemoryPlatform {
  const handlers = createMessageHandlers();
  const pushes = createEventListeners<Record<string, (payload: unknown) => void>>();
  const schemes = createFileSchemes();
  const author: MemoryAuthor = { picksFiles: [], errorBoxes: [], opened: [], trashed: [], copiedPictures: [] };
  const heard: MemoryPage["heard"] = [];
  let window: MemoryWindow | undefined;
  let exitCode: number | undefined;

  const openWindow = () => {
    if (!window) throw new Error("No window is open");
    return window;
  };

  const app = createAppLifecycle({
    facts: {
      name: "Tessary",
      version: "0.0.0",
      packaged: true,
      resourcesDir: options.facts.userDataDir,
      locale: "zh-CN",
      ...options.facts,
    },
    lock: {
      take: async () => (options.alreadyRunning ? "already-running" : "first"),
      isHeldElsewhere: async () => options.alreadyRunning ?? false,
    },
    currentWindow: () => window,
    endProcess(code) {
      exitCode ??= code;
    },
  });

  return {
    app,
    windows: {
      startAhead: nothingToDo,
      async open({ bounds, maximised = false }) {
        if (window) throw new Error("A window is already open");
        window = createMemoryWindow({ x: 0, y: 0, width: 1440, height: 960, ...bounds }, maximised, (why) => {
          window = undefined;
          app.windowClosed(why);
        });
        return window;
      },
      current: () => window,
      workAreas: async () => options.workAreas ?? [{ x: 0, y: 0, width: 1920, height: 1080 }],
    },
    messages: {
      answer: handlers.answer,
      listen: handlers.listen,
      push(channel, payload) {
        if (!window) return;
        heard.push({ channel, payload: overTheWire(payload) });
        pushes.emit(channel, overTheWire(payload));
      },
    },
    files: { serve: schemes.serve },
    dialogs: {
      pickFolder: async () => author.picksFolder,
      pickFiles: async ({ several }) => author.picksFiles.slice(0, several ? undefined : 1),
      pickSaveTarget: async () => author.picksSaveTarget,
      errorBox: (title, text) => void author.errorBoxes.push({ title, text }),
    },
    system: {
      async openPath(path) {
        author.opened.push(path);
        return "";
      },
      revealPath: (path) => void author.opened.push(path),
      openLink: (link) => void author.opened.push(link),
      async moveToTrash(path) {
        author.trashed.push(path);
        await rename(path, join(options.facts.userDataDir, `trashed-${author.trashed.length}`));
      },
    },
    credentials: createMemoryCipher(options.credentialsAvailable ?? true),
    research: createMemoryPartition(options.browse ?? (() => null)),
    pictures: createPictures(async (png) => void author.copiedPictures.push(png)),

    page: {
      request: async (channel, ...args) => {
        openWindow();
        return overTheWire(await handlers.request(channel, args.map(overTheWire)));
      },
      send: (channel, ...args) => handlers.hear(openWindow(), channel, args.map(overTheWire)),
      on: (channel, listener) => pushes.on(channel, listener),
      heard,
    },
    author,
    windowReports: (event, ...args) => openWindow().report(event, ...args),
    resolveFile: schemes.resolve,
    exitCode: () => exitCode,
  };
}

interface MemoryWindow extends AppWindow {
  report<Event extends keyof WindowEvents>(event: Event, ...args: Parameters<WindowEvents[Event]>): void;
}

function createMemoryWindow(normal: Rect, maximised: boolean, onClosed: (why: WindowEnd) => void): MemoryWindow {
  const events = createEventListeners<WindowEvents>();
  let isOpen = true;
  const close = (why: WindowEnd) => {
    if (!isOpen) return;
    isOpen = false;
    events.emit("closed", why);
    onClosed(why);
  };
  return {
    on: events.on,
    report(event, ...args) {
      if (event === "boundsSettled") [normal, maximised] = args as Parameters<WindowEvents["boundsSettled"]>;
      if (event === "closed") close(...(args as Parameters<WindowEvents["closed"]>));
      else events.emit(event, ...args);
    },
    minimise: nothingToDo,
    toggleMaximised() {
      maximised = !maximised;
      events.emit("boundsSettled", normal, maximised);
    },
    raise: nothingToDo,
    askToClose: () => events.emit("closeAsked"),
    destroy: async () => close("closed"),
    reload: async () => events.emit("loaded"),
    isMaximised: async () => maximised,
    normalBounds: () => normal,
    setScale: async () => "now",
  };
}

/** What arrives at the other end: plain data alone, and never the same object. */
function overTheWire(value: unknown): unknown {
  if (value instanceof EncodedReply) return value.decode();
  return value === undefined ? undefined : JSON.parse(JSON.stringify(value) ?? "null");
}

function createMemoryCipher(opens: boolean | Promise<boolean>): Platform["credentials"] {
  const key = Buffer.alloc(32, "memory");
  let isAvailable = opens === true;
  return {
    async prepare() {
      isAvailable = await opens;
    },
    available: () => isAvailable,
    protect(text) {
      if (!isAvailable) throw new Error("The system's credential store cannot be used.");
      return sealText(key, text);
    },
    reveal: (bytes) => openSealedText(key, bytes),
  };
}

function createMemoryPartition(browse: (address: string, script: string) => Plain): Platform["research"] {
  let allows: (request: RequestFacts) => boolean | Promise<boolean> = () => true;
  return {
    setProxy: doneAtOnce,
    guard(decide) {
      allows = decide;
    },
    async openHidden(): Promise<HiddenPage> {
      let address = "about:blank";
      return {
        async load(url) {
          if (!(await allows({ url, kind: "page", redirected: false }))) throw new Error(`Refused: ${url}`);
          address = url;
        },
        address: () => address,
        run: async <T extends Plain>(script: string) => browse(address, script) as T,
        capture: async () => Uint8Array.from(ONE_PIXEL),
        stop: nothingToDo,
        destroy: doneAtOnce,
      };
    },
    dispose: doneAtOnce,
  };
}

const nothingToDo = (): void => undefined;
const doneAtOnce = async (): Promise<void> => undefined;

const ONE_PIXEL = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);
