import type { BrowserSession } from "../browser/browser-connection";

/** Opens the browser's own file chooser over the window. No files means that the author cancelled. */
export async function pickFilesInPage(
  page: BrowserSession,
  { extensions = [], several = false }: { extensions?: readonly string[]; several?: boolean },
): Promise<string[]> {
  // Held by its handle until the choice is made: a file input that nobody holds can vanish under its open chooser.
  const input = await handleOf(page.send("Runtime.evaluate", { expression: "document.createElement('input')" }));
  try {
    const picked = await page.send("Runtime.callFunctionOn", {
      objectId: input,
      functionDeclaration: CHOOSE_FILES,
      arguments: [{ value: extensions.map((extension) => `.${extension}`).join() }, { value: several }],
      userGesture: true,
      awaitPromise: true,
      returnByValue: true,
    });
    const paths: string[] = [];
    for (let index = 0; index < Number(picked.result.value); index++) {
      const file = await handleOf(
        page.send("Runtime.callFunctionOn", {
          objectId: input,
          functionDeclaration: "function (index) { return this.files[index]; }",
          arguments: [{ value: index }],
        }),
      );
      paths.push((await page.send("DOM.getFileInfo", { objectId: file })).path);
    }
    return paths;
  } finally {
    // The page may be gone, and the handle with it.
    page.send("Runtime.releaseObject", { objectId: input }).catch(() => undefined);
  }
}

/** Runs in the page. */
const CHOOSE_FILES = `function (accept, multiple) {
  Object.assign(this, { type: "file", accept, multiple });
  return new Promise((resolve) => {
    this.onchange = () => resolve(this.files.length);
    this.oncancel = () => resolve(0);
    this.click();
  });
}`;

async function handleOf(reply: Promise<{ result: { objectId?: string } }>): Promise<string> {
  const { objectId } = (await reply).result;
  if (!objectId) throw new Error("The page cannot open a file chooser.");
  return objectId;
}
