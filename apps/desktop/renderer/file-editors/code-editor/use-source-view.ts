import type { Text } from "@codemirror/state";
import type { EditorView } from "@codemirror/view";
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from "react";
import type { FileTab } from "../../store/file-tabs/file-tab";
import { useAppStore } from "../../store/use-app-store";
import { tabTextOf } from "../tab-text";
import { showStretch } from "./find-in-source";
import { sourceOf } from "./kept-source";
import { revealedStretch } from "./revealed-stretch";

export interface SourceView {
  view: EditorView;
  /** Another one after each change. */
  document: Text;
}

/** An editor in `page` that works on the tab's text. */
export function useSourceView(page: RefObject<HTMLElement | null>, file: FileTab): SourceView | undefined {
  const [source, setSource] = useState<SourceView>();
  const spellCheck = useAppStore((state) => state.spellCheck);
  const onChange = (document: Text) => setSource((shown) => shown && { ...shown, document });
  const latest = useRef({ file, spellCheck, onChange });
  useLayoutEffect(() => {
    latest.current = { file, spellCheck, onChange };
  });

  const keepPlace = useRef<() => void>(undefined);
  useLayoutEffect(() => () => keepPlace.current?.(), []);

  // Not in a layout effect: those end and begin anew when something beside the editor is still loading.
  useEffect(() => {
    if (!page.current) return;
    const kept = sourceOf(latest);
    kept.show(page.current, latest);
    keepPlace.current = kept.keepPlace;
    setSource({ view: kept.view, document: kept.view.state.doc });
    return kept.hide;
  }, [page]);

  const { given } = tabTextOf(file);
  useEffect(() => sourceOf(latest).takeOver(given), [given]);

  const view = source?.view;
  // biome-ignore lint/correctness/useExhaustiveDependencies: both are attributes of the text, which is drawn anew
  useEffect(() => view?.dispatch({}), [view, spellCheck, file.name]);

  const { reveal, path } = file;
  useEffect(() => {
    if (!view || !reveal) return;
    const { from, to } = revealedStretch(view.state.doc, reveal);
    view.focus();
    showStretch(view, from, to);
    useAppStore.getState().clearFileReveal(path);
  }, [view, reveal, path]);
  return source;
}
