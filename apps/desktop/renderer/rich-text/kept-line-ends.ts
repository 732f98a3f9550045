import { Extension } from "@tiptap/core";
import { DOMParser, type ParseOptions } from "@tiptap/pm/model";
import { Plugin } from "@tiptap/pm/state";
import { KEEP_WHITE_SPACE } from "./editor-kit";

/**
 * The editor reads a paragraph back from the page at each key, and would make hard breaks of the line ends in it. The file
 * would then differ in lines that nobody has touched.
 */
export const keptLineEnds = Extension.create({
  name: "keptLineEnds",
  addProseMirrorPlugins() {
    const { schema } = this.editor;
    return [new Plugin({ props: { domParser: new LineKeepingParser(schema, DOMParser.fromSchema(schema).rules) } })];
  },
});

class LineKeepingParser extends DOMParser {
  override parse(page: Node, options?: ParseOptions) {
    return super.parse(page, { ...options, ...KEEP_WHITE_SPACE });
  }

  /** For pasted text. What comes from elsewhere has line ends that mean nothing, and says so. */
  override parseSlice(pasted: Node, options?: ParseOptions) {
    return super.parseSlice(pasted, options?.preserveWhitespace ? { ...options, ...KEEP_WHITE_SPACE } : options);
  }
}
