/*
 * Turns the search settings into the list of engine adapters that a search will go through. Ids
 * are put in order first, then each is looked up in a table of builders, and those that are not
 * set up drop out. Nothing is requested here; the adapters do that when they are searched.
 */
import { DEFAULT_SEARCH_ENGINE_ORDER, type SearchConfig } from "@tessary/shared-contracts";
import type { EngineAdapter } from "./engines/engine";
import { createServiceAdapter } from "./engines/keyed-services";
import {
  createBaiduHtmlAdapter,
  createBingHtmlAdapter,
  createDdgHtmlAdapter,
  type PublicPageNeeds,
} from "./engines/public-pages";
import { createSearxngAdapter } from "./engines/searxng";

/** The engines of one search, in the order in which they are asked. One listed twice is asked twice. */
export function buildEngineAdapters(
  config: SearchConfig,
  hasLocalInstance: boolean,
  needs: PublicPageNeeds,
): EngineAdapter[] {
  const { searxngUrls, tavilyApiKey, bochaApiKey, anysearchApiKey } = config;
  const { addresses, fetchEngine } = needs;
  // Functions, so that an adapter is built only when its id comes up in the order. A falsy result
  // means that the engine is not set up.
  const engines: Record<string, () => EngineAdapter | false | undefined> = {
    "searxng-local": () =>
      config.searxngLocalhostProbe &&
      hasLocalInstance &&
      createSearxngAdapter("searxng-local", [addresses.localSearch], fetchEngine),
    searxng: () => searxngUrls && createSearxngAdapter("searxng", searxngUrls, fetchEngine),
    bing: () => createBingHtmlAdapter(needs),
    baidu: () => createBaiduHtmlAdapter(needs),
    ddg: () => createDdgHtmlAdapter(needs),
    tavily: () => Boolean(tavilyApiKey) && createServiceAdapter("tavily", tavilyApiKey, needs),
    bocha: () => Boolean(bochaApiKey) && createServiceAdapter("bocha", bochaApiKey, needs),
    // Answers without a key as well.
    anysearch: () => Boolean(addresses.anysearch) && createServiceAdapter("anysearch", anysearchApiKey, needs),
  };
  // An order from the settings replaces the default entirely, even when it is an empty list.
  // Without one, a lone Tavily key puts "tavily" ahead of the default order.
  const order = config.engineOrder ?? [...configuredEngines(config), ...DEFAULT_SEARCH_ENGINE_ORDER];
  // hasOwn keeps an id such as "toString" from finding a method inherited from Object. Unknown ids
  // and falsy results add nothing to the list.
  return order.flatMap((id) => (Object.hasOwn(engines, id) && engines[id]?.()) || []);
}

/** What the author has set up is better than what everybody gets. */
function configuredEngines({ searxngUrls, tavilyApiKey, bochaApiKey, anysearchApiKey }: SearchConfig): string[] {
  const configured = { searxng: searxngUrls, tavily: tavilyApiKey, bocha: bochaApiKey, anysearch: anysearchApiKey };
  return Object.entries(configured).flatMap(([id, setting]) => (setting ? [id] : []));
}
