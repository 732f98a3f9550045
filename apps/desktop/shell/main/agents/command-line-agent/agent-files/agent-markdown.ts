import { hashOf } from "../../../ground/content-hash";

/** An agent that the command-line program can be started as. Its body becomes the system prompt. */
export interface AgentDefinition {
  name: string;
  /** One line. */
  description: string;
  /** Whether the tool servers of the author's own settings serve it too. */
  inheritMcp?: boolean;
  body: string;
}

const HASH_LENGTH = 12;
const LONGEST_QUOTE = 80;
/** Files of later versions are ours too. */
const CONTENT_MARKER_RE = /^<!-- tessary-agent-content-v\d+:([0-9a-f]{12}) -->$/;

/** The file ends with a marker by which it is known as our own, and as this very content. */
export function renderAgentMarkdown({ name, description, inheritMcp, body }: AgentDefinition): string {
  const lines = ["---", `name: ${frontmatterScalar(name)}`, `description: ${frontmatterScalar(description)}`];
  if (inheritMcp !== undefined) lines.push(`inheritMcp: ${inheritMcp}`);
  const core = `${[...lines, "---", body.trim()].join("\n")}\n`;
  return `${core}<!-- tessary-agent-content-v1:${hashOf(core).slice(0, HASH_LENGTH)} -->\n`;
}

function frontmatterScalar(value: string): string {
  if (value.includes("\n")) {
    const beginning = JSON.stringify(value.slice(0, LONGEST_QUOTE)) + (value.length > LONGEST_QUOTE ? "…" : "");
    throw new Error(`agent frontmatter scalar must be single-line, got newline: ${beginning}`);
  }
  const isPlain = value !== "" && value === value.trim() && !/[:#]|^[-?,[\]{}&*!|>'"%@`]/.test(value);
  return isPlain ? value : JSON.stringify(value);
}

/** Nothing when the file is not one of ours. */
export function tessaryAgentContentHash(text: string): string | undefined {
  const lastLine = text.trimEnd().split("\n").at(-1);
  return CONTENT_MARKER_RE.exec(lastLine?.trim() ?? "")?.[1];
}

export const isTessaryAgentFile = (text: string): boolean => tessaryAgentContentHash(text) !== undefined;

export function parseAgentFrontmatterName(text: string): string | undefined {
  const end = text.indexOf("\n---", 3);
  if (!text.startsWith("---") || end < 0) return undefined;
  const prefix = "name:";
  const line = text
    .slice(3, end)
    .split("\n")
    .find((candidate) => candidate.startsWith(prefix));
  const name = line?.slice(prefix.length).trim();
  return name && (/^(["'])(.*)\1$/.exec(name)?.[2] ?? name);
}
