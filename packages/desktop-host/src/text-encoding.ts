/**
 * What to add to the environment of another program. Under a locale without UTF-8, as after a bare login on Linux,
 * dialogs refuse or garble Chinese titles and paths, and the browser finds no file with a Chinese name.
 */
export function textEncoding({ LC_ALL, LC_CTYPE, LANG } = process.env): NodeJS.ProcessEnv {
  if (process.platform !== "linux" || /utf-?8/i.test(LC_ALL || LC_CTYPE || LANG || "")) return {};
  return { LC_ALL: "C.UTF-8" };
}
