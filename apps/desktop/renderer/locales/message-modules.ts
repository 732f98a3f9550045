import { load } from "js-yaml";

/** A text, a list of texts, or a group of them. */
export type Messages = string | readonly string[] | MessagesTree;
export interface MessagesTree {
  readonly [name: string]: Messages;
}

/** The text of every message module by its path, `./<locale>/<namespace>.yaml`; part of the built pages. */
export const yamlModules: Readonly<Record<string, string>> = import.meta.glob("./*/*.yaml", {
  query: "?raw",
  import: "default",
  eager: true,
});

export const availableLocales: readonly string[] = [
  ...new Set(Object.keys(yamlModules).map((path) => path.split("/")[1] ?? "")),
];

const trees = new Map<string, MessagesTree>();

/** All messages of a locale; read at the first call, since most authors never need the other language. */
export function getMessages(locale: string): MessagesTree | undefined {
  if (!availableLocales.includes(locale)) return undefined;
  let tree = trees.get(locale);
  if (!tree) {
    const modules = Object.entries(yamlModules).filter(([path]) => path.startsWith(`./${locale}/`));
    tree = Object.assign({}, ...modules.map(([, text]) => load(text))) as MessagesTree;
    trees.set(locale, tree);
  }
  return tree;
}
