/*
 * Reads one page of search results as a text job: the HTML is parsed and given to the reader of
 * the engine it came from.
 */
import type { TextJob } from "../../../../ground/text-thread/text-job";
import { readBaiduPage } from "./baidu-page";
import { readBingPage } from "./bing-page";
import { readDuckDuckGoPage } from "./duckduckgo-page";
import type { ResultPage } from "./engine";

/**
 * The keys also form the type of PageToRead's engine, so a new reader here widens what may be
 * asked for.
 */
const PAGE_READERS = { bing: readBingPage, baidu: readBaiduPage, ddg: readDuckDuckGoPage };

export interface PageToRead {
  engine: keyof typeof PAGE_READERS;
  html: string;
}

export type ReadResultPage = (page: PageToRead) => Promise<ResultPage>;

/** Pages come from outside and take up to a third of a second to read. */
export const resultPageJob: TextJob<PageToRead, ResultPage> = {
  name: "page of search results",
  async *answers({ engine, html }) {
    // Loaded when the first page is read, so importing this module does not bring in the parser.
    const { load } = await import("cheerio/slim");
    yield PAGE_READERS[engine](load(html), html);
  },
};
