/*
 * Draws the samples of larger parts from which pages are made: editing in place, setting rows,
 * books, prose and a codex with its list and form. `PageParts` lays them out and ends with
 * `CodexSample`, which keeps its own state, so opening or choosing there does not render the other
 * samples again. Words come from `useSay`, and what is typed or switched stays in this page's
 * components and is not stored.
 */
import { useState } from "react";
import { Badge } from "../badge";
import { Book } from "../book";
import { Button } from "../button";
import { Chip, FilterChip } from "../chip";
import { ChipBox } from "../chip-box";
import { Codex, CodexRow } from "../codex";
import { Field } from "../field";
import { Fold } from "../fold";
import { FormGrid, wholeLine } from "../form";
import { InPlaceInput, InPlaceText } from "../in-place";
import { Prose } from "../prose";
import { Segmented } from "../segmented";
import { SettingRow } from "../setting-row";
import { StreamCaret } from "../stream-caret";
import { Switch } from "../switch";
import { TextArea } from "../text-area";
import { TextInput } from "../text-input";
import styles from "./sample-page.module.css";
import { Samples, State, useSay } from "./samples";

/**
 * Mixes two ways of holding a value. The switch and the outline depth are controlled by the state
 * below; the inputs in place get a `defaultValue` and keep what is typed themselves. React heeds a
 * default at mounting alone, so a new language reaches them because `SamplePage` mounts its
 * content anew.
 */
export function PageParts() {
  const say = useSay();
  // Passed straight to the switch with its setter; without the setter a controlled switch would
  // spring back to this value.
  const [indent, setIndent] = useState(true);
  // Must equal the `value` of one of the options below, "bones" or "volume", or neither is shown
  // as chosen. The labels are translated, the codes are not.
  const [depth, setDepth] = useState("volume");
  return (
    <>
      <Samples title={say("就地编辑", "In place")}>
        <State name={say("一行", "One line")} width="16rem">
          <InPlaceInput
            defaultValue={say("雾港引灯人", "The Lamplighter")}
            aria-label={say("项目名称", "Project name")}
          />
        </State>
        <State name={say("多行", "Several lines")} width="24rem">
          <InPlaceText
            defaultValue={say(
              "最后一任守灯人，要在雾散之前找出谁换走了灯油。",
              "The last keeper looks for who took the oil.",
            )}
            aria-label={say("一句话故事", "Logline")}
          />
        </State>
      </Samples>
      <Samples title={say("设置行", "Setting")}>
        <div style={{ width: "24rem" }}>
          <SettingRow label={say("首行缩进", "Indent")} hint={say("段首空两格", "Two characters")}>
            <Switch checked={indent} onCheckedChange={setIndent} />
          </SettingRow>
          <SettingRow label={say("大纲细度", "Outline depth")}>
            <Segmented
              small
              value={depth}
              onValueChange={setDepth}
              aria-label={say("大纲细度", "Outline depth")}
              options={[
                { value: "bones", label: say("骨架", "Bones") },
                { value: "volume", label: say("分卷", "Volumes") },
              ]}
            />
          </SettingRow>
        </div>
      </Samples>
      <Samples title={say("书", "Book")}>
        <div style={{ display: "flex", gap: "1.75rem" }}>
          <Book style={{ width: "9.5rem" }} icon="add_circle" name={say("新建项目", "New project")} free />
          <Book
            style={{ width: "9.5rem" }}
            icon="movie_creation"
            name={say("问剑十三州", "Thirteen Provinces")}
            kind={say("小说", "Novel")}
          />
        </div>
      </Samples>
      <Samples title={say("正文", "Prose")}>
        <Prose>
          <p>{say("灯油不对。", "The oil was wrong.")}</p>
          <p>
            {say(
              "沈砚把指尖凑到鼻前，又闻了一次。鲸脂该有的腥气没了，剩下一点甜，像放久了的杏仁。守灯二十一年，他闭着眼也能分出哪一桶是哪一年的油，而这一桶，不属于任何一年。",
              "Shen Yan smelled his fingertips again. Twenty-one years at the lamp had taught him every barrel, and this one belonged to no year at all.",
            )}
            <StreamCaret />
          </p>
        </Prose>
      </Samples>
      <CodexSample />
    </>
  );
}

/**
 * A small working codex: the list marks the row last pressed, and the fold opens and shuts the
 * form. The two do not touch each other, and the form keeps the same fields whichever row is
 * marked.
 */
function CodexSample() {
  const say = useSay();
  // Drives both the look of the fold and the presence of the form. Shutting it unmounts the
  // fields, so text typed there is dropped, and opening it again starts from the default values.
  const [open, setOpen] = useState(true);
  // A position in `cards`, not a name. It starts at 0, the first card; pressing the second row
  // sets 1, so `at === current` then holds for that row alone.
  const [current, setCurrent] = useState(0);
  // Each entry is a name and its summary, in this order. `as const` keeps them as pairs of fixed
  // length, so taking them apart in the list yields two strings. The name also serves as the React
  // key, so no two cards may share one in either language.
  const cards = [
    [say("沈砚", "Shen Yan"), say("雾港最后一任守灯人，能凭气味认出灯油的年份。", "The last keeper of the lamp.")],
    [say("老莫", "Old Mo"), say("灯塔杂役，账房旧人，右手缺一截小指。", "Once a clerk, now the lighthouse's hand.")],
  ] as const;
  // The filter is drawn pressed with a fixed count, and its handler does nothing, as does that of
  // the chip. They show a look and do not narrow the list or take the chip away.
  return (
    <Samples title={say("列表页", "Codex")}>
      <div className={styles.page}>
        <Codex
          title={say("设定", "Codex")}
          tools={
            <>
              <TextInput icon="search" placeholder={say("搜索…", "Search…")} aria-label={say("搜索", "Search")} />
              <Button icon="add">{say("新建", "New")}</Button>
            </>
          }
          filters={
            <FilterChip pressed onPress={() => undefined} count={2}>
              {say("人物", "People")}
            </FilterChip>
          }
          list={cards.map(([name, summary], at) => (
            <CodexRow
              key={name}
              name={name}
              summary={summary}
              badges={<Badge>{say("核心", "Core")}</Badge>}
              current={at === current}
              onClick={() => setCurrent(at)}
            />
          ))}
        >
          <Fold open={open} onToggle={() => setOpen(!open)}>
            {say("基本信息", "Basics")}
          </Fold>
          {open && (
            <FormGrid>
              <Field label={say("别名", "Other names")} className={wholeLine}>
                <ChipBox>
                  <Chip onRemove={() => undefined} removeLabel={say("删除 沈哥儿", "Remove Brother Shen")}>
                    {say("沈哥儿", "Brother Shen")}
                  </Chip>
                  <input placeholder={say("＋ 添加", "+ Add")} aria-label={say("别名", "Other names")} />
                </ChipBox>
              </Field>
              <Field label={say("性别", "Gender")}>
                <TextInput defaultValue={say("男", "Male")} />
              </Field>
              <Field label={say("年龄", "Age")}>
                <TextInput defaultValue={say("三十九", "39")} />
              </Field>
              <Field label={say("外在表现", "Manner")} className={wholeLine}>
                <TextArea rows={1} defaultValue={say("话少，做事慢，从不解释。", "Quiet, slow, never explains.")} />
              </Field>
            </FormGrid>
          )}
        </Codex>
      </div>
    </Samples>
  );
}
