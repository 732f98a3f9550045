import { localFileAddress } from "@tessary/shared-contracts";
import type { KeyboardEvent, MouseEvent } from "react";
import { Book } from "../../kit/book";
import type { ProjectRecord } from "../../store/project/project-record";
import styles from "./projects-page.module.css";

interface ProjectCardProps {
  project: ProjectRecord;
  typeLabel: string;
  onOpen: (project: ProjectRecord) => void;
  /** At this place of the window. */
  onMenuRequest: (project: ProjectRecord, x: number, y: number) => void;
  /** Its menu is open. */
  contextActive?: boolean;
}

/** How far into the card its menu opens when the keyboard asks for it, at most. Pixels. */
const MENU_INSET = 48;

export function ProjectCard({ project, typeLabel, onOpen, onMenuRequest, contextActive = false }: ProjectCardProps) {
  const openMenu = (event: MouseEvent<HTMLButtonElement>) => {
    event.preventDefault();
    event.stopPropagation();
    event.currentTarget.focus();
    onMenuRequest(project, event.clientX, event.clientY);
  };
  const openMenuByKey = (event: KeyboardEvent<HTMLButtonElement>) => {
    if (event.key !== "ContextMenu" && !(event.shiftKey && event.key === "F10")) return;
    event.preventDefault();
    const { left, top, width, height } = event.currentTarget.getBoundingClientRect();
    onMenuRequest(project, left + Math.min(width / 2, MENU_INSET), top + Math.min(height / 2, MENU_INSET));
  };
  return (
    <Book
      className={contextActive ? styles.chosen : undefined}
      icon="movie_creation"
      free={project.missing}
      cover={project.coverImage && localFileAddress(project.coverImage)}
      name={project.name}
      kind={typeLabel}
      aria-haspopup="menu"
      onClick={() => {
        skipSecondPress();
        onOpen(project);
      }}
      onContextMenu={openMenu}
      onKeyDown={openMenuByKey}
    />
  );
}

/**
 * Many open things by a double click. The second press would meet what stands there by then: another project, as the one
 * that was opened last moves to the front, or something in the opened one.
 */
function skipSecondPress(): void {
  const skip = (event: globalThis.MouseEvent) => {
    if (event.detail !== 2) return;
    event.preventDefault();
    event.stopPropagation();
  };
  window.addEventListener("click", skip, { capture: true, once: true });
}
