import type { BrowsingPartition, ProxyChoice, RequestFacts } from "../platform";
import { type ResearchBrowser, startResearchBrowser } from "./research-browser";

/** The hidden browser takes about 400 MB of memory: it goes when nobody has needed it for this long. */
const IDLE_MS = 30_000;

/** Starts a browser apart from the window's own when the first hidden page is asked for. */
export function createBrowsingPartition(findProgram: () => string): BrowsingPartition {
  let proxy: ProxyChoice = "system";
  let isAllowed: (request: RequestFacts) => boolean | Promise<boolean> = () => true;
  let isOwn: (url: string) => boolean = () => false;
  let running: Promise<ResearchBrowser> | undefined;
  let openPages = 0;
  let idle: NodeJS.Timeout | undefined;

  const start = () => {
    const started = startResearchBrowser(findProgram(), {
      isAllowed: (request) => isAllowed(request),
      isOwnService: (url) => isOwn(url),
    });
    const forget = () => {
      if (running === started) running = undefined;
    };
    started.then(({ ended }) => ended.then(forget), forget);
    return started;
  };

  const dispose = async () => {
    const browser = running;
    running = undefined;
    await browser?.then(
      ({ close }) => close(),
      () => undefined, // it never started, and whoever asked for it knows
    );
  };

  const countPageOut = () => {
    openPages--;
    if (openPages === 0) idle = setTimeout(dispose, IDLE_MS).unref();
  };

  return {
    async setProxy(choice) {
      proxy = choice;
    },
    guard(decide, isOwnService = () => false) {
      isAllowed = decide;
      isOwn = isOwnService;
    },
    async openHidden(size) {
      clearTimeout(idle);
      openPages++;
      try {
        running ??= start();
        return await (await running).openPage(size, proxy, countPageOut);
      } catch (error) {
        countPageOut();
        throw error;
      }
    },
    dispose,
  };
}
