/*
 * Opens a popover with everything that a message can carry, and carries out the choice. Opening it
 * loads the inbox documents and project images; together with the chapters and open files of the
 * store they become flat rows, of which a slice is drawn. Click and keyboard both end in `choose`,
 * which clicks a hidden file input, adds an attachment or hands an inbox document to the store.
 * The file inputs stand outside the popover, so they stay mounted when it closes.
 */
import { Popover } from "@base-ui/react/popover";
import { type ChangeEvent, type KeyboardEvent, useEffect, useMemo, useRef, useState } from "react";
import { IconButton } from "../../kit/icon-button";
import { useLinesInView } from "../../kit/lines-in-view";
import menuLayer from "../../kit/menu.module.css";
import { MenuEntry, MenuHeading, MenuSheet } from "../../kit/menu-look";
import { useI18n } from "../../locales/use-i18n";
import { CHAT_IMAGE_ACCEPT } from "../../store/attachments/compress-image";
import { INBOX_UPLOAD_ACCEPT, listInboxFiles } from "../../store/attachments/inbox-files";
import { useAppStore } from "../../store/use-app-store";
import { type AttachChoice, type AttachRow, attachRows } from "./attach-choices";
import styles from "./attach-menu.module.css";
import { listProjectImages, type ProjectFile } from "./project-images";

/**
 * Headings and entries share this height. The choice of the rows to draw and the scroll arithmetic
 * both count in it, so a row of another height would put them out of step.
 */
const ROW_PX = 28;

/** The button that opens the menu of everything a message can carry. Works during a run too, for the next message. */
export function AttachMenu() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const [isOpen, setOpen] = useState(false);
  const documents = useRef<HTMLInputElement>(null);
  const images = useRef<HTMLInputElement>(null);
  const sheet = useRef<HTMLDivElement>(null);
  const lists = useProjectLists(isOpen);

  const choose = ({ choice }: AttachChoice) => {
    if ("pick" in choice) {
      // The menu stays open behind the file picker; `take` closes it once files have come, so a
      // cancelled picker leads back to the menu.
      (choice.pick === "documents" ? documents : images).current?.click();
      return;
    }
    setOpen(false);
    const { addAttachment, attachInboxMaterial } = useAppStore.getState();
    if ("attach" in choice) addAttachment(choice.attach);
    else void attachInboxMaterial(choice.material.rel, choice.material.name);
  };

  const take = (upload: (files: File[]) => Promise<void>) => (event: ChangeEvent<HTMLInputElement>) => {
    // Copied before the value is cleared, since clearing it also empties the input's selection.
    const files = [...(event.target.files ?? [])];
    // The same file can be chosen again later.
    event.target.value = "";
    if (files.length === 0) return;
    setOpen(false);
    void upload(files);
  };

  return (
    <>
      <Popover.Root open={isOpen} onOpenChange={(open) => setOpen(open)}>
        <Popover.Trigger render={<IconButton icon="attach_file" label={t("agent.attach")} placement="top" />} />
        <Popover.Portal>
          <Popover.Positioner className={menuLayer.layer} side="top" align="start" sideOffset={4}>
            <Popover.Popup initialFocus={sheet} aria-label={t("agent.attach")}>
              <AttachList ref={sheet} {...lists} onChoose={choose} />
            </Popover.Popup>
          </Popover.Positioner>
        </Popover.Portal>
      </Popover.Root>
      <input
        ref={documents}
        type="file"
        hidden
        multiple
        accept={INBOX_UPLOAD_ACCEPT}
        aria-label={t("agent.attachUploadFile")}
        onChange={take((files) => useAppStore.getState().uploadInboxFiles(files))}
      />
      <input
        ref={images}
        type="file"
        hidden
        multiple
        accept={CHAT_IMAGE_ACCEPT}
        aria-label={t("agent.attachUploadImage")}
        onChange={take((files) => useAppStore.getState().uploadChatImages(files))}
      />
    </>
  );
}

interface ProjectLists {
  inboxFiles: readonly ProjectFile[];
  assetImages: readonly ProjectFile[];
}

/** Read anew at each opening; the last lists stay until then. */
function useProjectLists(isOpen: boolean): ProjectLists {
  const [lists, setLists] = useState<ProjectLists>({ inboxFiles: [], assetImages: [] });
  const projectPath = useAppStore((state) => state.currentProject?.path);
  useEffect(() => {
    if (!isOpen || !projectPath) return;
    // Each run of the effect has its own flag. Closing the menu or changing the project lowers it,
    // so a late answer for the former project cannot replace the lists of the present one.
    let isWanted = true;
    const show = (loaded: Partial<ProjectLists>) => {
      // The two loads may finish in either order. Each merges its own list into the latest state,
      // so neither wipes out the other.
      if (isWanted) setLists((known) => ({ ...known, ...loaded }));
    };
    void listProjectImages(useAppStore.desktop, projectPath).then((assetImages) => show({ assetImages }));
    void listInboxFiles(useAppStore.desktop, projectPath).then((inboxFiles) => show({ inboxFiles }));
    return () => {
      isWanted = false;
    };
  }, [isOpen, projectPath]);
  return lists;
}

interface AttachListProps extends ProjectLists {
  ref: React.Ref<HTMLDivElement>;
  onChoose: (choice: AttachChoice) => void;
}

/** Thousands of chapters may be listed: only the rows in view exist, and the keyboard's place is a number. */
function AttachList({ ref, inboxFiles, assetImages, onChoose }: AttachListProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const chapters = useAppStore((state) => state.novelChapters);
  const openFiles = useAppStore((state) => state.openFiles);
  // Pointer moves and arrow keys render this component again; the rows are rebuilt only when their
  // sources or the language change.
  const rows = useMemo(
    () => attachRows({ inboxFiles, assetImages, chapters, openFiles }, t),
    [inboxFiles, assetImages, chapters, openFiles, t],
  );
  // Row 0 is the heading of the upload section, so the first entry is row 1.
  const [active, setActive] = useState(1);
  const { list, first, end, paddingBlock } = useLinesInView(rows.length, ROW_PX);

  // Walks on from `place` in the direction of `step` until it meets an entry. Past either end
  // there is no row, and the highlight stays where it was: ArrowUp on row 1 tries heading 0, then
  // -1, and gives up.
  const moveTo = (place: number, step: 1 | -1, list: HTMLElement) => {
    let at = place;
    while (isHeading(rows[at])) at += step;
    if (!rows[at]) return;
    setActive(at);
    // The heading above the first entry of a section comes into view with it.
    const top = (isHeading(rows[at - 1]) ? at - 1 : at) * ROW_PX;
    // Downwards, one more row is kept in view below the target. In a list 280 px high and not yet
    // scrolled, row 8 ends at 252 and nothing moves; row 9 ends at 280, past 252, and `scrollTop`
    // becomes 28.
    const bottom = (at + 1) * ROW_PX;
    if (top < list.scrollTop) list.scrollTop = top;
    else if (bottom > list.scrollTop + list.clientHeight - ROW_PX) list.scrollTop = bottom - list.clientHeight + ROW_PX;
  };

  // Entries cannot be reached with Tab, so the sheet itself hears the keys, and
  // `aria-activedescendant` tells assistive technology which row is meant.
  const hearKey = (event: KeyboardEvent<HTMLDivElement>) => {
    const row = rows[active];
    const list = event.currentTarget;
    if (event.key === "ArrowDown") moveTo(active + 1, 1, list);
    else if (event.key === "ArrowUp") moveTo(active - 1, -1, list);
    else if (event.key === "Home") moveTo(0, 1, list);
    else if (event.key === "End") moveTo(rows.length - 1, -1, list);
    else if ((event.key === "Enter" || event.key === " ") && row && !("heading" in row)) onChoose(row);
    else return;
    // Reached only by keys handled above, which would otherwise scroll the sheet as well. Others,
    // such as Tab, have returned and keep their usual effect.
    event.preventDefault();
  };

  return (
    <MenuSheet
      ref={ref}
      className={styles.list}
      tabIndex={-1}
      aria-label={t("agent.attach")}
      aria-activedescendant={`attach-${active}`}
      onKeyDown={hearKey}
    >
      <div ref={list} style={{ paddingBlock }}>
        {rows.slice(first, end).map((row, offset) => {
          // The offset counts from the start of the slice, while ids and the highlight need the
          // place in the whole list: with `first` at 10, offset 2 is row 12.
          const at = first + offset;
          return (
            <div key={at} style={{ height: ROW_PX }}>
              {"heading" in row ? (
                <MenuHeading>{row.heading}</MenuHeading>
              ) : (
                <MenuEntry
                  id={`attach-${at}`}
                  icon={row.icon}
                  title={row.label}
                  tabIndex={-1}
                  data-highlighted={at === active || undefined}
                  onPointerMove={() => setActive(at)}
                  onClick={() => onChoose(row)}
                >
                  {row.label}
                </MenuEntry>
              )}
            </div>
          );
        })}
      </div>
    </MenuSheet>
  );
}

/**
 * A missing row is no heading; that ends the loop in `moveTo` at both ends of the list.
 */
const isHeading = (row: AttachRow | undefined): boolean => row !== undefined && "heading" in row;
