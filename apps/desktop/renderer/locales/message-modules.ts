/** A text, a list of texts, or a group of them. */
export type Messages = string | readonly string[] | MessagesTree;
export interface MessagesTree {
  readonly [name: string]: Messages;
}

/** Every message module by its path, `./<locale>/<namespace>.yaml`. The build has made JSON of it. */
const modules: Readonly<Record<string, string>> = import.meta.glob<string>("./*/*.yaml", {
  import: "default",
  eager: true,
});

export const availableLocales: readonly string[] = [
  ...new Set(Object.keys(modules).map((path) => path.split("/")[1] ?? "")),
];

const trees = new Map<string, MessagesTree>();

/** All messages of a locale; read at the first call, since most authors never need the other language. */
export function getMessages(locale: string): MessagesTree | undefined {
  if (!availableLocales.includes(locale)) return undefined;
  let tree = trees.get(locale);
  if (!tree) {
    const texts = Object.entries(modules).filter(([path]) => path.startsWith(`./${locale}/`));
    tree = Object.assign({}, ...texts.map(([, text]) => JSON.parse(text))) as MessagesTree;
    trees.set(locale, tree);
  }
  return tree;
}

export function isList(message: Messages | undefined): message is readonly string[] {
  return Array.isArray(message);
}
