/*
 * Draws the parts of the kit that mostly show something: marks, notices, progress, empty pages,
 * panes, line colours and comparisons. Each exported component returns its own groups of samples,
 * with words in Chinese and English from `say`. Most of it is fixed markup with invented content;
 * only the filter chips and the left pane hold state, each in its own component. Buttons in
 * notices, empty states and comparisons are given no listener, as they are there for their looks.
 */
import { useState } from "react";
import { Badge } from "../badge";
import { Button } from "../button";
import { Chip, FilterChip } from "../chip";
import { classNames } from "../class-names";
import { Diff, DiffLine } from "../diff";
import { Dots } from "../dots";
import { EmptyState, FailedState } from "../empty-state";
import { IconButton } from "../icon-button";
import { KeyHint } from "../key-hint";
import { lineColour } from "../line-colour";
import { Notice } from "../notice";
import { Progress } from "../progress";
import { ResizeHandle } from "../resize-handle";
import { SkeletonLines } from "../skeleton";
import styles from "./sample-page.module.css";
import { Samples, State, useSay } from "./samples";

export function Marks() {
  const say = useSay();
  // One string for both filter chips, so they exclude each other. Pressing the chip that is
  // already chosen sets the same value again: one of them is always pressed.
  const [kind, setKind] = useState("place");
  // The `onRemove` of the first chip does nothing, so the chip stays on the page after a press.
  // Names of keys are the same in both languages and are passed without `say`.
  return (
    <>
      <Samples title={say("徽标", "Badge")}>
        <Badge>{say("草稿", "Draft")}</Badge>
        <Badge tone="settled">{say("已核", "Verified")}</Badge>
        <Badge tone="work">{say("运行中", "Running")}</Badge>
        <Badge tone="success">{say("已完成", "Done")}</Badge>
        <Badge tone="warning" hint={say("来源改动过", "Its source has changed")}>
          {say("衍生待更新", "Stale")}
        </Badge>
        <Badge tone="danger" icon="error">
          {say("失败", "Failed")}
        </Badge>
        <Badge tone="author">{say("待审", "Review")}</Badge>
      </Samples>
      <Samples title={say("标签", "Chip")}>
        <Chip onRemove={() => undefined} removeLabel={say("移除 悬疑推理", "Remove mystery")}>
          {say("悬疑推理", "Mystery")}
        </Chip>
        <FilterChip pressed={kind === "person"} onPress={() => setKind("person")} count={12}>
          {say("人物", "People")}
        </FilterChip>
        <FilterChip pressed={kind === "place"} onPress={() => setKind("place")} count={7}>
          {say("地点", "Places")}
        </FilterChip>
      </Samples>
      <Samples title={say("按键提示", "Keys")}>
        <KeyHint keys={["Ctrl", "Shift", "P"]} />
        <KeyHint keys={["⌘", "S"]} />
      </Samples>
    </>
  );
}

export function Reports() {
  const say = useSay();
  // Shared by the notice of a failure and the failed page, so that the same action has the same
  // name in both.
  const retry = say("重试", "Try again");
  // The first notice names its icon, which goes before the one of its tone: a lock instead of
  // "info". The others get theirs from the tone, as "danger" gives "error". 7 / 11 is 0.636…,
  // which `Progress` rounds to 64 percent; the bar without a `value` sets neither `aria-valuenow`
  // nor `--value`, and that is how an unknown length is told.
  return (
    <>
      <Samples title={say("说明条", "Notice")}>
        <State name={say("说明", "Plain")} width="24rem">
          <Notice icon="lock" actions={<Button small>{say("解锁", "Unlock")}</Button>}>
            {say("设定卡已被锁定（只读），解锁后恢复编辑", "This card is locked. Unlock it to edit")}
          </Notice>
        </State>
        <State name={say("存疑", "Doubtful")} width="24rem">
          <Notice tone="warning">
            {say(
              "此文件在编辑器之外被修改，而你有未保存的更改。",
              "This file changed outside while you have unsaved text.",
            )}
          </Notice>
        </State>
        <State name={say("失败", "Failed")} width="24rem">
          <Notice tone="danger" actions={<Button small>{retry}</Button>}>
            {say("刷新模型列表失败 — 连接超时", "The models could not be listed: no answer")}
          </Notice>
        </State>
        <State name={say("进行", "At work")} width="24rem">
          <Notice tone="work">{say("正在建立索引…", "Building the index…")}</Notice>
        </State>
        <State name={say("待你决定", "Yours")} width="24rem">
          <Notice tone="author">{say("这一章在等你审阅。", "This chapter waits for you.")}</Notice>
        </State>
      </Samples>
      <Samples title={say("进度", "Progress")}>
        <State name={say("已知长度", "Known")} width="12rem">
          <Progress value={7 / 11} aria-label={say("写作", "Writing")} />
          <span>{say("7 / 11 场", "7 / 11 scenes")}</span>
        </State>
        <State name={say("未知长度", "Unknown")} width="12rem">
          <Progress aria-label={say("索引", "Index")} />
          <span>{say("正在建立索引…", "Building the index…")}</span>
        </State>
        <State name={say("生成中", "Writing")}>
          <Dots label={say("生成中", "Writing")} />
        </State>
        <State name={say("占位", "Waiting")} width="14rem">
          <SkeletonLines widths={["40%", "100%", "85%"]} label={say("加载中", "Loading")} />
        </State>
      </Samples>
      <Samples title={say("空与失败", "Empty, failed")}>
        <EmptyState
          title={say("还没有任何设定卡", "No cards yet")}
          text={say("人物、地点、规则都从一张卡开始。", "People, places and rules all begin with a card.")}
          actions={
            <>
              <Button primary>{say("找 AI 建", "Ask the AI")}</Button>
              <Button>{say("手动新建", "New card")}</Button>
            </>
          }
        />
        <FailedState
          title={say("这一页没能打开", "This page could not open")}
          text={say("稿件没有受影响。重试通常就能恢复。", "Your text is safe. Trying again usually helps.")}
          actions={<Button>{retry}</Button>}
        />
      </Samples>
    </>
  );
}

export function Panes() {
  const say = useSay();
  // In pixels, and kept between 48 and 160 by the listener below, so that the handle also reports
  // a width within these bounds.
  const [width, setWidth] = useState(96);
  // The handle reports distances and not widths, so each one is added to the newest state through
  // `now`; adding to `width` could lose one when two arrive before a redraw. The bounds apply at
  // each report: 150 and 30 more gives 160, and 10 back from there gives 150. Adding is right for
  // a pane to the left of its handle, since positive means to the right. The second handle ignores
  // its reports, and its pane keeps 6rem, which is 96 pixels at a root font size of 16.
  return (
    <Samples title={say("分隔柄", "Split handle")}>
      <div className={styles.panes} style={{ width: "18rem" }}>
        <div style={{ width: Math.min(160, Math.max(48, width)) }} />
        <ResizeHandle
          label={say("左栏宽度", "Width of the left pane")}
          size={width}
          onResize={(pixels) => setWidth((now) => Math.min(160, Math.max(48, now + pixels)))}
        />
        <div className={styles.paper} />
        <ResizeHandle label={say("右栏宽度", "Width of the right pane")} size={96} onResize={() => undefined} />
        <div style={{ width: "6rem" }} />
      </div>
    </Samples>
  );
}

export function LineColours() {
  const say = useSay();
  return (
    <Samples title={say("故事线", "Story lines")}>
      {Array.from({ length: 12 }, (_, place) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: the place is the colour
        <span key={place} className={classNames(styles.line, lineColour(place))}>
          {say(`线 ${place + 1}`, `Line ${place + 1}`)}
        </span>
      ))}
    </Samples>
  );
}

/**
 * Nothing is compared here: which line is removed or added, and which words changed within it, is
 * written out by hand. Both diffs show the same two versions, so the fragments are made once.
 */
export function Comparison() {
  const say = useSay();
  const unchanged = say("雾是从海那边来的。", "The fog came from the sea.");
  // `<del>` marks only the words that go, while `kind` on the `DiffLine` marks the whole line. The
  // English pieces end in a space of their own, because JSX drops the line breaks between them and
  // the words would run together.
  const removed = (
    <>
      {say("老莫把油桶推到墙角，", "Mo pushed the barrel aside and ")}
      <del>{say("心虚地", "guiltily ")}</del>
      {say("擦了擦手。", "wiped his hands.")}
    </>
  );
  // The full stop is a piece by itself, so that the insertion stands before it. The word that was
  // removed is simply absent here.
  const added = (
    <>
      {say("老莫把油桶推到墙角，擦了擦手", "Mo pushed the barrel aside and wiped his hands")}
      <ins>{say("，又擦了一遍", ", then once more")}</ins>
      {say("。", ".")}
    </>
  );
  return (
    <Samples title={say("对照", "Comparison")}>
      <Diff
        className={styles.wide}
        name={say("003 灯下黑.md", "003 Under the Lamp.md")}
        actions={
          <>
            <IconButton icon="view_stream" label={say("合并视图", "One column")} />
            <Button small>{say("全部接受", "Accept all")}</Button>
            <Button small quiet>
              {say("全部拒绝", "Reject all")}
            </Button>
          </>
        }
        headings={[say("原文", "Before"), say("修改后", "After")]}
      >
        <DiffLine number={14}>{unchanged}</DiffLine>
        <DiffLine number={14}>{unchanged}</DiffLine>
        <DiffLine kind="removed" number={15}>
          {removed}
        </DiffLine>
        <DiffLine kind="added" number={15}>
          {added}
        </DiffLine>
      </Diff>
      <Diff
        unified
        name={say("选段改写", "Passage")}
        footer={
          <>
            <Button small>{say("全部拒绝", "Reject all")}</Button>
            <Button small>{say("全部接受", "Accept all")}</Button>
          </>
        }
      >
        <DiffLine kind="removed">{removed}</DiffLine>
        <DiffLine kind="added">{added}</DiffLine>
      </Diff>
    </Samples>
  );
}
