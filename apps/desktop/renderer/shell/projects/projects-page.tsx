/*
 * Shows the recent projects as cards and starts what can be done with them. A card's menu request
 * stores the project and the place in `menu`; from there an item sets `nameAction`, which brings
 * up the name dialog, or asks for confirmation and deletes. The changes go through the store, and
 * the list is read from there, so the cards follow without a copy kept here. `mutating` disables
 * the menu items and the refresh button while a change runs.
 */
import { useState } from "react";
import icon from "../../icon.svg";
import { Book } from "../../kit/book";
import { Button } from "../../kit/button";
import { EmptyState } from "../../kit/empty-state";
import { useI18n } from "../../locales/use-i18n";
import { normalizePath } from "../../store/project/project-paths";
import type { ProjectRecord } from "../../store/project/project-record";
import { useAppStore } from "../../store/use-app-store";
import { ContextMenu, type ContextMenuItem } from "../context-menu/context-menu";
import { requestConfirm } from "../dialogs/request-confirm";
import { changeName, deleteProject } from "./change-project";
import { NewProjectDialog } from "./new-project-dialog";
import { openListedProject } from "./open-project-flow";
import { ProjectCard } from "./project-card";
import { ProjectNameDialog } from "./project-name-dialog";
import styles from "./projects-page.module.css";
import { useOpenProject } from "./use-open-project";
import { useProjectRefresh } from "./use-project-refresh";

interface NameAction {
  mode: "duplicate" | "rename";
  project: ProjectRecord;
}

/** The shelf: what the window shows while no project is open. */
export function ProjectsPage() {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const projects = useAppStore((state) => state.recentProjects);
  const pickProject = useOpenProject();
  const { refreshing, refresh, invalidateRefresh } = useProjectRefresh();
  const [showNew, setShowNew] = useState(false);
  // Beside placing the menu, this marks the card it belongs to: the one with the same path is
  // drawn as chosen.
  const [menu, setMenu] = useState<{ project: ProjectRecord; x: number; y: number }>();
  const [nameAction, setNameAction] = useState<NameAction>();
  /** A project is being duplicated, renamed or deleted: one at a time. */
  const [mutating, setMutating] = useState(false);

  // The refusal goes on to the name dialog, which shows it or, on undefined, closes. `changeName`
  // turns failures into a text instead of rejecting, so `mutating` is released on either outcome.
  async function submitName({ mode, project }: NameAction, name: string) {
    setMutating(true);
    const refusal = await changeName(useAppStore, mode, project, name);
    if (refusal === undefined) invalidateRefresh();
    setMutating(false);
    return refusal;
  }

  async function openProject(project: ProjectRecord) {
    // False means that the folder is gone. A project that was found but failed to open has already
    // been reported, and gives true.
    if (await openListedProject(useAppStore, project)) return;
    // Not awaited: the shelf is brought up to date while the question below is already on screen.
    refresh();
    const { name, path } = project;
    const picks = await requestConfirm({
      title: t("projects.folderMissingTitle", { name }),
      message: t("projects.folderMissingHint", { path }),
      confirmLabel: t("projects.chooseFolder"),
      cancelLabel: t("projects.cancel"),
    });
    if (picks) await pickProject();
  }

  async function askAndDelete(project: ProjectRecord) {
    // `mutating` is set only after the answer, so a question left open or declined blocks nothing.
    // The message adds the folder when another listed project has the same name, so that the
    // author can tell which one goes.
    const isSure = await requestConfirm({
      title: t("projects.deleteProject"),
      message: t("projects.deleteConfirm", { name: dotted(project.name, placeAmong(projects, project)) }),
      confirmLabel: t("projects.deleteProject"),
      cancelLabel: t("projects.cancel"),
      variant: "danger",
    });
    if (!isSure) return;
    setMutating(true);
    // `deleteProject` has shown its own toast by now and answers false instead of rejecting, so
    // only the list remains to be dealt with and `mutating` is released either way.
    if (await deleteProject(useAppStore, project)) invalidateRefresh();
    setMutating(false);
  }

  // Built anew at each render, so the items of a menu that is already open follow `mutating` too.
  const menuItems = (project: ProjectRecord): ContextMenuItem[] => {
    // `as const` keeps `type` the literal "item"; widened to string, the spread objects would no
    // longer fit `ContextMenuItem`.
    const item = { type: "item", disabled: mutating } as const;
    // Duplicating, renaming and deleting need the folder, so a missing project offers only its
    // removal from the list. That touches nothing on disk and asks no confirmation.
    if (project.missing) {
      const remove = () => {
        invalidateRefresh();
        useAppStore.getState().removeRecentProject(project.path);
      };
      return [{ ...item, label: t("projects.removeFromList"), icon: "close", onClick: remove }];
    }
    // Takes the mode first and returns the click handler, so building the menu opens no dialog
    // yet.
    const askName = (mode: NameAction["mode"]) => () => setNameAction({ mode, project });
    return [
      { ...item, label: t("projects.duplicateProject"), icon: "content_copy", onClick: askName("duplicate") },
      { ...item, label: t("projects.renameProject"), icon: "edit", onClick: askName("rename") },
      { type: "separator" },
      {
        ...item,
        label: t("projects.deleteProject"),
        icon: "delete",
        danger: true,
        onClick: () => void askAndDelete(project),
      },
    ];
  };

  // The dialogs and the menu stand outside the choice between empty state and shelf, so a new
  // project can be started from either.
  return (
    <main className={styles.projects} id="main-content" tabIndex={-1}>
      <header className={styles.brand}>
        <img src={icon} alt="" />
        <h1>{t("projects.brand")}</h1>
      </header>
      {projects.length === 0 ? (
        <EmptyState
          title={t("projects.emptyTitle")}
          text={t("projects.emptyHint")}
          actions={
            <>
              <Button primary onClick={() => setShowNew(true)}>
                {t("projects.newProject")}
              </Button>
              <Button onClick={pickProject}>{t("projects.openProject")}</Button>
            </>
          }
        />
      ) : (
        <>
          <div className={styles.head}>
            <h2>{t("projects.recentProjects")}</h2>
            <Button quiet small icon="refresh" busy={refreshing} disabled={mutating} onClick={refresh}>
              {t(refreshing ? "projects.refreshing" : "projects.refresh")}
            </Button>
          </div>
          <div className={styles.shelf}>
            <Book free icon="add_circle" name={t("projects.newProject")} onClick={() => setShowNew(true)} />
            <Book free icon="folder_open" name={t("projects.openProject")} onClick={pickProject} />
            {projects.map((project) => (
              <ProjectCard
                key={project.path}
                project={project}
                typeLabel={dotted(t(kindOf(project)), placeAmong(projects, project))}
                onOpen={openProject}
                onMenuRequest={(target, x, y) => setMenu({ project: target, x, y })}
                contextActive={menu?.project.path === project.path}
              />
            ))}
          </div>
        </>
      )}
      {showNew && <NewProjectDialog onClose={() => setShowNew(false)} />}
      {menu && <ContextMenu x={menu.x} y={menu.y} items={menuItems(menu.project)} onClose={() => setMenu(undefined)} />}
      {nameAction && (
        <NameDialog
          key={`${nameAction.mode} ${nameAction.project.path}`}
          action={nameAction}
          onSubmit={(name) => submitName(nameAction, name)}
          onClose={() => setNameAction(undefined)}
        />
      )}
    </main>
  );
}

/**
 * A missing folder outranks the type: such a novel is labelled as missing, not as a novel. Any
 * type other than "novel" gets the script label.
 */
function kindOf({ missing, type }: ProjectRecord): string {
  if (missing) return "projects.folderMissing";
  return type === "novel" ? "projects.typeNovel" : "projects.typeScript";
}

/**
 * Drops undefined and empty parts, so no dot is left hanging: "Novel" with undefined stays
 * "Novel", while "Novel" with "b/Night" becomes "Novel · b/Night".
 */
const dotted = (...parts: readonly (string | undefined)[]) => parts.filter(Boolean).join(" · ");

/** Where two works have the same name, only their folders tell which is which. */
function placeAmong(projects: readonly ProjectRecord[], { path, name }: ProjectRecord): string | undefined {
  // The project is in the list itself, so an entry with its own path doesn't count as a namesake.
  const isAlone = projects.every((other) => other.name !== name || other.path === path);
  // Two folders are enough to tell most namesakes apart: "/a/b/Night" and "/a/c/Night" give
  // "b/Night" and "c/Night". A name that occurs once gives undefined, which `dotted` leaves out.
  return isAlone ? undefined : normalizePath(path).split("/").slice(-2).join("/");
}

interface NameDialogProps {
  action: NameAction;
  onSubmit: (name: string) => Promise<string | undefined>;
  onClose: () => void;
}

/**
 * Mounted under a key of mode and path, so switching to another action or project starts a new
 * dialog with its own initial name instead of keeping the text typed before.
 */
function NameDialog({ action: { mode, project }, ...rest }: NameDialogProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // A duplicate starts from a suggested name made out of the present one, a rename from the
  // present name itself.
  const texts =
    mode === "duplicate"
      ? {
          title: t("projects.duplicateProject"),
          label: t("projects.duplicateName"),
          initialName: t("projects.duplicateNameDefault", { name: project.name }),
          confirmLabel: t("projects.duplicate"),
          busyLabel: t("projects.duplicating"),
        }
      : {
          title: t("projects.renameProject"),
          label: t("projects.projectName"),
          initialName: project.name,
          confirmLabel: t("projects.rename"),
          busyLabel: t("projects.renaming"),
        };
  return <ProjectNameDialog {...texts} cancelLabel={t("projects.cancel")} {...rest} />;
}
