import { lazy, type ReactNode } from "react";
import type { PageId, SidebarPanel } from "../store/panels/panels-slice";

interface MainPage {
  view: ReactNode;
  /** Fills the main column by itself; the others lie in a panel with margins that scrolls. */
  edgeToEdge?: boolean;
}

// Every page is fetched when it is first shown:
//     const StructurePage = lazy(async () => ({ default: (await import("../structure/structure-page")).StructurePage }));

const SettingPage = lazy(async () => ({ default: (await import("../setting-cards/setting-page")).SettingPage }));
const ProjectTree = lazy(async () => ({ default: (await import("../project-files/project-tree")).ProjectTree }));
const SearchPanel = lazy(async () => ({ default: (await import("../project-files/search-panel")).SearchPanel }));
const TimelinePanel = lazy(async () => ({
  default: (await import("../git-versioning/timeline-panel")).TimelinePanel,
}));
const WorldStatePanel = lazy(async () => ({ default: (await import("../world-state/world-panel")).WorldStatePanel }));

const OverviewPage = lazy(async () => ({ default: (await import("../overview/overview-page")).OverviewPage }));
const StructurePage = lazy(async () => ({ default: (await import("../structure/structure-page")).StructurePage }));
const OutlineEditor = lazy(async () => ({ default: (await import("../outline/outline-page")).OutlineEditor }));
const WritingPage = lazy(async () => ({ default: (await import("../writing/writing-page")).WritingPage }));
const AssetsPanel = lazy(async () => ({ default: (await import("../asset-library/assets-panel")).AssetsPanel }));
const ImageGenEditor = lazy(async () => ({
  default: (await import("../image-generation/image-gen-editor")).ImageGenEditor,
}));
const MaterialsPage = lazy(async () => ({ default: (await import("../materials/materials-page")).MaterialsPage }));
const DeconPage = lazy(async () => ({ default: (await import("../deconstruction/deconstruction-page")).DeconPage }));
const CraftPage = lazy(async () => ({ default: (await import("../craft/craft-page")).CraftPage }));

/** The page behind each button of the rail. */
const pages = {
  overview: { view: <OverviewPage />, edgeToEdge: true },
  outline: { view: <OutlineEditor />, edgeToEdge: true },
  structure: { view: <StructurePage />, edgeToEdge: true },
  writing: { view: <WritingPage />, edgeToEdge: true },
  assets: { view: <AssetsPanel />, edgeToEdge: true },
  setting: { view: <SettingPage />, edgeToEdge: true },
  materials: { view: <MaterialsPage /> },
  craft: { view: <CraftPage /> },
  decon: { view: <DeconPage />, edgeToEdge: true },
  image_gen: { view: <ImageGenEditor />, edgeToEdge: true },
} satisfies Partial<Record<PageId, MainPage>>;

/** What stands beside the rail. */
const sidePanels: Record<SidebarPanel, ReactNode> = {
  explorer: <ProjectTree />,
  search: <SearchPanel />,
  timeline: <TimelinePanel />,
  world: <WorldStatePanel />,
};

/** The last page is remembered over versions: an id without a page shows the overview. */
export const pageOf = (id: PageId): MainPage => (pages as Partial<Record<PageId, MainPage>>)[id] ?? pages.overview;

export const sidePanelOf = (id: SidebarPanel): ReactNode => sidePanels[id];
