import { type BrowserSession, INSERTED } from "../browser/browser-connection";
import { EncodedReply, encodeJson } from "../messages/encoded-reply";
import type { FromPage, ToPage } from "./wire-messages";

/** Handed over in one go. The page takes them all in before it does anything else, so the next ones wait for it. */
const PARTS_AT_ONCE = 16;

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
  /** What is ready to be sent: the parts of one text after the other, since the page joins them. */
  const ready: { part: Uint8Array; isLast: boolean }[] = [];
  /** Whole texts that everything else may overtake. */
  const unhurried: (readonly Uint8Array[])[] = [];
  let isSending = false;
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

  const hand = async (part: Uint8Array, isLast: boolean) => {
    const objectId = await pageEnd;
    if (!objectId) return;
    // Written into the source: the browser takes six times as long to hand over Chinese text as an argument.
    const functionDeclaration = `function () { this.receive(${INSERTED}, ${isLast}); }`;
    await session.sendWith(part, "Runtime.callFunctionOn", { objectId, functionDeclaration, silent: true });
  };

  const makeReady = (parts: readonly Uint8Array[]) =>
    void ready.push(...parts.map((part, index) => ({ part, isLast: index === parts.length - 1 })));

  const sendReady = async () => {
    if (isSending) return;
    isSending = true;
    for (let count = 1; ready.length > 0 || unhurried.length > 0; count++) {
      if (ready.length === 0) makeReady(unhurried.shift() ?? []);
      const next = ready.shift();
      const handed = next && hand(next.part, next.isLast).catch(pageLeft);
      if (count % PARTS_AT_ONCE === 0) await handed;
    }
    isSending = false;
  };

  const send = (parts: readonly Uint8Array[]) => {
    makeReady(parts);
    void sendReady();
  };

  // A thousand pushes of one turn travel together.
  const flush = () => {
    if (waiting.length > 0) send(encodeJson(`[${waiting.join()}]`));
    waiting = [];
  };

  return {
    contextId,
    post(message) {
      if (message.kind === "reply" && message.value instanceof EncodedReply) {
        const { id, value } = message;
        const textOf = (begin: string, parts: readonly Uint8Array[]) => [
          ...encodeJson(`[{${begin}:`),
          ...parts,
          ...encodeJson("}]"),
        ];
        const reply = textOf(`"kind":"reply","id":${id},"value"`, value.parts);
        flush();
        for (const text of value.textAhead) send(textOf(`"kind":"text","id":${id},"text"`, text));
        if (value.ahead.length === 0) return send(reply);
        for (const { place, items } of value.ahead) {
          unhurried.push(textOf(`"kind":"items","id":${id},"place":${JSON.stringify(place)},"items"`, items));
        }
        unhurried.push(reply);
        void sendReady();
        return;
      }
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
