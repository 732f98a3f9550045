import type { Lookup } from "../locales/translate";
import type { JumpTarget } from "./scene-chapter";

/** What every level of the panel asks of the panel itself. */
export interface WorldFunctions {
  t: Lookup;
  layerLabel(key: string): string;
  /** Undefined for a subject that the story does not register. */
  resolveSubjectName(subjectId: string): string | undefined;
  /** Undefined for whatever is no scene's id. */
  resolveSceneTitle(sceneId: string): string | undefined;
  resolveSceneChapter(sceneId: string): JumpTarget | null;
  onEnterSubject(subjectId: string): void;
  onJumpScene(target: JumpTarget): void;
}
