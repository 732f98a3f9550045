import {
  DEFAULT_SEARCH_ENGINE_ORDER,
  type DocParserKind,
  type ResearchConfigSave,
  type ResearchConfigView,
  type ResearchProxyMode,
  type WikiSiteOverride,
} from "@tessary/shared-contracts";
import type { Lookup, TextValues } from "../../locales/translate";
import { isWebAddress } from "../web-address";

/** Services that ask for a key of the author's. */
export const KEYED_SERVICES = ["tavily", "bocha", "anysearch"] as const;
export type KeyedService = (typeof KEYED_SERVICES)[number];

/** What is to happen to a stored key. Nothing typed and not cleared: it stays. */
export interface KeyIntent {
  typed: string;
  clears: boolean;
}
export const KEEPS_KEY: KeyIntent = { typed: "", clears: false };

/** The research settings as they are being edited. */
export interface ResearchForm {
  engineOrderText: string;
  searxngUrlsText: string;
  localhostProbe: boolean;
  keys: Record<KeyedService, KeyIntent>;
  wikiSites: readonly WikiSiteOverride[];
  proxyMode: ResearchProxyMode;
  proxyUrl: string;
  proxyBypass: string;
  /** Empty: documents are read here. */
  docType: DocParserKind | "";
  docBaseUrl: string;
}

/** What every part of the form gets. */
export interface FormSectionProps {
  form: ResearchForm;
  onChange: (fields: Partial<ResearchForm>) => void;
  t: Lookup;
}

export const DEFAULT_ORDER_TEXT = DEFAULT_SEARCH_ENGINE_ORDER.join(", ");

export function seedDraft({ net, search, docParser }: ResearchConfigView): ResearchForm {
  return {
    engineOrderText: search.engineOrder?.join(", ") ?? DEFAULT_ORDER_TEXT,
    searxngUrlsText: search.searxngUrls?.join("\n") ?? "",
    localhostProbe: search.searxngLocalhostProbe,
    keys: { tavily: KEEPS_KEY, bocha: KEEPS_KEY, anysearch: KEEPS_KEY },
    wikiSites: search.wikiSitesOverrides ?? [],
    proxyMode: net.proxyMode,
    proxyUrl: net.proxyUrl ?? "",
    proxyBypass: net.proxyBypass ?? "",
    docType: docParser.type ?? "",
    docBaseUrl: docParser.baseUrl ?? "",
  };
}

/** Ids parted by commas, semicolons or blanks, also those of Chinese keyboards. */
export const parseEngineOrder = (text: string): string[] | undefined => filled(text.split(/[,，;；\s]+/));

export const parseUrlLines = (text: string): string[] | undefined => filled(text.split(/\r?\n/));

function filled(pieces: readonly string[]): string[] | undefined {
  const texts = pieces.map((piece) => piece.trim()).filter(Boolean);
  return texts.length > 0 ? texts : undefined;
}

/** What keeps the form from being saved: the key of its text, with the values. */
export function findFormIssue(form: ResearchForm): [key: string, values?: TextValues] | undefined {
  if (form.proxyMode === "custom" && !form.proxyUrl.trim()) return ["researchSettings.validationProxyUrl"];
  if (form.docType && !form.docBaseUrl.trim()) return ["researchSettings.validationDocBaseUrl"];
  const isPartial = (site: WikiSiteOverride) => {
    const count = [site.id, site.name, site.apiBaseUrl].filter((text) => text.trim()).length;
    return count === 1 || count === 2;
  };
  if (form.wikiSites.some(isPartial)) return ["researchSettings.validationWikiRow"];
  const addresses = [
    ...(parseUrlLines(form.searxngUrlsText) ?? []),
    ...(form.docType ? [form.docBaseUrl.trim()] : []),
    ...form.wikiSites.map((site) => site.apiBaseUrl.trim()).filter(Boolean),
  ];
  const address = addresses.find((text) => !isWebAddress(text));
  return address === undefined ? undefined : ["researchSettings.validationAddress", { address }];
}

/** `loaded` is what was stored when the form was filled. */
export function formToSave(form: ResearchForm, loaded: ResearchConfigView): ResearchConfigSave {
  const wikiSites = form.wikiSites
    .map((site) => ({
      ...site,
      id: site.id.trim(),
      name: site.name.trim(),
      apiBaseUrl: site.apiBaseUrl.trim(),
    }))
    .filter(({ id }) => id);
  const isCustomProxy = form.proxyMode === "custom";
  return {
    net: {
      proxyMode: form.proxyMode,
      ...(isCustomProxy && { proxyUrl: form.proxyUrl.trim() }),
      ...(isCustomProxy && form.proxyBypass.trim() && { proxyBypass: form.proxyBypass.trim() }),
    },
    search: {
      engineOrder: editedOrder(form.engineOrderText, loaded),
      searxngUrls: parseUrlLines(form.searxngUrlsText),
      searxngLocalhostProbe: form.localhostProbe,
      wikiSitesOverrides: wikiSites.length > 0 ? wikiSites : undefined,
      tavilyApiKey: keyToSave(form.keys.tavily),
      bochaApiKey: keyToSave(form.keys.bocha),
      anysearchApiKey: keyToSave(form.keys.anysearch),
    },
    docParser: form.docType ? { type: form.docType, baseUrl: form.docBaseUrl.trim() } : {},
  };
}

/** An order that nobody chose stays none: a stored one leaves out the engines whose keys are entered later. */
function editedOrder(text: string, loaded: ResearchConfigView): string[] | undefined {
  return !loaded.search.engineOrder && text === DEFAULT_ORDER_TEXT ? undefined : parseEngineOrder(text);
}

const keyToSave = ({ typed, clears }: KeyIntent): string | null | undefined =>
  clears ? null : typed.trim() || undefined;
