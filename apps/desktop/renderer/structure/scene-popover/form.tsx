/*
 * Edits one scene in a stack of sections, under a header that is also the handle for dragging.
 * Title and summary are shown from the buffer of useSceneTexts, so that typing need not wait for
 * the graph. Role, enums, story time and line tags go through writeScenePatch, which sends a
 * single update_scene action. Those sections read the stored scene from their props, so a choice
 * shows when the changed graph comes down again.
 */
import {
  clampStoryTime,
  listOf,
  OUTCOME_TYPE_VOCAB,
  PACING_ROLE_VOCAB,
  type SceneGraph,
  type SceneNode,
  type SceneNodeRole,
} from "@tessary/shared-contracts";
import { type KeyboardEvent, type MouseEvent, type RefObject, useEffect, useLayoutEffect, useRef } from "react";
import { Button } from "../../kit/button";
import { Chip } from "../../kit/chip";
import { useCommittedField } from "../../kit/committed-field";
import { Field } from "../../kit/field";
import { IconButton } from "../../kit/icon-button";
import { NumberInput } from "../../kit/number-input";
import { Select } from "../../kit/select";
import { TextArea } from "../../kit/text-area";
import { Tooltip } from "../../kit/tooltip";
import { useI18n } from "../../locales/use-i18n";
import { isComposing } from "../../shell/keys";
import { isProjectRunActive } from "../../store/agent/run-records";
import { useAppStore } from "../../store/use-app-store";
import { applyActions } from "../scene-graph-edit";
import { ROLE_LABEL_KEYS, SCENE_ROLES } from "../vocabularies";
import { EnumField } from "./choice-or-own-value";
import { ActSection, BeatSection, IssuesSection, RetentionSection } from "./context-sections";
import { EdgesSection } from "./edges-section";
import styles from "./form.module.css";
import { Section } from "./section";
import { useSceneTexts } from "./text-edits";

export interface SceneSectionProps {
  scene: SceneNode;
  graph: SceneGraph;
}

interface SceneFormProps extends SceneSectionProps {
  /**
   * Hears presses anywhere in the header, those on the title and the buttons included, so the
   * receiver has to tell a drag from the use of a control.
   */
  onHeaderPress: (event: MouseEvent) => void;
  /** The scene as it stands on the page. */
  findCard: () => HTMLElement | null;
  onClose: () => void;
}

/** One scene. Give it a `key` that names the scene: what is typed but not written belongs to the one it was typed for. */
export function SceneForm({ scene, graph, onHeaderPress, findCard, onClose }: SceneFormProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const texts = useSceneTexts(scene);
  const title = useRef<HTMLInputElement>(null);
  const wantsTitle = useAppStore((state) => state.drawerTitleFocus);
  // The flag is a request for one focus. It is taken back before the focus moves, so that a later
  // request changes the value again and wakes this effect; the run caused by taking it back ends
  // at the first line.
  useEffect(() => {
    if (!wantsTitle) return;
    useAppStore.getState().setDrawerTitleFocus(false);
    title.current?.focus({ preventScroll: true });
    title.current?.select();
  }, [wantsTitle]);

  const locate = () => findCard()?.scrollIntoView({ block: "nearest", inline: "nearest" });
  useReturnedFocus(title, findCard);

  return (
    <>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: moves the popover, for the pointer */}
      <header onMouseDown={onHeaderPress} title={t("structure.drawer.dragHint")}>
        <input
          ref={title}
          className={styles.title}
          value={texts.textOf("title")}
          placeholder={t("structure.drawer.titleField")}
          aria-label={t("structure.drawer.titleField")}
          onChange={(event) => texts.type("title", event.target.value)}
          onKeyDown={keepEscape}
        />
        <IconButton icon="my_location" label={t("structure.drawer.locate")} onClick={locate} />
        <IconButton icon="close" label={t("structure.drawer.close")} onClick={onClose} />
      </header>
      <div className={styles.body}>
        <StateSection scene={scene} graph={graph} />
        <LinesSection scene={scene} graph={graph} />
        <Section name="enums" badges={["mech"]}>
          <div className={styles.pair}>
            <EnumField
              label={t("structure.drawer.outcomeType")}
              value={scene.outcomeType}
              vocabulary={OUTCOME_TYPE_VOCAB}
              onCommit={(outcomeType) => writeScenePatch(scene, { outcomeType })}
            />
            <EnumField
              label={t("structure.drawer.pacingRole")}
              value={scene.pacingRole}
              vocabulary={PACING_ROLE_VOCAB}
              onCommit={(pacingRole) => writeScenePatch(scene, { pacingRole })}
            />
          </div>
        </Section>
        <EdgesSection scene={scene} graph={graph} />
        <Section name="semantic" badges={["author", "ai"]}>
          <TextArea
            rows={3}
            value={texts.textOf("summary")}
            placeholder={t("structure.drawer.summaryPlaceholder")}
            aria-label={t("structure.drawer.summaryField")}
            onValueChange={(text) => texts.type("summary", text)}
            onKeyDown={keepEscape}
          />
          <SummaryRequest scene={scene} />
        </Section>
        <IssuesSection scene={scene} />
        <ActSection scene={scene} graph={graph} />
        <BeatSection scene={scene} />
        <RetentionSection scene={scene} graph={graph} onClose={onClose} />
      </div>
    </>
  );
}

/** Who closes the popover by keyboard goes on from its scene. */
function useReturnedFocus(field: RefObject<HTMLElement | null>, findCard: () => HTMLElement | null) {
  // The cleanup below is made once and would keep the findCard of the first render. This ref is
  // renewed after each commit, so the cleanup calls the one that was given last.
  const latest = useRef(findCard);
  useLayoutEffect(() => {
    latest.current = findCard;
  });
  // React runs the cleanup of a layout effect before it takes the nodes out of the document, so
  // the focused element can still be found inside the popover. The cleanup of a plain effect would
  // come too late for that.
  useLayoutEffect(
    () => () => {
      // The focus moves to the card only if it was inside the popover. Someone who has already
      // gone on to another place keeps the focus there.
      const popover = field.current?.closest("section");
      if (popover?.contains(document.activeElement)) latest.current()?.focus({ preventScroll: true });
    },
    [field],
  );
}

/** In a field it neither closes the popover nor takes the text back. */
function keepEscape(event: KeyboardEvent) {
  // React listens at its root, which lies below the window, so an event stopped here does not
  // reach the window listener that closes the popover. Other keys pass on.
  if (event.key === "Escape") event.stopPropagation();
}

/** A field that is given as undefined is removed. */
function writeScenePatch(scene: SceneNode, patch: Partial<SceneNode>) {
  // Compares by identity. An equal string or number writes nothing, but a list counts as changed
  // whenever it is a new array, even with the same items, as lineTags are built anew for each
  // call.
  const isChanged = (Object.keys(patch) as (keyof SceneNode)[]).some((field) => patch[field] !== scene[field]);
  if (isChanged) applyActions([{ op: "update_scene", scene: { id: scene.id, ...patch } }]);
}

function StateSection({ scene }: SceneSectionProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const storyTime = useCommittedField({
    stored: String(scene.storyTime ?? ""),
    commit: (text) => {
      // Takes whole numbers with an optional minus: " 12 " writes 12, while "1.5" and an empty
      // field write nothing, so clearing the field does not remove the stored time. "-3" passes
      // the pattern too, and its range is left to clampStoryTime.
      if (/^-?\d+$/.test(text.trim())) writeScenePatch(scene, { storyTime: clampStoryTime(Number(text)) });
    },
  });
  const hearKey = (event: KeyboardEvent<HTMLInputElement>) => {
    keepEscape(event);
    // While an input method is composing, Enter confirms the composition, so it must not leave the
    // field then.
    if (event.key === "Enter" && !isComposing(event)) event.currentTarget.blur();
  };
  return (
    <Section name="state" badges={["mech"]}>
      <div className={styles.pair}>
        <Field label={t("structure.drawer.role")}>
          <Select<SceneNodeRole>
            value={scene.role}
            options={SCENE_ROLES.map((role) => ({ value: role, label: t(ROLE_LABEL_KEYS[role]) }))}
            onValueChange={(role) => writeScenePatch(scene, { role })}
          />
        </Field>
        <Field label={t("structure.drawer.storyTime")}>
          <NumberInput min={0} step={1} {...storyTime} onKeyDown={hearKey} />
        </Field>
      </div>
    </Section>
  );
}

function LinesSection({ scene, graph: { lines } }: SceneSectionProps) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  // The stored tags may repeat and may name lines that the graph does not hold. With [a, a, b] two
  // chips are drawn, since the Set keeps the React keys unique; removing a drops both copies and
  // writes [b]. A tag without a line shows its id, so that it can still be removed.
  const tags = listOf(scene.lineTags) as string[];
  // Just the lines that the scene does not have yet are offered, so adding one cannot repeat a
  // tag. The menu's value stays empty because it starts an action and holds no choice; picking the
  // empty entry writes nothing.
  const others = lines.filter(({ id }) => !tags.includes(id));
  const addLabel = t("structure.drawer.addLineTag");
  return (
    <Section name="lines" badges={["mech"]}>
      {tags.length === 0 && others.length === 0 ? (
        <p className={styles.none}>{t("structure.drawer.noLines")}</p>
      ) : (
        <div className={styles.chips}>
          {[...new Set(tags)].map((tag) => (
            <Chip
              key={tag}
              removeLabel={t("structure.drawer.removeLineTag")}
              onRemove={() => writeScenePatch(scene, { lineTags: tags.filter((other) => other !== tag) })}
            >
              {lines.find(({ id }) => id === tag)?.name ?? tag}
            </Chip>
          ))}
          {others.length > 0 && (
            <Select
              quiet
              value=""
              aria-label={addLabel}
              options={[{ value: "", label: addLabel }, ...others.map(({ id, name }) => ({ value: id, label: name }))]}
              onValueChange={(id) => id && writeScenePatch(scene, { lineTags: [...tags, id] })}
            />
          )}
        </div>
      )}
    </Section>
  );
}

/** Asks the agent. What it writes comes back with the scene graph. */
function SummaryRequest({ scene: { id, title } }: { scene: SceneNode }) {
  const { t } = useI18n(useAppStore((state) => state.resolvedLocale));
  const isRunning = useAppStore(isProjectRunActive);
  const ask = () => {
    // Titles can be empty or alike, so the message carries the id: a scene s7 with the title Dawn
    // becomes "Dawn (s7)", and one without a title becomes "s7".
    const scene = title ? `${title} (${id})` : id;
    void useAppStore.getState().sendAgentMessage(t("structure.drawer.aiSummaryMessage", { scene }));
  };
  // It stays focusable while disabled, so that the keyboard can also reach the tooltip that tells
  // why it cannot be pressed.
  const button = (
    <Button small icon="auto_awesome" disabled={isRunning} focusableWhenDisabled onClick={ask}>
      {t("structure.drawer.aiSummary")}
    </Button>
  );
  return <div>{isRunning ? <Tooltip label={t("structure.drawer.aiBusy")}>{button}</Tooltip> : button}</div>;
}
