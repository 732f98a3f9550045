import { randomBytes } from "node:crypto";
import type { BrowserSession } from "../browser/browser-connection";
import { earlyPageScript } from "./early-page-script";
import type { OwnPages } from "./own-pages";
import { createPageLink, type PageLink } from "./page-link";
import type { FromPage, ToPage } from "./wire-messages";

export interface PageConnection {
  /** False before the first own page and while a crashed one comes back. */
  isOpen(): boolean;
  push(channel: string, payload: unknown): void;
}

export interface ConnectOptions {
  page: BrowserSession;
  own: OwnPages;
  bridge: string;
  mainFrameId: string;
  request(channel: string, args: unknown[]): Promise<unknown>;
  hear(channel: string, args: unknown[]): void;
  onFrameChanged(): void;
  onRefused(url: string): void;
}

/** Keeps the wire to whichever of our documents the window shows; a reload or a crash brings a new one. */
export async function connectPage(options: ConnectOptions): Promise<PageConnection> {
  const { page, own, bridge, mainFrameId } = options;
  const bindingName = secretName();
  const receiverName = secretName();
  let link: PageLink | undefined;
  /** What is told while there is no page waits for the next one. */
  const missed: ToPage[] = [];

  page.on("Runtime.executionContextCreated", ({ context }) => {
    if (!context.auxData?.isDefault || context.auxData.frameId !== mainFrameId) return;
    // An error page or the first blank document has an origin of its own.
    const isOurs = context.origin === new URL(own.address).origin;
    link = isOurs ? createPageLink(page, context.id, receiverName) : undefined;
    if (link) for (const message of missed.splice(0)) link.post(message);
    // Otherwise the browser compiles the page's whole script anew for the place of each error object, caught or not.
    page.send("Runtime.setMaxCallStackSizeToCapture", { size: 0 }).catch(pageGone);
  });
  page.on("Inspector.targetCrashed", () => {
    link = undefined;
  });
  page.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    // A frame inside the page has no business with us, even if it has got hold of the binding.
    if (name !== bindingName || !link || executionContextId !== link.contextId) return;
    const message = link.receive(payload);
    if (message) void take(message, link, options);
  });

  const source = earlyPageScript({ own, bridge, bindingName, receiverName });
  await Promise.all([
    page.send("Runtime.enable"),
    page.send("DOM.enable"),
    page.send("Runtime.addBinding", { name: bindingName }),
    page.send("Page.addScriptToEvaluateOnNewDocument", { source }),
  ]);
  return {
    isOpen: () => link !== undefined,
    push(channel, payload) {
      const message: ToPage = { kind: "push", channel, payload };
      if (link) link.post(message);
      else missed.push(message);
    },
  };
}

async function take(message: FromPage, from: PageLink, options: ConnectOptions): Promise<void> {
  const { request, hear, onFrameChanged, onRefused } = options;
  switch (message.kind) {
    case "send":
      return hear(message.channel, Array.from(message.args));
    case "frameChanged":
      return onFrameChanged();
    case "navigationRefused":
      return onRefused(message.url);
    case "askPaths": {
      const paths = await from.pathsOf(message.id, message.count);
      return from.post({ kind: "paths", id: message.id, paths });
    }
    case "request":
      try {
        const value = await request(message.channel, Array.from(message.args));
        from.post({ kind: "reply", id: message.id, value });
      } catch (error) {
        const text = error instanceof Error ? error.message : String(error);
        from.post({ kind: "failure", id: message.id, message: text });
      }
  }
}

/** The next document asks for the same. */
const pageGone = () => undefined;
const secretName = () => `_${randomBytes(16).toString("hex")}`;
