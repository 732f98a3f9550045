import { isOwnPage, type OwnPages } from "./own-pages";
import { declineQuestions } from "./page-side/decline-questions";
import { keepBrowserInput } from "./page-side/keep-browser-input";
import { openWire } from "./page-side/open-wire";
import { rememberFilePaths } from "./page-side/remember-file-paths";
import { reportFrame } from "./page-side/report-frame";
import { stayApplication } from "./page-side/stay-application";
import { addItems, cutIntoParts, PAGE_PART_LENGTH } from "./wire-messages";

export interface EarlyPageSettings {
  own: OwnPages;
  /** Source of a function that takes the page's wire and returns the desktop API. */
  bridge: string;
  /** Two names that nobody can guess: the browser's road to us, and ours to the page until it is fetched. */
  bindingName: string;
  receiverName: string;
}

/** The script that the browser runs in every new document, ahead of the page's own code. */
export function earlyPageScript({ own, bridge, bindingName, receiverName }: EarlyPageSettings): string {
  const json = JSON.stringify;
  return `(() => {
  const hand = globalThis[${json(bindingName)}];
  delete globalThis[${json(bindingName)}];
  (${declineQuestions})();
  (${keepBrowserInput})();
  const own = ${json(own)};
  const isOwnPage = ${isOwnPage};
  if (!hand || window !== window.top || !isOwnPage(location.href, own)) return;
  const end = (${openWire})(hand, ${cutIntoParts}, ${PAGE_PART_LENGTH}, ${addItems}, ${json(process.platform)});
  const pathForFile = (${rememberFilePaths})(end.askPaths);
  (${stayApplication})(own, isOwnPage, end.isListening, (url) => end.post({ kind: "navigationRefused", url }));
  (${reportFrame})(() => end.post({ kind: "frameChanged" }));
  Object.defineProperty(globalThis, ${json(receiverName)}, { value: end, configurable: true });
  const api = (${bridge})({ ...end.wire, pathForFile });
  Object.defineProperty(globalThis, "brimelDesktop", { value: api, enumerable: true });
})()`;
}
