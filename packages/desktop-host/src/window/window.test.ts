/*
 * Takes one headless browser window through its life: messages in both directions, pictures,
 * navigation, dropped files, reload, crash and end. The setup writes a small page, starts the
 * browser and waits for the load; after that the tests share the window, the handlers and the
 * page's globals. They act on the page through inPage and wait for the window's events through
 * next. Their order matters: a reload or crash resets the page's globals, and the test that kills
 * the browser must stay last.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { findBrowser } from "../browser/find-browser";
import { EncodedReply, encodeReply, encodeText } from "../messages/encoded-reply";
import { createMessageHandlers } from "../messages/message-handlers";
import { copyInPage } from "../pictures/copy-in-page";
import type { WindowEvents, WindowSpec } from "../platform";
import { openEmptyWindow } from "./open-empty-window";
import { type BrowserWindow, openWindow } from "./open-window";
import { createFileSchemes } from "./serve-requests";

const home = mkdtempSync(join(tmpdir(), "tessary-window-test-"));
const profileDir = join(home, "profile");
const pages = join(home, "pages");
/**
 * The name holds what an address would misread: a hash begins a fragment, a percent sign an
 * escape.
 */
const picture = join(home, "夜#1 50%.png");
const handlers = createMessageHandlers();
const schemes = createFileSchemes();
let window: BrowserWindow;

beforeAll(async () => {
  mkdirSync(pages);
  // The page's texts are constants at the end of the module; they can be used here because hooks
  // run only after the whole module has been evaluated.
  writeFileSync(join(pages, "index.html"), PAGE);
  writeFileSync(join(pages, "page.js"), PAGE_SCRIPT);
  writeFileSync(picture, Buffer.from(ONE_PIXEL, "base64"));
  // Left behind by a crash, before the machine got another name.
  mkdirSync(profileDir);
  // The link points nowhere, but only its text is read. It does not begin with this machine's
  // name, so removeForeignLock deletes it; otherwise the browser would refuse to start.
  symlinkSync("another-name-4711", join(profileDir, "SingletonLock"));
  // Has to come before the window opens, since serveRequests asks for the schemes' names once,
  // when it begins to intercept. What is thrown here becomes a failed load in the page.
  schemes.serve("brimel-file", (url) => {
    const path = decodeURIComponent(new URL(url).pathname);
    if (!path.startsWith(home)) throw new Error("refused");
    return path;
  });
  // The bridge puts the wire into a global, where both the page's script and inPage find it. The
  // policy does not allow eval, which the first test checks.
  const spec: WindowSpec = {
    pages: { kind: "bundle", dir: pages, policy: "default-src 'self'; img-src brimel-file:; frame-src 'self'" },
    title: "Tessary",
    background: "#fff",
    scale: 1.15,
    bridge: "(wire) => { globalThis.wire = wire; return Object.freeze({}); }",
  };
  const browser = await openEmptyWindow(spec, { program: findBrowser(), profileDir, headless: true, locale: "zh-CN" });
  window = await openWindow(spec, browser, { handlers, schemes });
  await next("loaded");
});
afterAll(async () => {
  // There is no window if the setup failed before opening it; the folder is still removed then.
  await window?.destroy();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** The arguments with which the window reports the event for the next time. */
const next = <Event extends keyof WindowEvents>(event: Event) =>
  new Promise<Parameters<WindowEvents[Event]>>((resolve) => {
    // Listens from the moment of the call and for one event only. A test therefore calls next
    // before the act that causes the event, and awaits it afterwards.
    const stop = window.on(event, ((...args: Parameters<WindowEvents[Event]>) => {
      stop();
      resolve(args);
    }) as WindowEvents[Event]);
  });

/**
 * Evaluates in the page, waits for a promise and returns a copy of the value; what the page throws
 * is thrown here. Functions and live objects do not survive the copying, so expressions run only
 * for their effect end in undefined.
 */
async function inPage<Value>(expression: string): Promise<Value> {
  const reply = await window.page.send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true });
  if (reply.exceptionDetails) throw new Error(reply.exceptionDetails.exception?.description);
  return reply.result.value as Value;
}

test("the application's pages run from their own origin, under their policy and in the author's language", async () => {
  // The scale of 1.15 went into the profile as a zoom level of about 0.77, since 1.2 to that power
  // is 1.15 again.
  expect(await inPage("[origin, evaluation, navigator.language, devicePixelRatio.toFixed(2)]")).toEqual([
    "https://app.brimel.invalid",
    "EvalError",
    "zh-CN",
    "1.15",
  ]);
  // An address parser treats %2e%2e like two dots, so this asks for /profile/Default/Preferences.
  // bundledFile looks for that below the pages folder, where no such file exists.
  expect(await inPage("fetch('/%2e%2e/profile/Default/Preferences').then(() => 'read', () => 'failed')")).toBe(
    "failed",
  );
});

test("requests, their failures and one-way messages reach their handlers", async () => {
  // Answers with the number of arguments when the second is undefined, which shows that a gap in
  // the list neither shortens it nor turns into null. Otherwise it sends the arguments back.
  const stop = handlers.answer("story:save", (...args) => (args[1] === undefined ? args.length : args));
  const heard = vi.fn();
  handlers.listen("story:note", heard);

  expect(await inPage("wire.request('story:save', [1, undefined, 3])")).toBe(3);
  await expect(inPage("wire.request('story:gone', [])")).rejects.toThrow('Nothing answers the channel "story:gone"');
  // Odd characters, and more than one part with a pair of halves on every possible cut.
  const odd = "\0\u2028\ud800😀";
  // The leading x makes the pairs begin at odd places, so a cut after an even number of code units
  // falls inside one.
  expect(await inPage(`wire.request('story:save', [${JSON.stringify(odd)}, 'x' + '😀'.repeat(300000)])`)).toEqual([
    odd,
    `x${"😀".repeat(300_000)}`,
  ]);
  await inPage("wire.send('story:note', ['夜'])");
  // Not polled for: the note has to be here before the evaluation that sent it is answered.
  expect(heard).toHaveBeenCalledWith(window, "夜");

  stop();
  // A reply that cannot be encoded must reject the page's request too, instead of leaving it
  // waiting.
  handlers.answer("story:save", () => ({ pages: 1n }));
  await expect(inPage("wire.request('story:save', [])")).rejects.toThrow("BigInt");
});

test("what a page sends behind a long text arrives behind it", async () => {
  const heard: unknown[] = [];
  handlers.answer("story:long", (text) => heard.push(String(text).length));
  handlers.listen("story:said", (_, word) => void heard.push(word));
  // One word is sent in the same turn as the long text, the other from a timer. The empty request
  // at the end is awaited, so its 0 closes the list.
  await inPage(`(() => {
    const saving = wire.request("story:long", ["夜".repeat(500000)]);
    wire.send("story:said", ["then"]);
    const saying = new Promise((resolve) => setTimeout(() => resolve(wire.send("story:said", ["later"]))));
    return Promise.all([saving, saying]).then(() => wire.request("story:long", [""]));
  })()`);
  expect(heard).toEqual([500_000, "then", "later", 0]);
});

test("a long list arrives whole while the page answers to other things", async () => {
  const items = Array.from({ length: 40 }, (_, at) =>
    Array.from({ length: 500 }, () => `${at}: 她说：“'夜'\\深了😀”`.repeat(8)),
  );
  // The place is the path inside the reply where the items belong. The 40 lists of 500 lines must
  // end up there as a single list of 20,000, in their order.
  const ahead = items.map((some) => ({ place: ["report", "chapters"], items: encodeReply(some) }));
  handlers.answer("story:scan", () => new EncodedReply(encodeReply({ ok: true, report: { chapters: [] } }), ahead));
  handlers.answer("story:ask", () => "here");
  // Asks one small question after another until the long reply is there. The count shows how many
  // answers got through in the meantime.
  const { reply, answers } = await inPage<{ reply: unknown; answers: number }>(`(async () => {
    let reply;
    wire.request("story:scan", []).then((value) => { reply = value; });
    let answers = 0;
    for (; !reply; answers++) await wire.request("story:ask", []);
    return { reply, answers };
  })()`);
  expect(reply).toEqual({ ok: true, report: { chapters: items.flat() } });
  expect(answers).toBeGreaterThan(3);
});

test("a long text arrives whole, and ahead of what was said after it", async () => {
  // Each line has 14 code units, which makes 2.1 million in all, with quotes, backslashes and
  // pairs of halves among them.
  const text = "她说：“'夜'\\深了😀”\n".repeat(150_000);
  handlers.answer("story:read", () => EncodedReply.ofText(encodeText(text)));
  handlers.answer("story:next", () => "next");
  // Both requests leave in the same turn, so the short answer would come first if it could
  // overtake the long one.
  const order = await inPage(`(async () => {
    const order = [];
    const read = wire.request("story:read", []).then((text) => order.push(text));
    await Promise.all([read, wire.request("story:next", []).then((word) => order.push(word))]);
    return order;
  })()`);
  expect(order).toEqual([text, "next"]);
});

test("pushes arrive in order, until the listener is taken back", async () => {
  await inPage("globalThis.heard = []; globalThis.stop = wire.on('tick', (n) => heard.push(n)); undefined");
  for (let tick = 0; tick < 1000; tick++) window.push("tick", tick);
  await expect.poll(() => inPage("heard.length")).toBe(1000);
  expect(await inPage("heard.every((n, index) => n === index)")).toBe(true);
  await inPage("stop()");
  window.push("tick", 0);
  // Gives a push that should no longer be heard 50 milliseconds to arrive before the count is
  // read.
  expect(await inPage("new Promise((resolve) => setTimeout(() => resolve(heard.length), 50))")).toBe(1000);
});

test("local pictures show where they are allowed, whatever their names", async () => {
  const shows = (path: string) =>
    inPage(`new Promise((resolve) => {
      const image = new Image();
      image.onload = () => resolve(true);
      image.onerror = () => resolve(false);
      image.src = ${JSON.stringify(`brimel-file://${path}`)};
    })`);
  // Encoded piece by piece, so that the slashes stay separators while the hash becomes %23 and the
  // percent sign %25.
  const address = picture.split("/").map(encodeURIComponent).join("/");
  // The resolver uses only the path of the address, so the query does not matter.
  expect(await shows(`${address}?v=1`)).toBe(true);
  expect(await shows(`${address}.gone`)).toBe(false);
  // The resolver throws for this path, while the missing picture above gets past it and fails at
  // stat. The page sees the same error for both.
  expect(await shows("/etc/hostname")).toBe(false);
});

test("a picture gets onto the clipboard", async () => {
  await copyInPage(window.page, Buffer.from(ONE_PIXEL, "base64"));
  // Only the types are returned, because clipboard items themselves cannot be copied out of the
  // page.
  const types = "navigator.clipboard.read().then((items) => items.flatMap((item) => item.types))";
  expect(await inPage(types)).toEqual(["image/png"]);
  await expect(copyInPage(window.page, Buffer.from("no picture"))).rejects.toThrow();
});

test("a frame inside the page gets no road to the main process", async () => {
  // The frame shares the page's origin, so its globals can be listed from outside. They are read
  // before the frame is removed, which would take its window away.
  const names = await inPage<string[]>(`new Promise((resolve) => {
    const frame = document.createElement("iframe");
    frame.onload = () => {
      resolve(Object.keys(frame.contentWindow).filter((name) => /^_|brimel|wire/.test(name)));
      frame.remove();
    };
    frame.srcdoc = "x";
    document.body.append(frame);
  })`);
  expect(names).toEqual([]);
});

test("the window leaves neither its page nor opens further ones", async () => {
  const refused = next("navigationRefused");
  await inPage("location.href = 'https://example.org/'; undefined");
  expect(await refused).toEqual(["https://example.org/"]);

  // The link's id makes it a global of the page. Its target is a new tab, so stopNewWindow cancels
  // the click.
  await inPage("open('/index.html'); elsewhere.click(); history.back(); undefined");
  await press("t", CTRL);
  await press("n", CTRL);
  // Untouched means that nothing had cancelled the key before the page's own listener saw it.
  expect(await inPage("[origin, ...keys]")).toEqual(["https://app.brimel.invalid", "t untouched", "n untouched"]);
  const { targetInfos } = await window.page.send("Target.getTargets");
  expect(targetInfos.filter(({ type }) => type === "page")).toHaveLength(1);
});

test("a dropped file tells its path at once", async () => {
  // The page cancels dragover, without which a browser delivers no drop and refuseFiles would turn
  // the file away.
  for (const type of ["dragEnter", "dragOver", "drop"] as const) {
    const data = { items: [], files: [picture], dragOperationsMask: 1 };
    await window.page.send("Input.dispatchDragEvent", { type, x: 50, y: 50, data });
  }
  await expect.poll(() => inPage("globalThis.dropped")).toEqual([picture]);
  expect(await inPage("wire.pathForFile(new File([], 'x'))")).toBe("");
});

test("a frame of the page opens no window either, and loads nothing with it", async () => {
  const asked = vi.fn();
  // Records each address asked for and answers with nothing; port 0 lets the system choose a free
  // one.
  const server = createServer((request, response) => response.end(asked(request.url)));
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  // The user gesture makes this count as an act of the author, so that popup blocking does not
  // stop the window first.
  await window.page.send("Runtime.evaluate", {
    expression: `{
      const frame = document.createElement("iframe");
      document.body.append(frame);
      frame.contentWindow.open("http://127.0.0.1:${port}/?q=manuscript");
      frame.remove();
    }`,
    userGesture: true,
  });
  const pagesOpen = async () => {
    const { targetInfos } = await window.page.send("Target.getTargets");
    return targetInfos.filter(({ type }) => type === "page").length;
  };
  await expect.poll(pagesOpen).toBe(1);
  // Closing the extra window is not enough: its address carries text, so no request may have gone
  // out either.
  expect(asked).not.toHaveBeenCalled();
  server.close();
});

test("the page is asked before it closes or is loaded anew", async () => {
  // Asked twice, since a first request that came to nothing must not use up the second. The
  // evaluation shows that the page is still alive.
  for (const attempt of [1, 2]) {
    const asked = next("closeAsked");
    window.askToClose();
    await asked;
    expect(await inPage(`${attempt}`)).toBe(attempt);
  }
  await inPage("globalThis.typed = '夜'; undefined");
  const reloadAsked = next("reloadAsked");
  await inPage("location.reload()");
  // The page's own reload is held back and only reported, so the typed text is still there;
  // window.reload then really discards it.
  await reloadAsked;
  expect(await inPage("typed")).toBe("夜");
  const loaded = next("loaded");
  await window.reload();
  await loaded;
  expect(await inPage("globalThis.typed")).toBeUndefined();
  const asked = next("closeAsked");
  window.askToClose();
  await asked;
  expect(await inPage("wire.request('story:gone', []).catch((error) => error.message)")).toContain("story:gone");
});

test("what is told while the page loads reaches its code", async () => {
  // The new page's context exists at this moment, but its script has not yet registered a
  // listener, so the words must be kept for it. Stopping first keeps a further context, such as a
  // frame's, from pushing them twice.
  const stop = window.page.on("Runtime.executionContextCreated", () => {
    stop();
    for (const words of ["夜", "深了"]) window.push("early", words);
  });
  const loaded = next("loaded");
  await window.reload();
  await loaded;
  await expect.poll(() => inPage("early")).toEqual(["夜", "深了"]);
});

test("a crashed page comes back, and hears what was told meanwhile", async () => {
  window.page.on("Inspector.targetCrashed", () => window.push("early", "灯灭了"));
  const crashed = next("pageCrashed");
  const loaded = next("loaded");
  // This promise never settles in the page, so only the crash can end the wait.
  const lost = inPage("new Promise(() => {})");
  // The page dies of this command, so a failure of the command itself says nothing and is dropped.
  window.page.send("Page.crash").catch(() => undefined);
  await expect(lost).rejects.toThrow("the page is gone");
  await crashed;
  await loaded;
  await expect.poll(() => inPage("early")).toEqual(["灯灭了"]);
  expect(await inPage("wire.request('story:gone', []).catch((error) => error.message)")).toContain("story:gone");
});

test.skipIf(process.platform === "win32")("the end of the browser is told", async () => {
  const closed = next("closed");
  // The oldest of them has started all the others.
  const browser = execFileSync("pgrep", ["-o", "-f", `user-data-dir=${profileDir}`], { encoding: "utf8" });
  // A killed process has no exit code of 0, which isClosedByAuthor would take for the author's own
  // closing.
  process.kill(Number(browser), "SIGKILL");
  expect(await closed).toEqual(["browser-gone"]);
  await expect(inPage("1")).rejects.toThrow("the browser has ended");
});

const CTRL = 2;
async function press(key: string, modifiers: number) {
  // Works for letters only, whose key code equals that of the capital: t gives KeyT and 84.
  const code = { key, code: `Key${key.toUpperCase()}`, windowsVirtualKeyCode: key.toUpperCase().charCodeAt(0) };
  await window.page.send("Input.dispatchKeyEvent", { type: "rawKeyDown", modifiers, ...code });
  await window.page.send("Input.dispatchKeyEvent", { type: "keyUp", modifiers, ...code });
}

/**
 * The script is a file of its own because the policy forbids inline scripts. As a module it runs
 * only after the document has been parsed.
 */
const PAGE = `<!doctype html>
<title>Pages</title>
<body style="height: 400px">
<a id="elsewhere" target="_blank" href="/index.html">elsewhere</a>
<script type="module" src="/page.js"></script>`;

/**
 * Runs again at every load, so the lists of early words and keys start empty each time; the tests
 * for reload and crash count on that.
 */
const PAGE_SCRIPT = `
  wire.on("closing", () => undefined);
  globalThis.early = [];
  wire.on("early", (words) => early.push(words));
  try { evaluation = eval("'allowed'"); } catch (error) { globalThis.evaluation = error.name; }
  globalThis.keys = [];
  addEventListener("keydown", (event) => keys.push(event.key + (event.defaultPrevented ? " taken" : " untouched")));
  addEventListener("dragover", (event) => event.preventDefault());
  addEventListener("drop", (event) => {
    event.preventDefault();
    globalThis.dropped = [...event.dataTransfer.files].map(wire.pathForFile);
  });`;

const ONE_PIXEL = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
