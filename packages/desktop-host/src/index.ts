export { BROWSER_VARIABLE, findBrowser } from "./browser/find-browser";
export * from "./browser-platform";
export * from "./memory/memory-platform";
export { type EncodedItems, EncodedReply, encodeReply, encodeText } from "./messages/encoded-reply";
export * from "./page-wire";
export * from "./platform";
export { PageLoadTimeout } from "./research/hidden-page";
export { isInSight } from "./window/in-sight";
