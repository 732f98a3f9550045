import { lazy, type ReactNode } from "react";
import type { IconName } from "../kit/icon";
import { OverviewPage } from "../overview/overview-page";
import { ProjectTree } from "../project-files/project-tree";
import type { PageId, SidebarPanel } from "../store/panels/panels-slice";
import { WritingPage } from "../writing/writing-page";

interface SidePanel {
  /** On its button of the rail, with the key of its name. */
  icon: IconName;
  i18nKey: string;
  view: ReactNode;
}

interface MainPage extends SidePanel {
  /** A line stands above its button. */
  startsGroup?: boolean;
  /** Fills the main column by itself; the others lie in a panel with margins that scrolls. */
  edgeToEdge?: boolean;
}

// What most starts show comes with the workspace. Every other page is fetched when it is first shown:
//     const StructurePage = lazy(async () => ({ default: (await import("../structure/structure-page")).StructurePage }));

const SettingPage = lazy(async () => ({ default: (await import("../setting-cards/setting-page")).SettingPage }));
const SearchPanel = lazy(async () => ({ default: (await import("../project-files/search-panel")).SearchPanel }));
const TimelinePanel = lazy(async () => ({
  default: (await import("../git-versioning/timeline-panel")).TimelinePanel,
}));
const WorldStatePanel = lazy(async () => ({ default: (await import("../world-state/world-panel")).WorldStatePanel }));

const StructurePage = lazy(async () => ({ default: (await import("../structure/structure-page")).StructurePage }));
const OutlineEditor = lazy(async () => ({ default: (await import("../outline/outline-page")).OutlineEditor }));
const AssetsPanel = lazy(async () => ({ default: (await import("../asset-library/assets-panel")).AssetsPanel }));
const ImageGenEditor = lazy(async () => ({
  default: (await import("../image-generation/image-gen-editor")).ImageGenEditor,
}));
const MaterialsPage = lazy(async () => ({ default: (await import("../materials/materials-page")).MaterialsPage }));
const DeconPage = lazy(async () => ({ default: (await import("../deconstruction/deconstruction-page")).DeconPage }));
const CraftPage = lazy(async () => ({ default: (await import("../craft/craft-page")).CraftPage }));

/** In the order of the rail. */
export const mainPages: Readonly<Record<PageId, MainPage>> = {
  overview: {
    icon: "dashboard",
    i18nKey: "nav.overview",
    view: <OverviewPage />,
    edgeToEdge: true,
    startsGroup: true,
  },
  outline: { icon: "auto_stories", i18nKey: "nav.outline", view: <OutlineEditor />, edgeToEdge: true },
  structure: { icon: "account_tree", i18nKey: "nav.structure", view: <StructurePage />, edgeToEdge: true },
  writing: { icon: "edit_note", i18nKey: "nav.writing", view: <WritingPage />, edgeToEdge: true },
  assets: { icon: "perm_media", i18nKey: "nav.assets", view: <AssetsPanel />, edgeToEdge: true },
  setting: { icon: "menu_book", i18nKey: "nav.setting", view: <SettingPage />, edgeToEdge: true },
  materials: { icon: "inventory_2", i18nKey: "nav.materials", view: <MaterialsPage /> },
  craft: { icon: "science", i18nKey: "nav.craft", view: <CraftPage /> },
  decon: { icon: "school", i18nKey: "nav.decon", view: <DeconPage />, edgeToEdge: true },
  image_gen: {
    icon: "image",
    i18nKey: "nav.imageGen",
    view: <ImageGenEditor />,
    edgeToEdge: true,
    startsGroup: true,
  },
};

/** What stands beside the rail. */
export const sidePanels: Readonly<Record<SidebarPanel, SidePanel>> = {
  explorer: { icon: "folder_open", i18nKey: "nav.explorer", view: <ProjectTree /> },
  search: { icon: "search", i18nKey: "nav.search", view: <SearchPanel /> },
  timeline: { icon: "history", i18nKey: "nav.timeline", view: <TimelinePanel /> },
  world: { icon: "public", i18nKey: "nav.world", view: <WorldStatePanel /> },
};

/** The last page is remembered over versions: an id without a page shows the overview. */
export const pageOf = (id: PageId): MainPage => mainPages[id] ?? mainPages.overview;
