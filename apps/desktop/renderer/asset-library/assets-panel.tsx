/*
 * Shows the pictures of the current project by group and lets the author search, filter, sort,
 * import and open them. `AssetsPanel` does nothing but key `ProjectAssets` by project path, so the
 * library store and the view state belong to one project. Pictures go from that store through
 * `groupOptions` and `assetSections` to the grid, and one opened there comes up in the dialog,
 * which works on the same store. Tool events of the window and dropped files are handed to the
 * store.
 */
import { useEffect, useMemo, useState } from "react";
import { useStore } from "zustand";
import { Button } from "../kit/button";
import { FilterChip } from "../kit/chip";
import { EmptyState } from "../kit/empty-state";
import { Icon } from "../kit/icon";
import { IconButton } from "../kit/icon-button";
import { TextInput } from "../kit/text-input";
import { useI18n } from "../locales/use-i18n";
import { holdsFiles } from "../project-files/tree-rows";
import { TOOL_EVENT } from "../shell/tool-events/handle-tool-event";
import { useAppStore } from "../store/use-app-store";
import { AssetDialog } from "./asset-dialog";
import { AssetGrid } from "./asset-grid";
import { createAssetLibrary } from "./asset-library";
import { type Asset, assetSections, groupOptions } from "./asset-list";
import styles from "./assets-panel.module.css";

/** The pictures of the open project. */
export function AssetsPanel() {
  // Another path is another key, so React mounts `ProjectAssets` afresh, with a new store, an
  // empty search and no open dialog. Without the key, the state below would outlive a change of
  // project.
  const path = useAppStore((state) => state.currentProject?.path);
  return <ProjectAssets key={path} />;
}

function ProjectAssets() {
  const locale = useAppStore((state) => state.resolvedLocale);
  const { t } = useI18n(locale);
  const projectId = useAppStore((state) => state.currentProject?.projectId);
  // Made on mount and then kept: the effects, the grid and the dialog all need the same store from
  // render to render.
  const [library] = useState(() => createAssetLibrary(useAppStore));
  // `assets` can be undefined, which differs from an empty list: only the empty list brings the
  // import hint, while undefined gives a grid without sections.
  const { assets, load, refresh, hear, importPictures, takeDropped } = useStore(library);
  const [selected, setSelected] = useState<Asset>();
  const [search, setSearch] = useState("");
  // What the author pressed last. It may name a group that is gone, so the rest of the component
  // uses `group`, derived below.
  const [chosenGroup, setGroup] = useState<string>();
  const [sort, setSort] = useState<"name" | "time">("name");
  const [isDragging, setDragging] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a project that was just registered has records from now on
  useEffect(() => {
    // `projectId` is not read here; it reruns the load when the id changes under the same path,
    // which causes no remount.
    void load();
  }, [load, projectId]);
  useEffect(() => {
    // An event without detail carries null, so `hear` gets an empty object instead.
    const hearEvent = ({ detail }: CustomEventInit) => hear(detail ?? {});
    window.addEventListener(TOOL_EVENT, hearEvent);
    return () => window.removeEventListener(TOOL_EVENT, hearEvent);
  }, [hear]);

  const groups = useMemo(() => {
    // A usual group is known by its translated name: the same text in an `assetGroup` falls
    // together with it, and any other text gets a chip of its own.
    const usual = [t("assets.groupCharacter"), t("assets.groupScene"), t("assets.groupProp")];
    return groupOptions(usual, assets ?? []);
  }, [assets, t]);
  // A group goes with its last picture, and with it the chip that would show all others again.
  const group = groups.find((name) => name === chosenGroup);
  // Kept between renders, so that a drag over the panel does not filter and sort again.
  const sections = useMemo(
    () => assetSections(assets ?? [], { search, group, sort, locale }),
    [assets, search, group, sort, locale],
  );

  return (
    <section
      aria-label={t("nav.assets")}
      className={styles.panel}
      data-drop={isDragging || undefined}
      onDragOver={(event) => {
        if (!holdsFiles(event)) return;
        // The browser fires no drop on an element whose dragover was not cancelled.
        event.preventDefault();
        event.dataTransfer.dropEffect = "copy";
        setDragging(true);
      }}
      onDragLeave={(event) => {
        // This event also comes when the pointer moves onto a child, so the mark stays while the
        // element entered lies inside the section. Outside the window `relatedTarget` is null,
        // which `contains` answers with false.
        if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setDragging(false);
      }}
      onDrop={(event) => {
        if (!holdsFiles(event)) return;
        // Otherwise the browser would handle the file itself, for instance by opening it.
        event.preventDefault();
        setDragging(false);
        // The array keeps the files after the event, when the browser may empty its own list.
        void takeDropped([...event.dataTransfer.files]);
      }}
    >
      <header className={styles.bar}>
        <h1>{t("nav.assets")}</h1>
        <IconButton large icon="add_photo_alternate" label={t("assets.import")} onClick={() => void importPictures()} />
        <IconButton large icon="refresh" label={t("assets.refresh")} onClick={() => void refresh()} />
        <TextInput
          icon="search"
          type="search"
          placeholder={t("assets.search")}
          aria-label={t("assets.search")}
          value={search}
          onValueChange={setSearch}
        />
        <IconButton
          large
          icon={sort === "name" ? "sort_by_alpha" : "schedule"}
          label={t(sort === "name" ? "assets.sortByTime" : "assets.sortByName")}
          aria-pressed={sort === "time"}
          onClick={() => setSort(sort === "name" ? "time" : "name")}
        />
      </header>
      <div className={styles.filters}>
        {groups.map((name) => (
          <FilterChip key={name} pressed={group === name} onPress={() => setGroup(group === name ? undefined : name)}>
            {name}
          </FilterChip>
        ))}
      </div>
      {assets?.length === 0 ? (
        <EmptyState
          title={
            <>
              <Icon name="perm_media" />
              {t("assets.empty")}
            </>
          }
          className={styles.empty}
          text={t("assets.dropHint")}
          actions={
            <Button primary icon="add_photo_alternate" onClick={() => void importPictures()}>
              {t("assets.import")}
            </Button>
          }
        />
      ) : (
        <AssetGrid library={library} sections={sections} t={t} onOpen={setSelected} />
      )}
      {selected && (
        <AssetDialog
          key={selected.assetId}
          asset={selected}
          library={library}
          groups={groups}
          t={t}
          onClose={() => setSelected(undefined)}
        />
      )}
    </section>
  );
}
