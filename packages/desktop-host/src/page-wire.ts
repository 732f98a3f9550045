/** What the page's own end of the window offers to the script that builds the desktop API from it. */
export interface PageWire {
  /** Resolves with the handler's reply, rejects with an error of the same message when the handler throws. */
  request(channel: string, args: unknown[]): Promise<unknown>;
  send(channel: string, args: unknown[]): void;
  /** Hears pushes on the channel until the returned function is called. */
  on(channel: string, listener: (payload: unknown) => void): () => void;
  /** The absolute path of a file that the author dropped, pasted or picked; empty for one that a page made. */
  pathForFile(file: File): string;
  /** The main process's platform name, such as "win32". */
  readonly platform: string;
}
