import { spawnSync } from "node:child_process";

/**
 * What to add to the environment of another program. Under a locale without UTF-8, as after a bare login on Linux,
 * dialogs refuse or garble Chinese titles and paths, and the browser finds no file with a Chinese name. So it is under a
 * locale that is named but not installed: programs then run as if there were none.
 */
export function textEncoding(environment = process.env): NodeJS.ProcessEnv {
  if (process.platform !== "linux" || readsUtf8(environment)) return {};
  const { LANGUAGE, LC_ALL, LC_MESSAGES, LANG = "" } = environment;
  const [language] = (LC_ALL || LC_MESSAGES || LANG).split(".");
  // Menus and buttons keep to the author's language.
  return { LC_ALL: "C.UTF-8", LANGUAGE: LANGUAGE || language };
}

function readsUtf8(environment: NodeJS.ProcessEnv): boolean {
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  if (!/utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || "")) return false;
  // It complains about any part of the locale that is not there; other programs give up on the whole of it then.
  const { error, stdout, stderr } = spawnSync("locale", ["charmap"], { env: environment, encoding: "utf8" });
  return error !== undefined || (stdout.trim() === "UTF-8" && stderr === "");
}
