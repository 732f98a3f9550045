/*
 * Draws the kit's controls in groups of samples, with a named `State` around most of them for
 * looks such as rest, hover, focus and disabled. Each component takes its words from `say`, which
 * gets the Chinese wording first and the English one second. Looks that would need a pointer or
 * the focus are asked for by `data-show`, so that they can be seen side by side. What can be
 * switched or chosen lives in the `useState` of its own component and is often shared by several
 * samples there, so that changing one changes its neighbours too. Text fields keep their own text
 * instead.
 */
import { useState } from "react";
import { Button, type ButtonProps } from "../button";
import { Checkbox } from "../checkbox";
import { Field } from "../field";
import { IconButton } from "../icon-button";
import { Segmented } from "../segmented";
import { Select } from "../select";
import { Slider } from "../slider";
import { Switch } from "../switch";
import { Tabs } from "../tabs";
import { TextArea } from "../text-area";
import { TextInput } from "../text-input";
import { Samples, State, useSay } from "./samples";

/**
 * Returns an array with one group for each kind, so a new kind needs only a new entry in `kinds`.
 * The title is also the React key: titles have to differ from each other in both languages.
 */
export function Buttons() {
  const say = useSay();
  // In order: the title of the group, the words at rest, the words while busy, and the props that
  // make the look. The third entry, for example, gives a quiet button with an icon that says
  // "Refresh", and "Refreshing…" in its busy sample.
  const kinds: [string, string, string, ButtonProps][] = [
    [say("主按钮", "Primary"), say("接受并继续", "Accept and continue"), say("提交中…", "Sending…"), { primary: true }],
    [say("按钮", "Plain"), say("打回重写…", "Send back…"), say("打回中…", "Sending back…"), {}],
    [say("安静按钮", "Quiet"), say("刷新", "Refresh"), say("刷新中…", "Refreshing…"), { quiet: true, icon: "refresh" }],
    [say("危险按钮", "Danger"), say("放弃本章", "Abandon"), say("放弃中…", "Abandoning…"), { danger: true }],
  ];
  // `look` is spread first in every sample, so that the prop of the state comes after it and wins.
  // Hover, focus and active differ only in `data-show`, hence the inner list; `as const` keeps its
  // three literals, which lets the compiler check the lookup of their names. `BusyOnPress` gets
  // the words at rest and not `busyWords`, because it shows one button passing from rest to work
  // and back.
  return kinds.map(([title, words, busyWords, look]) => (
    <Samples key={title} title={title}>
      <State name={say("静止", "Rest")}>
        <Button {...look}>{words}</Button>
      </State>
      {(["hover", "focus", "active"] as const).map((state) => (
        <State
          key={state}
          name={{ hover: say("悬停", "Hover"), focus: say("焦点", "Focus"), active: say("按下", "Pressed") }[state]}
        >
          <Button {...look} data-show={state}>
            {words}
          </Button>
        </State>
      ))}
      <State name={say("停用", "Disabled")}>
        <Button {...look} disabled>
          {words}
        </Button>
      </State>
      <State name={say("进行中", "Busy")}>
        <Button {...look} busy>
          {busyWords}
        </Button>
      </State>
      <BusyOnPress {...look}>{say("按下试试", "Press me")}</BusyOnPress>
    </Samples>
  ));
}

/** Width, words and focus have to stay while it works. */
function BusyOnPress({ children, ...look }: ButtonProps) {
  const say = useSay();
  // Each kind has its own instance and so its own flag: pressing one button leaves the other three
  // at rest.
  const [busy, setBusy] = useState(false);
  const work = () => {
    setBusy(true);
    // The wait stands in for real work and has to agree with the "Two seconds" in the name of the
    // sample.
    setTimeout(() => setBusy(false), 2000);
  };
  // `busy` and `onClick` follow the spread, so a look that carried either of them could not stop
  // the demonstration.
  return (
    <State name={say("两秒", "Two seconds")}>
      <Button {...look} busy={busy} onClick={work}>
        {children}
      </Button>
    </State>
  );
}

export function IconButtons() {
  const say = useSay();
  // Spread into every icon button below, so that they differ in their state alone. `as const`
  // keeps the icon as the literal "history"; as a plain `string` it would not fit a closed set of
  // icon names.
  const history = { icon: "history", label: say("历史", "History") } as const;
  // Nothing here reacts to a press: "Open" is a fixed `aria-pressed`. The last sample is a
  // `Button` and no `IconButton`, since after a failure the icon is joined by words that say what
  // happened and what to do.
  return (
    <Samples title={say("图标按钮", "Icon button")}>
      <State name={say("静止", "Rest")}>
        <IconButton {...history} />
      </State>
      <State name={say("悬停", "Hover")}>
        <IconButton {...history} data-show="hover" />
      </State>
      <State name={say("焦点", "Focus")}>
        <IconButton {...history} data-show="focus" />
      </State>
      <State name={say("打开着", "Open")}>
        <IconButton {...history} aria-pressed />
      </State>
      <State name={say("停用", "Disabled")}>
        <IconButton {...history} disabled />
      </State>
      <State name={say("失败后", "After a failure")}>
        <Button quiet small danger icon="error">
          {say("保存失败，点击重试", "Not saved. Try again")}
        </Button>
      </State>
    </Samples>
  );
}

/**
 * The fields get a `defaultValue` or a placeholder and no `value`, so the browser keeps what is
 * typed and no state is needed here. For the same reason the error is fixed: it is handed to
 * `Field` as a text and stays when the name is corrected.
 */
export function Inputs() {
  const say = useSay();
  const title = say("项目名称", "Project name");
  // A placeholder in the sample at rest, and real text under hover, focus and disabled. The error
  // sample has a name of its own with a slash in it, to match its message.
  const name = say("雾港引灯人", "The Lamplighter");
  // Two spellings to keep: `\\` in the error is one backslash on the screen, and JSX turns
  // `&nbsp;` into a non-breaking space, which gives the search field a label that is not empty yet
  // shows no words.
  return (
    <Samples title={say("输入", "Input")}>
      <State name={say("静止", "Rest")} width="13rem" fill>
        <Field label={title} hint={say("用作文件夹名，之后可以改。", "Names the folder. You can change it later.")}>
          <TextInput placeholder={name} />
        </Field>
      </State>
      <State name={say("悬停", "Hover")} width="13rem" fill>
        <Field label={title}>
          <TextInput defaultValue={name} data-show="hover" />
        </Field>
      </State>
      <State name={say("焦点", "Focus")} width="13rem" fill>
        <Field label={title}>
          <TextInput defaultValue={name} data-show="focus" />
        </Field>
      </State>
      <State name={say("出错", "Error")} width="13rem" fill>
        <Field label={title} error={say("名称不能包含 / \\ 或 ..", "A name cannot hold / \\ or ..")}>
          <TextInput defaultValue={say("雾港/引灯人", "The/Lamplighter")} />
        </Field>
      </State>
      <State name={say("停用", "Disabled")} width="13rem" fill>
        <Field label={title} disabled>
          <TextInput defaultValue={name} />
        </Field>
      </State>
      <State name={say("搜索", "Search")} width="13rem" fill>
        <Field label="&nbsp;">
          <TextInput icon="search" placeholder={say("搜索卡名、摘要、标签…", "Search names, summaries, tags…")} />
        </Field>
      </State>
      <State name={say("带动作", "With an action")} width="13rem" fill>
        <Field label={say("密钥", "Key")}>
          <TextInput
            type="password"
            placeholder={say("已保存，留空则不变", "Saved. Leave empty to keep it")}
            action={<IconButton icon="visibility" label={say("显示", "Show")} />}
          />
        </Field>
      </State>
      <State name={say("多行", "Several lines")} width="13rem" fill>
        <Field label={say("核心欲望", "Desire")}>
          <TextArea defaultValue={say("查清二十一年前那盏灯为何熄灭。", "To learn why the lamp went out.")} />
        </Field>
      </State>
    </Samples>
  );
}

/**
 * The first two selects share `model`, so a choice made in one appears in the other. The disabled
 * one is given null, which is none of the options, together with a placeholder.
 */
export function Selects() {
  const say = useSay();
  // Has to be the `value` of one of the options below.
  const [model, setModel] = useState("long");
  // A choice is reported by its `value` alone, without the heading, so values must be unique
  // across both groups. "writer-72b" reads the same in both languages and does not go through
  // `say`.
  const options = [
    {
      heading: say("墨池", "Inkwell"),
      options: [
        { value: "long", label: say("墨池 / 长卷-Pro", "Inkwell / Scroll Pro"), note: "128K" },
        { value: "short", label: say("墨池 / 短笺", "Inkwell / Note") },
      ],
    },
    { heading: say("自建网关", "Own gateway"), options: [{ value: "own", label: "writer-72b", disabled: true }] },
  ];
  // A select outside a `Field` carries an `aria-label`; the one inside has the label of the field
  // and needs none.
  return (
    <Samples title={say("选择", "Select")}>
      <State name={say("静止", "Rest")} width="13rem" fill>
        <Select value={model} onValueChange={setModel} options={options} aria-label={say("模型", "Model")} />
      </State>
      <State name={say("带标签", "With a label")} width="13rem" fill>
        <Field label={say("模型", "Model")}>
          <Select value={model} onValueChange={setModel} options={options} />
        </Field>
      </State>
      <State name={say("停用", "Disabled")} width="13rem" fill>
        <Select
          value={null}
          onValueChange={setModel}
          options={options}
          placeholder={say("自动（由系统选择）", "Automatic")}
          aria-label={say("模型", "Model")}
          disabled
        />
      </State>
    </Samples>
  );
}

export function SwitchesAndSliders() {
  const say = useSay();
  // Drives two switches and three checkboxes. The samples for off and not chosen take its opposite
  // and turn their answer round again: pressing the off switch reports true, which sets `on` to
  // false, so all five change together.
  const [on, setOn] = useState(true);
  // Has to lie within the 10 to 100 of its slider. The name of the sample and `valueText` are both
  // made from it, so 62 reads "62%" in either place and follows the thumb.
  const [strength, setStrength] = useState(62);
  const indent = say("首行缩进", "Indent");
  // For samples whose value is a constant. The checkbox for "Some" is not disabled, but with this
  // listener a press leaves its props as they were.
  const none = () => undefined;
  return (
    <>
      <Samples title={say("开关与勾选", "Switch, checkbox")}>
        <State name={say("关", "Off")}>
          <Switch checked={!on} onCheckedChange={(next) => setOn(!next)} aria-label={indent} />
        </State>
        <State name={say("开", "On")}>
          <Switch checked={on} onCheckedChange={setOn} aria-label={indent} />
        </State>
        <State name={say("停用", "Disabled")}>
          <Switch checked onCheckedChange={none} disabled aria-label={indent} />
        </State>
        <State name={say("未选", "Not chosen")}>
          <Checkbox checked={!on} onCheckedChange={(next) => setOn(!next)} aria-label={indent} />
        </State>
        <State name={say("已选", "Chosen")}>
          <Checkbox checked={on} onCheckedChange={setOn} aria-label={indent} />
        </State>
        <State name={say("部分", "Some")}>
          <Checkbox checked={false} indeterminate onCheckedChange={none} aria-label={indent} />
        </State>
        <State name={say("停用", "Disabled")}>
          <Checkbox checked onCheckedChange={none} disabled aria-label={indent} />
        </State>
        <State name={say("带文字", "With words")}>
          <Checkbox checked={on} onCheckedChange={setOn}>
            {say("校验", "Checks")}
          </Checkbox>
        </State>
      </Samples>
      <Samples title={say("滑块", "Slider")}>
        <State name={`${strength}%`} width="12rem">
          <Slider
            value={strength}
            min={10}
            max={100}
            onValueChange={setStrength}
            aria-label={say("不透明度", "Opacity")}
            valueText={`${strength}%`}
          />
        </State>
        <State name={say("停用", "Disabled")} width="12rem">
          <Slider value={62} min={0} max={100} onValueChange={none} aria-label={say("不透明度", "Opacity")} disabled />
        </State>
      </Samples>
    </>
  );
}

export function Choices() {
  const say = useSay();
  // Has to be the `value` of one of the tabs. "relations" would be a poor start, being the
  // disabled one.
  const [place, setPlace] = useState("cards");
  // Shared by the normal and the small control, which therefore move together; the disabled one
  // stays at "system". A choice is kept here and goes no further, so it does not change the theme
  // of the window.
  const [theme, setTheme] = useState("light");
  const themes = [
    { value: "light", label: say("浅色", "Light") },
    { value: "dark", label: say("深色", "Dark") },
    { value: "system", label: say("跟随系统", "System") },
  ];
  return (
    <>
      <Samples title={say("标签页", "Tabs")}>
        <Tabs
          value={place}
          onValueChange={setPlace}
          style={{ width: "20rem" }}
          aria-label={say("设定", "Codex")}
          items={[
            { value: "cards", label: say("设定卡", "Cards"), count: 24 },
            { value: "documents", label: say("设定文档", "Documents"), count: 6 },
            { value: "relations", label: say("关系", "Relations"), disabled: true },
          ]}
        />
      </Samples>
      <Samples title={say("分段选择", "Segments")}>
        <State name={say("选中", "Chosen")}>
          <Segmented value={theme} onValueChange={setTheme} options={themes} aria-label={say("主题", "Theme")} />
        </State>
        <State name={say("小", "Small")}>
          <Segmented small value={theme} onValueChange={setTheme} options={themes} aria-label={say("主题", "Theme")} />
        </State>
        <State name={say("停用", "Disabled")}>
          <Segmented
            value="system"
            onValueChange={setTheme}
            options={themes}
            aria-label={say("主题", "Theme")}
            disabled
          />
        </State>
      </Samples>
    </>
  );
}
