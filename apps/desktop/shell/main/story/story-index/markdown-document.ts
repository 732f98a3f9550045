import { isRecord, splitSettingMd, trimmedUnlessBlank, withoutByteOrderMark } from "@tessary/shared-contracts";
import { readYaml } from "../../workspace/project-document/yaml-text";

/** A Markdown file with what its author may have written above it between two lines of "---". */
export interface MarkdownDocument {
  frontMatter: Record<string, unknown>;
  body: string;
}

/** A front matter that cannot be read counts as empty: the text below it is still worth finding. */
export function readMarkdownDocument(content: string): MarkdownDocument {
  const text = withoutByteOrderMark(content);
  const parts = splitSettingMd(text);
  return parts ? { frontMatter: readFrontMatter(parts.yaml), body: parts.body } : { frontMatter: {}, body: text };
}

function readFrontMatter(yaml: string): Record<string, unknown> {
  try {
    const value = readYaml(yaml);
    return isRecord(value) ? value : {};
  } catch {
    return {};
  }
}

/** Authors write a list of names as YAML has it, or on one line with commas of either width. */
export function namesIn(value: unknown): string[] {
  const names = typeof value === "string" ? value.split(/[,，]/) : Array.isArray(value) ? value : [];
  return names.flatMap((name) => trimmedUnlessBlank(name) ?? []);
}

/** The first heading of the first level. */
export function documentTitle(body: string): string | undefined {
  return trimmedUnlessBlank(/^#[^\S\r\n]+(\S.*)$/m.exec(body)?.[1]);
}

/** What a document is called when it does not say so itself. */
export function nameOfMarkdownFile(fileName: string): string {
  return fileName.replace(/\.md$/i, "").trim();
}
