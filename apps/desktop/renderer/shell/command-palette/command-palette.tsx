/*
 * Draws one list in which matching commands come first and matching project files follow, and runs
 * the line that is chosen by key or click. A place is an index into that joined list: the mark,
 * the ids of the entries and `itemAt` all count by it. The query narrows both halves, their sum
 * sets `count`, and only the lines in view are drawn. Scrolling is therefore worked out from the
 * fixed height of a line, not from elements.
 */
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { Dialog } from "../../kit/dialog";
import { useLinesInView } from "../../kit/lines-in-view";
import { MenuEntry, MenuSheet } from "../../kit/menu-look";
import { useI18n } from "../../locales/use-i18n";
import { openProjectFile } from "../../project-files/open-project-file";
import { normalizePath } from "../../store/project/project-paths";
import { useAppStore } from "../../store/use-app-store";
import { isComposing } from "../keys";
import styles from "./command-palette.module.css";
import type { Command } from "./command-registry";
import { matchesOf } from "./matches";
import { paletteCommands } from "./palette-commands";
import { listProjectFiles } from "./project-files";

/** The height of a line of the kit's menu, and the edges above and below all of them. */
const ROW_PX = 28;
/**
 * Must agree with the style sheet and the kit's menu, as `keepInView` reckons with both numbers
 * and measures no entry.
 */
const EDGES_PX = 8;

/** Finds a command, or a file of the project, by a few letters. */
export function CommandPalette() {
  // Closing unmounts `OpenPalette`, so the query, the mark and the listed files are dropped and
  // the next opening starts afresh.
  const isOpen = useAppStore((state) => state.paletteOpen);
  return isOpen && <OpenPalette />;
}

function OpenPalette() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const mode = useAppStore((state) => state.paletteMode);
  const closePalette = useAppStore((state) => state.closePalette);
  const input = useRef<HTMLInputElement>(null);
  const sheet = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useState("");
  const files = useProjectFiles(mode === "files");

  const commands = useMemo(() => paletteCommands(t), [t]);
  // With an empty query every command is shown in registry order. Files need at least one letter,
  // since `matchesOf` would otherwise return the whole project.
  const shownCommands = useMemo(() => matchesOf(query, commands, ({ label }) => label), [query, commands]);
  const shownFiles = useMemo(
    () => (mode === "files" && query !== "" ? matchesOf(query, files, (path) => path) : []),
    [query, mode, files],
  );
  const count = shownCommands.length + shownFiles.length;
  // With 3 commands shown, place 4 is the file at index 1. For place 2 the file index is -1, which
  // finds nothing, and the command is taken. A place past the end gives undefined.
  const itemAt = (place: number): Command | undefined => {
    const path = shownFiles[place - shownCommands.length];
    return shownCommands[place] ?? (path === undefined ? undefined : fileCommand(path));
  };

  // The mark carries the count it was set for, which is how a changed list is noticed during
  // drawing. From place 3 of 7, a query that leaves 2 lines puts the mark at 0 before anything is
  // painted; if 7 other lines come instead, it stays at 3.
  const [selection, setSelection] = useState({ place: 0, count });
  // Only another number of lines brings the mark back to the first.
  if (selection.count !== count) setSelection({ place: 0, count });
  // Stops at both ends without wrapping. With no lines the inner maximum turns -1 into 0, so the
  // place is never negative.
  const select = (place: number) =>
    setSelection({ place: Math.min(Math.max(place, 0), Math.max(count - 1, 0)), count });
  const { list, first, end, paddingBlock } = useLinesInView(count, ROW_PX);
  // Depends on the object, not on the place: pressing ArrowDown on the last line sets an equal but
  // new selection, and so brings a line that was scrolled away back into view.
  useLayoutEffect(() => {
    if (sheet.current) keepInView(sheet.current, selection.place);
  }, [selection]);

  // A command runs after the palette has closed, a file before it closes. Enter on an empty list
  // passes undefined and leaves the palette open.
  async function run(item: Command | undefined) {
    if (!item) return;
    if (!item.isFile) closePalette();
    await item.handler();
    // What was typed until the file is shown must not reach the text that was behind.
    if (item.isFile) closePalette();
  }

  // Keys of a running composition are left alone, so an Enter that belongs to it runs nothing.
  function hearKey(event: KeyboardEvent) {
    if (isComposing(event)) return;
    if (event.key === "ArrowDown") select(selection.place + 1);
    else if (event.key === "ArrowUp") select(selection.place - 1);
    else if (event.key === "Enter") void run(itemAt(selection.place));
    else return;
    // Reached only by the three keys handled above; others keep their effect in the input.
    event.preventDefault();
  }

  // Places in the whole list, not in the drawn part: `first` 10 and `end` 13 give 10, 11 and 12,
  // which can be compared with the mark directly.
  const places = Array.from({ length: end - first }, (_, at) => first + at);
  return (
    <Dialog
      open
      bare
      onClose={closePalette}
      title={t("commandPalette.title")}
      initialFocus={input}
      className={styles.palette}
    >
      <input
        ref={input}
        role="combobox"
        aria-expanded={count > 0}
        aria-controls="palette-items"
        aria-activedescendant={count > 0 ? `palette-item-${selection.place}` : undefined}
        aria-label={t("commandPalette.title")}
        placeholder={t(mode === "files" ? "commandPalette.filePlaceholder" : "commandPalette.commandPlaceholder")}
        value={query}
        onChange={(event) => setQuery(event.target.value)}
        onKeyDown={hearKey}
      />
      <MenuSheet ref={sheet} id="palette-items" role="listbox" className={styles.list}>
        {count === 0 && <p>{t("commandPalette.noResults")}</p>}
        <div ref={list} style={{ paddingBlock }}>
          {places.map((place) => {
            const item = itemAt(place);
            return (
              item && (
                <MenuEntry
                  key={item.id}
                  id={`palette-item-${place}`}
                  role="option"
                  tabIndex={-1}
                  aria-selected={place === selection.place}
                  data-highlighted={place === selection.place || undefined}
                  icon={item.icon}
                  shortcut={item.shortcut}
                  onPointerMove={() => place !== selection.place && select(place)}
                  onClick={() => void run(item)}
                >
                  {item.label}
                </MenuEntry>
              )
            );
          })}
        </div>
      </MenuSheet>
    </Dialog>
  );
}

/** Listed once for each opening, when they are first needed. */
function useProjectFiles(areNeeded: boolean): readonly string[] {
  const [files, setFiles] = useState<readonly string[]>([]);
  // A ref, so that marking the request causes no drawing. Leaving the files mode and coming back
  // during one opening does not list them again.
  const isAsked = useRef(false);
  useEffect(() => {
    if (!areNeeded || isAsked.current) return;
    isAsked.current = true;
    void listProjectFiles(useAppStore).then(setFiles);
  }, [areNeeded]);
  return files;
}

/**
 * `path` is relative to the project's folder. The prefix in the id keeps files apart from
 * commands, as ids serve as keys in the same list.
 */
function fileCommand(path: string): Command {
  return {
    id: `file:${path}`,
    label: path,
    icon: "description",
    isFile: true,
    async handler() {
      // The project is read when the line is run; without one nothing is opened.
      const { currentProject } = useAppStore.getState();
      if (currentProject) await openProjectFile(useAppStore, normalizePath(`${currentProject.path}/${path}`));
    },
  };
}

/**
 * Scrolls no further than needed. In a list 200 pixels high, place 10 has its top at 280 and
 * `spare` is 164, so from 0 it scrolls to 116: the line ends at 308 and the edges fill the rest up
 * to 316.
 */
function keepInView(list: HTMLElement, place: number) {
  const top = place * ROW_PX;
  if (top < list.scrollTop) list.scrollTop = top;
  const spare = list.clientHeight - ROW_PX - EDGES_PX;
  if (top > list.scrollTop + spare) list.scrollTop = top - spare;
}
