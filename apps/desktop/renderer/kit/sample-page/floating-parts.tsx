/*
 * Draws the samples of parts that float above the page: menus, a popover, tooltips, dialogs, a
 * drawer and toasts. Each exported component holds its own state and takes its words from
 * `useSay`, so it must stand under `SampleLanguage` to follow the language of the page. Some
 * samples lie open in the page at once, others wait for a press on their trigger or button.
 * Nothing here reaches the store: choices and confirmations change local state or do nothing.
 */
import { useState } from "react";
import { Button } from "../button";
import { ConfirmDialog } from "../confirm-dialog";
import { Dialog } from "../dialog";
import { Drawer } from "../drawer";
import { Field } from "../field";
import { IconButton } from "../icon-button";
import { Menu, MenuChoice, MenuItem } from "../menu";
import { MenuEntry, MenuHeading, MenuLine, MenuSheet } from "../menu-look";
import { Popover } from "../popover";
import { TextInput } from "../text-input";
import { Toast, ToastStack } from "../toast";
import { Tooltip } from "../tooltip";
import { Samples, State, useSay } from "./samples";

/**
 * Shows the looks of a menu twice, first lying open and then behind a real trigger, followed by a
 * popover and two tooltips. Both menus share their words, so that they can be compared entry by
 * entry.
 */
export function Menus() {
  const say = useSay();
  // Holds the code of the chosen view, not its label, so the comparison with "grid" or "list"
  // works in both languages. Choosing the second entry sets "list", which takes the mark from the
  // first and gives it to the second.
  const [view, setView] = useState("grid");
  // Stands in as the handler of entries that are here to be looked at: choosing one changes no
  // state of this component.
  const none = () => undefined;
  // Names go by position, so the order on both sides must stay the same. The static sheet uses all
  // four words; the menu that opens leaves out `copy`.
  const [rename, copy, restore, remove] = [
    say("重命名", "Rename"),
    say("复制项目", "Duplicate"),
    say("恢复", "Restore"),
    say("删除项目", "Delete project"),
  ];
  // The static `MenuSheet` has no pointer or keyboard behaviour from `Menu`, so its first entry
  // carries `data-highlighted` by hand to show that look at rest.
  return (
    <Samples title={say("菜单与提示", "Menu, label")}>
      <State name={say("菜单", "Menu")}>
        <MenuSheet aria-label={say("项目", "Project")}>
          <MenuEntry icon="edit" shortcut="F2" data-highlighted>
            {rename}
          </MenuEntry>
          <MenuEntry icon="content_copy">{copy}</MenuEntry>
          <MenuEntry icon="undo" disabled>
            {restore}
          </MenuEntry>
          <MenuLine />
          <MenuEntry icon="delete" danger>
            {remove}
          </MenuEntry>
        </MenuSheet>
      </State>
      <State name={say("打开试试", "Open it")}>
        <Menu trigger={<Button>{say("项目", "Project")}</Button>}>
          <MenuItem icon="edit" shortcut="F2" onSelect={none}>
            {rename}
          </MenuItem>
          <MenuItem icon="undo" disabled onSelect={none}>
            {restore}
          </MenuItem>
          <MenuLine />
          <MenuHeading>{say("视图", "View")}</MenuHeading>
          <MenuChoice chosen={view === "grid"} onSelect={() => setView("grid")}>
            {say("网格", "Grid")}
          </MenuChoice>
          <MenuChoice chosen={view === "list"} onSelect={() => setView("list")}>
            {say("列表", "List")}
          </MenuChoice>
          <MenuLine />
          <MenuItem icon="delete" danger onSelect={none}>
            {remove}
          </MenuItem>
        </Menu>
      </State>
      <State name={say("浮层", "Popover")}>
        <Popover
          trigger={<Button>{say("灯油有异", "The oil is wrong")}</Button>}
          title={say("灯油有异", "The oil is wrong")}
          actions={<IconButton icon="my_location" label={say("定位到时间线格", "Show on the timeline")} />}
          closeLabel={say("关闭", "Close")}
          style={{ width: "17rem" }}
        >
          <p>{say("沈砚发现第七桶灯油被人换过。", "Shen Yan finds that the seventh barrel was changed.")}</p>
        </Popover>
      </State>
      <State name={say("提示", "Label")}>
        <Tooltip label={say("工作台", "Workbench")}>
          <Button>{say("停在这里", "Rest here")}</Button>
        </Tooltip>
        <Tooltip
          multiline
          label={say(
            "执行权限——AI 能动什么：\n微操＝只看不改\n半自动＝改动先给你审\n全权＝直接落地",
            "What the AI may do:\nmanual: look only\nhalf: you review changes\nfull: it writes at once",
          )}
        >
          <Button>{say("多行", "Several lines")}</Button>
        </Tooltip>
      </State>
    </Samples>
  );
}

export function Dialogs() {
  const say = useSay();
  // One value for three surfaces, so no two of them can be open together: each compares it with
  // its own word. Undefined matches none of them, which is the closed state at the start.
  const [open, setOpen] = useState<"question" | "form" | "drawer">();
  // Shared by the question, the form and the drawer. It needs no argument, since whichever of them
  // is open is the one that goes.
  const close = () => setOpen(undefined);
  // Kept apart from `open` because this second question stands above the form. Pressing Cancel in
  // the form sets it to true while `open` stays "form"; were it another word of `open`, asking
  // would take the form away before the answer.
  const [asking, setAsking] = useState(false);
  const cancel = say("取消", "Cancel");
  const remove = say("删除项目", "Delete project");
  return (
    <Samples title={say("对话框", "Dialog")}>
      <Button danger onClick={() => setOpen("question")}>
        {remove}…
      </Button>
      <Button onClick={() => setOpen("form")}>{say("新建项目…", "New project…")}</Button>
      <Button onClick={() => setOpen("drawer")}>{say("时间线", "Timeline")}</Button>
      <ConfirmDialog
        open={open === "question"}
        title={remove}
        description={say(
          "确定要删除项目“雾港引灯人”吗？项目目录将移入系统回收站。",
          "Delete the project “The Lamplighter”? Its folder goes to the system's trash.",
        )}
        confirmLabel={remove}
        cancelLabel={cancel}
        danger
        onConfirm={close}
        onCancel={close}
      />
      <Dialog
        open={open === "form"}
        onClose={close}
        title={say("新建项目", "New project")}
        footer={
          <>
            <Button onClick={() => setAsking(true)}>{cancel}</Button>
            <Button primary onClick={close}>
              {say("创建", "Create")}
            </Button>
          </>
        }
      >
        <Field label={say("项目名称", "Project name")}>
          <TextInput placeholder={say("雾港引灯人", "The Lamplighter")} />
        </Field>
      </Dialog>
      <ConfirmDialog
        open={asking}
        title={say("放弃新项目", "Drop the new project")}
        description={say("写下的名称不会保留。", "The name you wrote is not kept.")}
        confirmLabel={say("放弃", "Drop it")}
        cancelLabel={cancel}
        onConfirm={() => {
          // Both states must be cleared here. Without this line the question would stay after its
          // form had gone; without `close` the form would stay although it was given up. Declining
          // clears `asking` alone and so leads back to the form.
          setAsking(false);
          close();
        }}
        onCancel={() => setAsking(false)}
      />
      <Drawer
        open={open === "drawer"}
        onClose={close}
        title={say("时间线", "Timeline")}
        closeLabel={say("关闭", "Close")}
      >
        {say("运行的全程记录在这里展开，不遮住终稿。", "The whole run unfolds here, beside the final draft.")}
      </Drawer>
    </Samples>
  );
}

/**
 * Shows toasts lying in the page, and on demand the same ones again inside a `ToastStack`.
 */
export function Toasts() {
  const say = useSay();
  // Flips with each press of the button. While false the stack is not mounted at all.
  const [floating, setFloating] = useState(false);
  // Written once and placed twice: elements are mere descriptions, so React mounts separate toasts
  // for the page and for the stack.
  const toasts = (
    <>
      <Toast level="success">{say("版本快照已保存", "Version saved")}</Toast>
      <Toast>{say("PDF 已收入 inbox/", "The PDF lies in inbox/")}</Toast>
      <Toast level="warning">
        {say("已有待审批补丁，请先处理审阅卡", "Changes wait for you: answer the card first")}
      </Toast>
    </>
  );
  // The error toast with an action stands outside `toasts`, so it is seen in the page but does not
  // come along into the stack.
  return (
    <Samples title={say("轻提示", "Toast")}>
      {toasts}
      <Toast level="error" actionLabel={say("重试", "Try again")}>
        {say("保存失败 — 磁盘已满", "Not saved: the disk is full")}
      </Toast>
      <Button onClick={() => setFloating(!floating)}>{say("放到窗口底部", "Show at the foot")}</Button>
      {floating && <ToastStack>{toasts}</ToastStack>}
    </Samples>
  );
}
