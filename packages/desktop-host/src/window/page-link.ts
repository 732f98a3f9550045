import type { BrowserSession } from "../browser/browser-connection";
import { cutIntoParts, type FromPage, PART_LENGTH, type ToPage } from "./wire-messages";

/** Our end of the wire to one loaded document. A reload brings a new one; what was meant for the old goes nowhere. */
export interface PageLink {
  readonly contextId: number;
  /** Throws when the message cannot be written as JSON. */
  post(message: ToPage): void;
  /** Takes one part of a text from the page and gives the message once it is whole. */
  receive(part: string): FromPage | undefined;
  pathsOf(id: number, count: number): Promise<string[]>;
}

export function createPageLink(session: BrowserSession, contextId: number, receiverName: string): PageLink {
  let waiting: string[] = [];
  let begun: string[] = [];

  // The page counts this as a gesture of the author; without one it could not ask before it closes.
  const pageEnd = session
    .send("Runtime.evaluate", {
      contextId,
      userGesture: true,
      expression: `(() => { const end = window.${receiverName}; delete window.${receiverName}; return end; })()`,
    })
    .then(({ result }) => result.objectId);

  const call = async (functionDeclaration: string, ...args: unknown[]) => {
    const objectId = await pageEnd;
    if (!objectId) throw new Error("The page has no wire");
    const values = args.map((value) => ({ value }));
    return session.send("Runtime.callFunctionOn", { objectId, functionDeclaration, arguments: values, silent: true });
  };

  // A thousand pushes of one turn travel together.
  const flush = () => {
    const parts = cutIntoParts(`[${waiting.join()}]`, PART_LENGTH);
    waiting = [];
    parts.forEach((part, index) => {
      // Written into the source: the browser takes six times as long to hand over Chinese text as an argument.
      const isLast = index === parts.length - 1;
      call(`function () { this.receive(${JSON.stringify(part)}, ${isLast}); }`).catch(pageLeft);
    });
  };

  return {
    contextId,
    post(message) {
      if (waiting.push(JSON.stringify(message)) === 1) setImmediate(flush);
    },
    receive(part) {
      begun.push(part.slice(1));
      if (part[0] !== ".") return undefined;
      const text = begun.join("");
      begun = [];
      return JSON.parse(text);
    },
    async pathsOf(id, count) {
      const pathOf = async (index: number) => {
        const { result } = await call("function (id, index) { return this.fileAsked(id, index); }", id, index);
        if (!result.objectId) return "";
        return (await session.send("DOM.getFileInfo", { objectId: result.objectId })).path;
      };
      return Promise.all(Array.from({ length: count }, (_, index) => pathOf(index)));
    },
  };
}

/** The document went away while we spoke; nobody is left who waits for the message. */
const pageLeft = () => undefined;
