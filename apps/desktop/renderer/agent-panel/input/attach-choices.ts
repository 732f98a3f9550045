/*
 * Turns the project's files, chapters and open documents into one flat list of headings and
 * choices for the attach menu. Each choice tells what picking it leads to: a file picker, an
 * attachment that is ready, or an inbox document still to be read. Nothing is loaded or stored
 * here; the caller passes in the lists and the translation, and acts on the `choice`. Because the
 * list is flat, a row's index is enough to address it.
 */
import type { MessageAttachment, StructurePattern } from "@tessary/shared-contracts";
import type { IconName } from "../../kit/icon";
import type { Lookup } from "../../locales/translate";
import type { ProjectFile } from "./project-images";

/** The attach menu, row by row. */
export type AttachRow = { heading: string } | AttachChoice;

export interface AttachChoice {
  icon: IconName;
  label: string;
  /**
   * The variants are told apart by which key is present, so a new one needs a key of its own.
   */
  choice:
    | { pick: "documents" | "images" }
    | { attach: MessageAttachment }
    /** A document of the inbox, which is read before it is attached. */
    | { material: ProjectFile };
}

export interface Attachable {
  inboxFiles: readonly ProjectFile[];
  assetImages: readonly ProjectFile[];
  chapters: readonly { id: string; title: string }[];
  openFiles: readonly { path: string; name: string }[];
}

/**
 * `value` becomes part of the attachment's id and `key` its translated label. The order here is
 * the order in the menu.
 */
const PATTERN_OPTIONS: readonly { value: StructurePattern; key: string }[] = [
  { value: "anchor-single", key: "agent.patternAnchorSingle" },
  { value: "lotus-converging", key: "agent.patternLotusConverging" },
  { value: "main-sub-dual", key: "agent.patternMainSubDual" },
  { value: "progressive-jigsaw", key: "agent.patternProgressiveJigsaw" },
  { value: "parallel-weak", key: "agent.patternParallelWeak" },
  { value: "triple-interactive", key: "agent.patternTripleInteractive" },
  { value: "blank", key: "agent.patternBlank" },
];

/**
 * Uploads, chapters and patterns keep their headings even when there are no chapters; the other
 * sections vanish when empty. With all four lists empty, 12 rows remain: 3 for uploads, 1 chapter
 * heading and 8 for patterns. Row 0 is thus a heading and row 1 a choice, whatever the project
 * holds.
 */
export function attachRows({ inboxFiles, assetImages, chapters, openFiles }: Attachable, t: Lookup): AttachRow[] {
  const section = (key: string, choices: AttachChoice[]): AttachRow[] => [{ heading: t(key) }, ...choices];
  const ifAny = (key: string, choices: AttachChoice[]) => (choices.length > 0 ? section(key, choices) : []);
  return [
    ...section("agent.attachUpload", [
      { icon: "upload", label: t("agent.attachUploadFile"), choice: { pick: "documents" } },
      { icon: "image", label: t("agent.attachUploadImage"), choice: { pick: "images" } },
    ]),
    ...ifAny(
      "agent.attachInbox",
      inboxFiles.map((material) => ({ icon: "markdown", label: material.name, choice: { material } })),
    ),
    ...section(
      "agent.attachChapter",
      chapters.map(({ id, title }) => {
        // A chapter without a title goes by its id, in the menu and on the attachment alike.
        const label = title || id;
        return { icon: "description", label, choice: { attach: { type: "chapter", id, label } } };
      }),
    ),
    ...ifAny(
      "agent.attachFile",
      openFiles.map(({ path, name }) => fileChoice("insert_drive_file", path, name)),
    ),
    ...ifAny(
      "agent.attachAsset",
      assetImages.map(({ rel, name }) => fileChoice("image", rel, name)),
    ),
    ...section(
      "agent.attachPattern",
      PATTERN_OPTIONS.map(({ value, key }) => ({
        icon: "account_tree",
        label: t(key),
        choice: {
          attach: {
            type: "file",
            id: `pattern:${value}`,
            label: t("common.labelled", { label: t("agent.attachPatternLabel"), text: t(key) }),
          },
        },
      })),
    ),
  ];
}

/**
 * `id` is the path of an open file, but `rel` for a project image.
 */
const fileChoice = (icon: IconName, id: string, label: string): AttachChoice => ({
  icon,
  label,
  choice: { attach: { type: "file", id, label } },
});
