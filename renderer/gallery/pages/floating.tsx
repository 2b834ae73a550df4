/*
 * Shows everything that floats above the page: menus, selects, dialogs, a drawer, a window, toasts
 * and small popups. Each of the three exhibits keeps its own state and opens its samples on
 * demand. Two ways of opening a dialog are covered: handing a function to the dialog stack, and
 * rendering a dialog permanently with an open property bound to a signal. Nothing is really
 * deleted, sent or switched; the handlers only move the samples from one state to the next.
 */
import { createSignal, For } from "solid-js"
import { Exhibit, Row } from "#renderer/gallery/exhibit.tsx"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { ConfirmationDialog } from "#renderer/kit/dialog/controlled.tsx"
import {
  Dialog,
  DialogFooter,
  DialogFrame,
  DialogHeader,
  DialogTitleGroup
} from "#renderer/kit/dialog/dialog-frame.tsx"
import { Drawer, DrawerClose, DrawerContent, DrawerTitle } from "#renderer/kit/dialog/drawer.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { List } from "#renderer/kit/list/list.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { Select } from "#renderer/kit/menu/select.tsx"
import { SplitButton, SplitButtonAction, SplitButtonMenuTrigger } from "#renderer/kit/menu/split-button.tsx"
import { HoverCard } from "#renderer/kit/popup/hover-card.tsx"
import { Popover } from "#renderer/kit/popup/popover.tsx"
import { TooltipKeybind } from "#renderer/kit/popup/tooltip.tsx"
import { FloatingWindow } from "#renderer/kit/popup/window.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"

/**
 * An array is enough for several roots in Solid. Keeping three components lets each own its
 * signals, and useDialog still runs below the provider.
 */
export default () => [<Menus />, <Dialogs />, <Notices />]

function Menus() {
  const [language, setLanguage] = createSignal("简体中文")
  const languages = ["简体中文", "繁體中文", "English"]
  // Has to equal the value of one of the radio items below, or none would be shown as chosen.
  const [group, setGroup] = createSignal("返修")
  // The menu's trigger is rendered as the narrow half of the split button, so one element has both
  // the menu's behaviour and the button's look. The submenu has a portal of its own. The second
  // select gets no current value, which leaves its placeholder showing.
  return (
    <Exhibit title="Menus and selects">
      <Row>
        <Menu placement="bottom-start">
          <SplitButton>
            <SplitButtonAction aria-label="打开">
              <Icon name="folder" />
            </SplitButtonAction>
            <Menu.Trigger as={SplitButtonMenuTrigger} aria-label="更多选项">
              <Icon name="chevron-down" size="small" />
            </Menu.Trigger>
          </SplitButton>
          <Menu.Portal>
            <Menu.Content actionKeys style={{ width: "200px" }}>
              <Menu.Item shortcut="P">置顶</Menu.Item>
              <Menu.Item shortcut="R">重命名</Menu.Item>
              <Menu.Item shortcut="F" disabled>
                创建分支
              </Menu.Item>
              <Menu.CheckboxItem defaultChecked badge="新">
                显示思考过程
              </Menu.CheckboxItem>
              <Menu.Separator />
              <Menu.Sub>
                <Menu.SubTrigger>移到分组</Menu.SubTrigger>
                <Menu.Portal>
                  <Menu.SubContent>
                    <Menu.RadioGroup value={group()} onChange={setGroup}>
                      <Menu.GroupLabel>分组</Menu.GroupLabel>
                      <For each={["返修", "城市绿地降温效应的空间溢出及其尺度依赖：基于街区的多源遥感证据"]}>
                        {(name) => <Menu.RadioItem value={name}>{name}</Menu.RadioItem>}
                      </For>
                    </Menu.RadioGroup>
                  </Menu.SubContent>
                </Menu.Portal>
              </Menu.Sub>
              <Menu.Separator />
              <Menu.Item shortcut="D" variant="danger">
                删除
              </Menu.Item>
            </Menu.Content>
          </Menu.Portal>
        </Menu>
        <Select
          aria-label="界面语言"
          appearance="inline"
          options={languages}
          current={language()}
          onSelect={setLanguage}
        />
      </Row>
      <Select options={languages} placeholder="选择稿件的语言" />
    </Exhibit>
  )
}

function Dialogs() {
  const dialog = useDialog()
  // One signal for all the samples means that at most one of them is open; undefined closes them
  // all. "failure" is not a dialog of its own but the confirmation with an error.
  const [shown, setShown] = createSignal<"confirmation" | "failure" | "drawer" | "window">()
  const close = () => setShown(undefined)
  // Gives 3 * 5 = 15 models. The provider is part of each name, so names stay unique although the
  // kinds repeat, and the list can use them as keys.
  const models = ["Quorvel", "本机", "学校"].flatMap((provider) =>
    ["Pro", "Flash", "长文本", "推理", "翻译"].map((kind) => ({ provider, name: `${provider} ${kind}` }))
  )
  // A function, so that the content is built when the dialog is shown. Choosing a model ignores
  // which one it was and pushes the question on the stack; the current mark stays on the second
  // model.
  const picker = () => (
    <Dialog title="选择模型">
      <List
        search={{ placeholder: "搜索模型", autofocus: true }}
        items={models}
        current={models[1]}
        key={(model) => model.name}
        filterKeys={["name"]}
        groupBy={(model) => model.provider}
        onSelect={() => dialog.push(question)}
      >
        {(model) => model.name}
      </List>
    </Dialog>
  )
  const question = () => (
    <DialogFrame fit>
      <DialogHeader>
        <DialogTitleGroup title="更换模型？" description="之后的回答将由新模型给出，已有的消息不变。" />
      </DialogHeader>
      <DialogFooter>
        <Button size="small" variant="ghost" onClick={dialog.close}>
          取消
        </Button>
        <Button size="small" variant="contrast" autofocus onClick={dialog.close}>
          更换模型
        </Button>
      </DialogFooter>
    </DialogFrame>
  )
  // Confirming sets "failure", which keeps the dialog open, since both states count as open, and
  // adds the error text. Cancelling clears the signal, so the next opening starts without the
  // error. The drawer reports both directions of change, and only a change to closed is acted on.
  return (
    <Exhibit title="Dialogs">
      <Row>
        <Button size="small" onClick={() => dialog.show(picker)}>
          选择模型
        </Button>
        <Button size="small" onClick={() => setShown("confirmation")}>
          确认删除
        </Button>
        <Button size="small" onClick={() => setShown("drawer")}>
          抽屉
        </Button>
        <Button size="small" onClick={() => setShown("window")}>
          浮动窗口
        </Button>
      </Row>
      <ConfirmationDialog
        open={shown() === "confirmation" || shown() === "failure"}
        title="删除这个对话？"
        description="对话中的全部消息将被删除，无法恢复。"
        target="英文摘要润色"
        error={shown() === "failure" ? "无法删除对话，请稍后重试。" : undefined}
        confirmLabel="删除对话"
        cancelLabel="取消"
        onConfirm={() => setShown("failure")}
        onCancel={close}
      />
      <Drawer side="right" open={shown() === "drawer"} onOpenChange={(open) => open || close()}>
        <DrawerContent style={{ padding: "24px", gap: "12px" }}>
          <DrawerTitle>用标签页同时进行几个对话</DrawerTitle>
          <p>每个对话都有自己的标签页，助手在后台继续工作。</p>
          <DrawerClose as={Button} size="small">
            知道了
          </DrawerClose>
        </DrawerContent>
      </Drawer>
      <FloatingWindow
        fitContent
        open={shown() === "window"}
        onOpenChange={close}
        title="审稿意见"
        closeLabel="关闭"
        moveLabel="移动窗口"
        maximizeLabel="最大化"
        onMaximize={close}
      >
        <p style={{ padding: "16px" }}>模型忽略了空间溢出，建议改用空间滞后模型。</p>
      </FloatingWindow>
    </Exhibit>
  )
}

function Notices() {
  // One click raises three toasts, from the plain string form to the one with actions. The retry
  // action calls this function again and so adds three more, while "dismiss" is a built-in action
  // given by name.
  function notify() {
    showToast("已复制")
    showToast({ variant: "success", title: "已下载", description: "城市绿地的降温效应.pdf" })
    showToast({
      variant: "error",
      persistent: true,
      title: "无法发送消息",
      description: "与服务器的连接已断开，你输入的内容还在。",
      actions: [
        { label: "重试", onClick: notify },
        { label: "忽略", onClick: "dismiss" }
      ]
    })
  }
  return (
    <Exhibit title="Toasts, tooltip, popover, hover card">
      <Row>
        <Button size="small" onClick={notify}>
          通知
        </Button>
        <TooltipKeybind title="对话中的文件" keybind="Ctrl+E">
          <IconButton icon="folder" variant="ghost" aria-label="对话中的文件" />
        </TooltipKeybind>
        <Popover
          trigger="状态"
          triggerAs={Button}
          triggerProps={{ size: "small" }}
          title="服务器"
          description="在这台电脑上运行"
        >
          已连接 2 个工具
        </Popover>
        <HoverCard trigger="周岚（2023）">相邻街区的夏季地表温度显著正相关，且相关性随距离增加而迅速减弱。</HoverCard>
      </Row>
    </Exhibit>
  )
}
