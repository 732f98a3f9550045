import { readFile, stat } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import type { BrowserSession } from "../browser/browser-connection";
import type { ProtocolEvents } from "../browser/protocol";
import type { FileScheme, WindowSpec } from "../platform";
import { contentType } from "./content-type";
import type { FirstFiles } from "./first-files";
import { APP_ORIGIN, isOwnPage, type OwnPages } from "./own-pages";

/** Schemes of addresses that stand for local files, each with the function that finds the file. */
export interface FileSchemes extends FileScheme {
  names(): string[];
  /** Throws when the file must not be shown. */
  resolve(url: string): string;
}

export function createFileSchemes(): FileSchemes {
  const schemes = new Map<string, (url: string) => string>();
  return {
    serve(scheme, resolve) {
      schemes.set(scheme, resolve);
      return () => schemes.delete(scheme);
    },
    names: () => [...schemes.keys()],
    resolve(url) {
      const scheme = url.slice(0, url.indexOf(":"));
      const resolve = schemes.get(scheme);
      if (!resolve) throw new Error(`Nothing serves "${scheme}:"`);
      return resolve(url);
    },
  };
}

export interface ServedPages {
  session: BrowserSession;
  pages: WindowSpec["pages"];
  own: OwnPages;
  schemes: FileSchemes;
  mainFrameId: string;
  firstFiles?: FirstFiles;
  /** No document is let in before. */
  ready(): Promise<void>;
  onRefused(url: string): void;
}

/** Answers the page's own files and local pictures without a server, and keeps every foreign document out. */
export async function serveRequests(served: ServedPages): Promise<void> {
  const { session, pages, own, schemes, mainFrameId, firstFiles, ready, onRefused } = served;
  const fileOf = (url: string): string => {
    if (!url.startsWith(`${APP_ORIGIN}/`)) return schemes.resolve(url);
    if (pages.kind === "dev-server") throw new Error("The development server has the pages");
    return bundledFile(pages.dir, url);
  };

  const answer = async ({ requestId, request, resourceType, frameId }: ProtocolEvents["Fetch.requestPaused"]) => {
    const isDocument = resourceType === "Document";
    if (isDocument && !isOwnPage(request.url, own)) {
      if (frameId === mainFrameId) onRefused(request.url);
      return session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
    await ready();
    if (isDocument && own.development) return session.send("Fetch.continueRequest", { requestId });
    try {
      const path = fileOf(request.url);
      // Reading a pipe never ends, and few of them would keep the whole process from its files.
      if (!(await stat(path)).isFile()) throw new Error(`Not a regular file: ${path}`);
      const headers = { "Content-Type": contentType(path) };
      const policy = pages.kind === "bundle" && { "Content-Security-Policy": pages.policy };
      return await session.send("Fetch.fulfillRequest", {
        requestId,
        responseCode: 200,
        responseHeaders: Object.entries({ ...headers, ...policy }).map(([name, value]) => ({ name, value })),
        body: await (firstFiles?.(path) ?? readFile(path, "base64")),
      });
    } catch {
      // Missing, refused or too large: the page sees a failed load, as with any file that cannot be read.
      return session.send("Fetch.failRequest", { requestId, errorReason: "Failed" });
    }
  };

  session.on("Fetch.requestPaused", (paused) => {
    answer(paused).catch(requestGone);
  });
  await session.send("Fetch.enable", {
    patterns: [
      { urlPattern: `${APP_ORIGIN}/*` },
      ...schemes.names().map((scheme) => ({ urlPattern: `${scheme}:*` })),
      { urlPattern: "*", resourceType: "Document" },
    ],
  });
}

function bundledFile(dir: string, url: string): string {
  const path = join(dir, decodeURIComponent(new URL(url).pathname));
  if (relative(dir, path).startsWith(`..${sep}`)) throw new Error(`Outside the pages: ${url}`);
  return path;
}

/** The page that asked went away in the meantime. */
const requestGone = () => undefined;
