/** Every foreign service that research asks, without a final slash. One with an empty address is left out. */
export interface OutsideAddresses {
  bing: string;
  baidu: string;
  /** Where robots are sent. */
  baiduSecurityCheck: string;
  duckDuckGo: string;
  tavily: string;
  bocha: string;
  anysearch: string;
  moegirl: string;
  moegirlMirror: string;
  /** A search instance that the author may run on this computer. */
  localSearch: string;
}

export const OUTSIDE_ADDRESSES: Readonly<OutsideAddresses> = Object.freeze({
  bing: "https://cn.bing.com",
  baidu: "https://www.baidu.com",
  baiduSecurityCheck: "https://wappass.baidu.com",
  duckDuckGo: "https://html.duckduckgo.com",
  tavily: "https://api.tavily.com",
  bocha: "https://api.bochaai.com/v1",
  anysearch: "",
  moegirl: "https://zh.moegirl.org.cn",
  moegirlMirror: "https://moegirl.uk",
  localSearch: "http://127.0.0.1:8888",
});
