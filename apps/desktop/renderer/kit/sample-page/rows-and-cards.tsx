/*
 * Draws the samples of rows and cards, one beside the other in their states. A shared set of props
 * is spread into each sample, and what is written after it makes the difference to be seen. Hover
 * and focus are set with `data-show`, which works once `showStatesAtRest` has rewritten the style
 * rules; chosen ones use `aria-selected` instead.
 */
import { useState } from "react";
import { Badge } from "../badge";
import { Card } from "../card";
import { Icon } from "../icon";
import { IconButton } from "../icon-button";
import { PressableRow } from "../pressable-row";
import { Row } from "../row";
import styles from "./sample-page.module.css";
import { Samples, State, useSay } from "./samples";

/**
 * Goes from single rows through a row with its own buttons to a small tree. The tree is laid out
 * flat: `level` sets the depth, and the arrows are plain icons that open nothing.
 */
export function Rows() {
  const say = useSay();
  // Belongs to the pressable row alone. A press flips it and the row is told through `expanded`;
  // no further content is unfolded here.
  const [open, setOpen] = useState(false);
  // `as const` keeps the icon as the literal "article"; otherwise its type would widen to any
  // string, which a prop that takes certain names would refuse.
  const file = { icon: "article", name: say("010 守夜.md", "010 The Watch.md") } as const;
  return (
    <>
      <Samples title={say("列表行", "Row")}>
        <State name={say("静止", "Rest")} width="12rem">
          <Row {...file} />
        </State>
        <State name={say("悬停", "Hover")} width="12rem">
          <Row {...file} data-show="hover" actions={<IconButton icon="more_horiz" label={say("更多", "More")} />} />
        </State>
        <State name={say("选中", "Chosen")} width="12rem">
          <Row {...file} role="option" aria-selected />
        </State>
        <State name={say("焦点", "Focus")} width="12rem">
          <Row {...file} tabIndex={0} data-show="focus" />
        </State>
        <State name={say("可打开", "Opens")} width="12rem">
          <Row
            {...file}
            onOpen={() => undefined}
            actions={<IconButton icon="more_horiz" label={say("更多", "More")} />}
          />
        </State>
        <State name={say("未保存", "Unsaved")} width="12rem">
          <Row {...file} unsaved={say("未保存", "Unsaved")} />
        </State>
        <State name={say("可放下", "Drop here")} width="12rem">
          <Row icon="article" name={say("章节", "Chapters")} drop />
        </State>
      </Samples>
      <Samples title={say("可按的行", "Row of cells")}>
        <State name={say("打开或收起，自有按钮", "Opens, with buttons of its own")} width="24rem">
          <PressableRow
            className={styles.cells}
            name={say("先抑后扬的三段回报", "Three rewards after the fall")}
            text={say("把情绪压到读者难受为止，再放开。", "Press until it hurts, then let go.")}
            onOpen={() => setOpen(!open)}
            expanded={open}
          >
            <Badge tone="warning">{say("分歧", "Disputed")}</Badge>
            <IconButton icon="delete" label={say("删除", "Delete")} />
          </PressableRow>
        </State>
      </Samples>
      <Samples title={say("树", "Tree")}>
        <div role="tree" aria-label={say("项目文件", "Files")} style={{ width: "14rem" }}>
          <Row
            role="treeitem"
            lead={<Icon name="expand_more" small />}
            icon="folder_open"
            name={say("章节", "Chapters")}
          />
          <Row
            role="treeitem"
            aria-selected
            level={1}
            lead={<Icon small />}
            icon="article"
            name={say("001 潮信.md", "001 Tide.md")}
          />
          <Row
            role="treeitem"
            level={1}
            lead={<Icon name="chevron_right" small />}
            icon="folder"
            name={say("旧稿", "Old drafts")}
          />
        </div>
      </Samples>
    </>
  );
}

/**
 * Shows one card at rest, under the pointer and chosen, with the same words so that the look alone
 * differs.
 */
export function Cards() {
  const say = useSay();
  // `as` has to stay the literal "button" to pick the element, hence `as const`. The badge element
  // can be shared, since React mounts it separately in each card.
  const card = {
    as: "button",
    title: say("沈砚", "Shen Yan"),
    badges: <Badge>{say("核心", "Core")}</Badge>,
    text: say(
      "雾港最后一任守灯人，能凭气味认出灯油的年份。",
      "The last keeper of the lamp. He knows oil by its smell.",
    ),
  } as const;
  // The chosen card adds `role="option"`, because `aria-selected` has no meaning on a plain
  // button.
  return (
    <Samples title={say("卡片", "Card")}>
      <State name={say("静止", "Rest")} width="15rem">
        <Card {...card} />
      </State>
      <State name={say("悬停", "Hover")} width="15rem">
        <Card {...card} data-show="hover" />
      </State>
      <State name={say("选中", "Chosen")} width="15rem">
        <Card {...card} role="option" aria-selected />
      </State>
    </Samples>
  );
}
