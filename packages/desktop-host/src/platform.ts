/**
 * What the main process needs of the desktop it runs on. One implementation drives an installed browser,
 * one lives in memory and serves the tests; nothing above this package knows which of them it has.
 */

export type Plain = null | boolean | number | string | Plain[] | { [key: string]: Plain | undefined };

/** Ends what the call that returned it began: a listener, a handler, a watch. */
export type Stop = () => void;

export interface Platform {
  app: AppLifecycle;
  windows: Windows;
  messages: Messages;
  files: FileScheme;
  dialogs: Dialogs;
  system: SystemOpener;
  credentials: CredentialCipher;
  research: BrowsingPartition;
  pictures: Pictures;
  /** Absent in builds that cannot replace themselves. */
  updater?: Updater;
}

export interface AppFacts {
  readonly name: string;
  readonly version: string;
  /** False in the development build. */
  readonly packaged: boolean;
  /** Holds the window state, the browser profile and the instance lock. */
  readonly userDataDir: string;
  readonly resourcesDir: string;
  readonly documentsDir: string;
  /** The system's language tag. */
  readonly locale: string;
}

export interface QuitNotice {
  /** Cancels this quit; `exit` ends the process later. */
  hold(): void;
}

export interface AppLifecycle {
  readonly facts: AppFacts;
  /** Takes the single-instance lock. A second start raises the window of the first and learns that it came second. */
  start(): Promise<"first" | "already-running">;
  /** Looks whether another start holds the lock, without taking it and without disturbing the other. */
  isRunningElsewhere(): Promise<boolean>;
  /** While it is open whether the window closes, a further start waits: it takes over if we end, and gives way if we stay. */
  holdStarts(hold: boolean): void;
  onWindowsClosed(listener: (why: WindowEnd) => void): Stop;
  onWillQuit(listener: (notice: QuitNotice) => void): Stop;
  /** Asks the windows to close first, remembers the wish until they have, then tells `onWillQuit`. */
  quit(): void;
  /** Ends the process at once and tells nobody. */
  exit(code: number): never;
}

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The window before there is a page in it. */
export interface EmptyWindow {
  bounds?: Partial<Rect>;
  /** Without a screen, for smoke runs and tests. */
  hidden?: boolean;
  title: string;
  background: string;
  /** 0.85 to 1.3 */
  scale: number;
}

export interface WindowSpec extends EmptyWindow {
  pages: { kind: "bundle"; dir: string; policy: string } | { kind: "dev-server"; address: string };
  minimum?: { width: number; height: number };
  maximised?: boolean;
  /** Source of a function that takes the page's wire to the main process and returns the frozen desktop API. */
  bridge: string;
}

/** "browser-gone": it died under us, with all that the page had not saved. */
export type WindowEnd = "closed" | "browser-gone";

export interface WindowEvents {
  firstFrame: () => void;
  loaded: () => void;
  /** The window stays open until `destroy`. */
  closeAsked: () => void;
  /** The page stays until `reload`. */
  reloadAsked: () => void;
  boundsSettled: (normal: Rect, maximised: boolean) => void;
  navigationRefused: (url: string) => void;
  /** The page has already been loaded anew. */
  pageCrashed: () => void;
  closed: (why: WindowEnd) => void;
}

export interface AppWindow {
  on<Event extends keyof WindowEvents>(event: Event, listener: WindowEvents[Event]): Stop;
  minimise(): void;
  toggleMaximised(): void;
  raise(): void;
  /** The same road as the user's click on the close button. */
  askToClose(): void;
  /** Closes without asking the page. */
  destroy(): Promise<void>;
  /** Loads the page anew without asking it. */
  reload(): Promise<void>;
  isMaximised(): Promise<boolean>;
  normalBounds(): Rect;
  setScale(scale: number): Promise<"now" | "next-start">;
}

export interface Windows {
  /** Lets the window come up while the application is still being loaded; the next `open` puts the page into it. */
  startAhead(window: EmptyWindow): void;
  /**
   * Answers before the page begins to load, so that listeners hung up at once miss nothing. Nothing is answered when the
   * author has closed the window again before there was a page in it.
   */
  open(spec: WindowSpec): Promise<AppWindow | undefined>;
  current(): AppWindow | undefined;
  /** Of all displays; empty before the first window has opened, when nobody can tell. */
  workAreas(): Promise<Rect[]>;
}

/** Messages between the pages and the main process. Arguments arrive unchecked: handlers check them. */
export interface Messages {
  /** One handler a channel. What it throws rejects the page's promise with the same message. */
  answer(channel: string, handler: (...args: unknown[]) => unknown): Stop;
  listen(channel: string, listener: (from: AppWindow, ...args: unknown[]) => void): Stop;
  /** To all windows, in order. */
  push(channel: string, payload?: unknown): void;
}

export interface FileScheme {
  /**
   * `resolve` turns an address of the scheme into the absolute path to serve, or throws to refuse it. Windows know the
   * schemes that were served when they opened.
   */
  serve(scheme: string, resolve: (url: string) => string): Stop;
}

export interface Dialogs {
  pickFolder(options: { title: string; startIn?: string }): Promise<string | undefined>;
  /** `extensions` without their dots; the author can still pick another kind. An empty list means cancelled. */
  pickFiles(options: { extensions?: readonly string[]; several?: boolean }): Promise<string[]>;
  /** `suggested` is a file name, or a whole path. */
  pickSaveTarget(options: { title: string; suggested?: string }): Promise<string | undefined>;
  /** Blocks until it is read; works before any window exists. */
  errorBox(title: string, text: string): void;
}

export interface SystemOpener {
  /** Empty text on success, else the reason. */
  openPath(path: string): Promise<string>;
  revealPath(path: string): void;
  openLink(httpsUrl: string): void;
  /** Throws when the file or folder stays in its place. */
  moveToTrash(path: string): Promise<void>;
}

export interface CredentialCipher {
  /**
   * Fetches the master key, once. Settles within three seconds and never throws; a key that comes later, because the
   * author had to unlock the system's store, counts from then on.
   */
  prepare(): Promise<void>;
  available(): boolean;
  /** Throws when not available. */
  protect(text: string): Uint8Array;
  reveal(bytes: Uint8Array): string;
}

/** A server rule such as "socks5://host:port" with the hosts that bypass it, separated by commas; or the system's choice. */
export type ProxyChoice = "system" | "direct" | { server: string; bypass: string };

export interface RequestFacts {
  url: string;
  kind: "page" | "frame" | "other";
  redirected: boolean;
  /** For what a hidden page itself goes to: the address that it was told to load. */
  sentTo?: string;
}

/** Browsing for research: apart from the application's own pages, with its own proxy and a guard before every request. */
export interface BrowsingPartition {
  /** Holds for the pages opened from now on. */
  setProxy(proxy: ProxyChoice): Promise<void>;
  /**
   * Answer false to refuse. Asked again for every redirect. Of all pages, only those of `isOwnService` may go on to others
   * in private networks.
   */
  guard(decide: (request: RequestFacts) => boolean | Promise<boolean>, isOwnService?: (url: string) => boolean): void;
  openHidden(size: { width: number; height: number }): Promise<HiddenPage>;
  /** Ends the hidden browser, if one runs. */
  dispose(): Promise<void>;
}

/** A page nobody sees. Downloads, further windows and permission requests are refused. */
export interface HiddenPage {
  load(url: string, timeoutMs: number): Promise<void>;
  address(): string;
  run<T extends Plain>(script: string): Promise<T>;
  /** PNG of the visible area. */
  capture(): Promise<Uint8Array>;
  stop(): void;
  destroy(): Promise<void>;
}

/** What the system can do with a picture; the bytes tell its format. */
export interface Pictures {
  /** In pixels, as it is seen. Nothing for bytes that are no picture. */
  sizeOf(bytes: Uint8Array): Promise<{ width: number; height: number } | undefined>;
  /** The picture as PNG, enlarged or reduced to the given longest edge. Nothing where it cannot be read. */
  toPng(bytes: Uint8Array, longestEdge?: number): Promise<Uint8Array | undefined>;
  /** Puts a PNG on the system's clipboard. Fails while there is no window. */
  copyPicture(png: Uint8Array): Promise<void>;
}

export interface Release {
  version: string;
  notes?: string;
}

export interface UpdaterEvents {
  checking: () => void;
  available: (release: Release) => void;
  none: () => void;
  progress: (percent: number) => void;
  downloaded: (release: Release) => void;
  failed: (error: Error) => void;
}

export interface Updater {
  on<Event extends keyof UpdaterEvents>(event: Event, listener: UpdaterEvents[Event]): Stop;
  check(): Promise<Release | undefined>;
  download(): Promise<void>;
  installAndQuit(): void;
}
