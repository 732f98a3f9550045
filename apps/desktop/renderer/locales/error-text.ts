import { toldText } from "./told-text";
import type { Lookup } from "./translate";

/** Such words also stand in file names and in prose, so they count only in what a provider has answered for a model. */
const ofModel = (words: RegExp): RegExp => new RegExp(`\\[.+/.+\\] .*(${words.source})`, "is");

/**
 * What a message of a provider, the network or the disk means to the author. The first that fits counts. Reasons also come
 * from people and models, as prose: a scene may be "overloaded with names".
 */
const KNOWN_FAULTS: readonly (readonly [message: RegExp, key: string])[] = [
  [/Monthly LLM budget exceeded/, "errors.budgetSpent"],
  [/Failed to parse URL|unknown scheme/, "errors.addressIncomplete"],
  [/No stream event received/, "errors.noAnswerYet"],
  [/answer is longer than \d/, "errors.endlessAnswer"],
  [/stream interrupted: |stream ended without/, "errors.brokenAnswer"],
  [
    /quota: HTTP 402|insufficient[_ ]quota|insufficient balance(?! (between|in|of) )|exceeded your current quota/i,
    "errors.accountEmpty",
  ],
  [/failed with 40[13]|auth: HTTP|(invalid|incorrect) (x-)?api[ _-]?key/i, "errors.keyRefused"],
  [/is missing its apiKey/, "errors.keyMissing"],
  [/failed with 40[45]|something other than a JSON object/, "errors.noServiceThere"],
  [/points to unknown key|Model '.+' not found in key/, "errors.modelMissing"],
  [/characters that HTTP headers cannot carry/, "errors.keyUnsendable"],
  [
    /failed with (429|5\d\d)|(quota|server): HTTP|circuit[ -]open|overloaded_error|(model|engine|server|service) [\w ]*overloaded|rate[ _]limit|too many requests/i,
    "errors.providerBusy",
  ],
  [
    ofModel(
      /content exists risk|inappropriate content|data_inspection_failed|high risk|敏感|content management policy/,
    ),
    "errors.contentRefused",
  ],
  [ofModel(/maximum context length|prompt is too long|request too large|entity too large/), "errors.tooLongForModel"],
  [ofModel(/model\b.{0,99}(does not exist|not found)|(unknown|invalid) model/), "errors.modelGone"],
  [ofModel(/region.{0,40}not (supported|available)|not available in your (region|country)/), "errors.regionRefused"],
  [/fetch failed|ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET/, "errors.serverUnreachable"],
  [/^search: invalid regular expression/, "errors.searchPattern"],
  [/^search: query too long/, "errors.searchTooLong"],
  [/^search: timed out/, "errors.searchTooSlow"],
  [/Could not find git root|项目还没有开启版本管理/, "errors.noVersions"],
  [/chain_run_active\|/, "errors.anotherChapterFirst"],
  [/^tool "\w+" (requires auto mode|is not allowed in readonly mode)/, "errors.modeForbids"],
  [/^Field \w+ is locked/, "errors.fieldLocked"],
  [/ENOENT: Project/, "errors.projectAway"],
  [/EBUSY: Another program/, "errors.projectBeingWritten"],
  [/dynamically imported module/, "errors.pageAway"],
  [/database disk image is malformed/, "errors.databaseDamaged"],
  [/ENOSPC/, "errors.diskFull"],
  [/invalid zip data|Invalid PDF structure/, "errors.otherContent"],
  [/EACCES|EPERM|EROFS/, "errors.writingForbidden"],
  // What ends a chapter run, as the run itself notes it.
  [/loop cap|环超限/, "errors.revisedEnough"],
  [/optimizer_failed/, "errors.changeUnclear"],
  [/unknown loop verdict|未知判决值/, "errors.withoutVerdict"],
  [/定位失败（.+）.*请重选后重试/, "errors.passageMoved"],
  [/draft 缺 .*passageText/, "errors.passageUnwritten"],
  // Why a proposal no longer fits its setting document.
  [/^span anchor ".*" not found in the doc/, "errors.quoteGone"],
  [/^span anchor ".*" matches multiple places/, "errors.quoteRepeated"],
  [/^create_file requires the doc to NOT exist/, "errors.documentThere"],
  [/^\w+ requires an existing doc/, "errors.documentGone"],
  [/^保义裁判失败/, "errors.meaningUnchecked"],
  [/Unterminated string in JSON/, "errors.answerCut"],
  [
    /LLM node "[^"]+" failed after|is not valid JSON|end of JSON input|in JSON at position|tool_loop_fuse|answered without a message/,
    "errors.answerUnusable",
  ],
  [/^no paused chain to (resume|abort)/, "errors.runIsOver"],
];

/** What the library notes of a model's answer, with details that help no author. */
const REJECTED_ANSWERS: readonly (readonly [note: RegExp, key: string])[] = [
  [/整体拒收/, "errors.answerUnusable"],
  [/因 token 上限截断（finishReason/, "errors.answerCut"],
];

const NAMED_MODEL = /^\[[^\]/]*\/([^\]]+)\] /;
/** Why a material could not be read, as its import and the reading after that put it. */
const UNREAD_FILE =
  /^(?:摄取失败：)?(parse-failed|scanned|empty|read-failed|too-large|unsupported-format|stem-conflict)$/;
/** Why a name cannot be that of a file or folder. */
const UNFIT_NAME = /^不能使用名称「.+（([a-z-]+)）$/s;
/** What the library refuses without a word of its own. */
const REFUSAL = /^(?:not-found|invalid-state|invalid-input|rejected-card|unregistered)$/;
/** Whoever shows the message has named the step already. */
const OF_NODE = /^node "[^"]+" error: /;
const FAILED_CHAIN = "Fallback chain exhausted: ";

/**
 * Any error in the author's words, where it is a known one. It may also be the key of a text, which ": " and a detail
 * may follow, and may begin with the model that it is about.
 */
export function errorText(error: string, t: Lookup): string {
  if (error.startsWith("agent.")) {
    const [key = "", ...rest] = error.split(": ");
    const detail = rest.join(": ");
    // The kind of a model's failure is only told where nothing better can be said.
    const isTold = faultIn(detail) || toldText(detail.replace(NAMED_MODEL, ""), t);
    if (/^agent\.fallbackKind/.test(key) && isTold) return errorText(detail, t);
    return [t(key), ...(detail ? [errorText(detail, t)] : [])].join(": ");
  }
  if (OF_NODE.test(error)) return errorText(error.replace(OF_NODE, ""), t);
  if (error.startsWith(FAILED_CHAIN)) {
    const attempts = error.slice(FAILED_CHAIN.length).split(/; (?=\[)/);
    return attempts.map((attempt) => errorText(attempt, t)).join(" / ");
  }
  const unread = UNREAD_FILE.exec(error)?.[1];
  if (unread) return t(`errors.unreadFile.${unread}`);
  const unfit = UNFIT_NAME.exec(error)?.[1];
  if (unfit) return t(`errors.unfitName.${unfit}`);
  if (REFUSAL.test(error)) return t(`errors.refused.${error}`);
  const rejected = REJECTED_ANSWERS.find(([note]) => note.test(error))?.[1];
  if (rejected) return t(rejected);
  const told = toldText(error, t);
  if (told !== undefined) return told;
  const key = faultIn(error);
  const [prefix = "", model] = NAMED_MODEL.exec(error) ?? [];
  if (!model) return key ? t(key) : error;
  return t("errors.ofModel", { model, fault: key ? t(key) : errorText(error.slice(prefix.length), t) });
}

const faultIn = (error: string): string | undefined => KNOWN_FAULTS.find(([message]) => message.test(error))?.[1];
