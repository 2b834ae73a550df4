/*
 * Shows the form and button controls side by side in their variants, sizes and states, so that a
 * change to the kit can be judged by eye. Nearly everything is static markup: controls with a
 * default value look after themselves, and handlers that have nothing to do are empty. Only the
 * search field is driven from here, through a signal that passes its text down and takes edits
 * back. Loops over literal lists produce the samples that differ in a single property.
 */
import { createSignal, For } from "solid-js"
import { Exhibit, Row } from "#renderer/gallery/exhibit.tsx"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { Checkbox } from "#renderer/kit/control/checkbox.tsx"
import { InlineInput } from "#renderer/kit/control/field/inline-input.tsx"
import { TextField } from "#renderer/kit/control/field/text-field.tsx"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { RadioButton, RadioButtonGroup } from "#renderer/kit/control/radio.tsx"
import { SegmentedControl, SegmentedControlItem } from "#renderer/kit/control/segmented-control.tsx"
import { SettingsForm, SettingsRow, SettingsSection } from "#renderer/kit/control/settings-form.tsx"
import { Stepper } from "#renderer/kit/control/stepper.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { Toolbar } from "#renderer/kit/control/toolbar.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"

/**
 * The gallery picks up the default export of each page, so this component has to remain the
 * default one. Solid runs its body once; later changes reach the search field through the signal
 * reads in the markup, not through another run.
 */
export default function Controls() {
  // Starts with text so that the clear button is visible at once. Typing writes the field's text
  // here, and the button appears whenever that text isn't empty. Clearing sets an empty string,
  // which empties the field and hides the button in the same update.
  const [search, setSearch] = createSignal("空间计量")
  // The lists are marked "as const" so that each entry keeps its literal type and is checked
  // against the property it is passed to; as plain strings they would be rejected by a union type.
  // In the list of states, undefined stands for the control at rest. Buttons and segments that
  // show just an icon carry an aria-label, since they have no text to be named by. The very long
  // button label tests how a narrow space is handled. The multiline default is a braced string
  // because a quoted JSX attribute would keep the backslash and the n as two characters.
  return (
    <>
      <Exhibit title="Buttons">
        <Row>
          <Button size="small" variant="contrast">
            保存
          </Button>
          <Button size="small">导入</Button>
          <Button size="small" variant="ghost">
            取消
          </Button>
          <Button size="small" variant="danger">
            删除
          </Button>
          <Button size="small" variant="contrast" disabled>
            创建
          </Button>
        </Row>
        <Row>
          <For
            each={
              [
                "outline",
                "outline-accent",
                "outline-muted",
                "ghost-accent",
                "ghost-muted",
                "plain",
                "warning",
                "loading"
              ] as const
            }
          >
            {(variant) => (
              <Button size="compact" variant={variant}>
                {variant}
              </Button>
            )}
          </For>
        </Row>
        <Row>
          <For each={["compact", "small", "normal", "large"] as const}>
            {(size) => <Button size={size} icon="plus" label="新建" />}
          </For>
        </Row>
      </Exhibit>
      <Exhibit title="Rest, hover, pressed, focus, disabled; toolbar">
        <Row>
          <For each={[undefined, "hover", "pressed", "focus", "disabled"] as const}>
            {(state) => <IconButton variant="ghost" icon="folder" state={state} aria-label="文件" />}
          </For>
          <IconButton variant="ghost-muted" size="small" icon="close" aria-label="关闭" />
          <IconButton variant="contrast" icon="arrow-up" aria-label="发送" />
          <IconButton size="large" icon="more" aria-label="更多选项" />
        </Row>
        <Toolbar aria-label="视图">
          <SegmentedControl defaultValue="split" style={{ width: "112px" }}>
            <For each={["source", "preview", "split"] as const}>
              {(view) => (
                <SegmentedControlItem value={view} aria-label={view}>
                  <Icon name={view} />
                </SegmentedControlItem>
              )}
            </For>
          </SegmentedControl>
          <Button size="compact" variant="ghost" icon="locate" label="定位到 PDF" />
          <Stepper
            value="2 / 9"
            lower={{ icon: "chevron-left", label: "上一页", disabled: false }}
            raise={{ icon: "chevron-right", label: "下一页", disabled: false }}
            onStep={() => {}}
          />
        </Toolbar>
        <Button
          size="small"
          icon="latex"
          label="城市绿地对夏季地表温度的降温效应及其空间溢出：基于三十五个城市街区尺度的证据"
        />
      </Exhibit>
      <Exhibit title="Inputs">
        <TextInput
          appearance="large"
          leadingIcon={<Icon name="search" />}
          value={search()}
          onInput={(event) => setSearch(event.currentTarget.value)}
          showClearButton={search() !== ""}
          onClearClick={() => setSearch("")}
        />
        <TextInput leadingIcon={<Icon name="search" size="small" />} placeholder="筛选文件" />
        <TextInput value="sections/method.tex" invalid />
        <TextInput value="2026" numeric disabled showCopyButton />
        <InlineInput value="补上空间溢出效应" width="160px" />
      </Exhibit>
      <Exhibit title="Form fields">
        <TextField
          label="文件名"
          defaultValue="method.tex"
          validationState="invalid"
          error="已有同名文件，请换一个名称。"
        />
        <TextField
          label="摘要"
          description="随内容增高"
          multiline
          defaultValue={"本文研究城市绿地的降温效应。\n数据来自 35 个城市。"}
        />
        <TextField label="链接" hideLabel value="https://example.org/s/8f3a" readOnly copyable copyKind="link" />
      </Exhibit>
      <Exhibit title="Checkboxes">
        <Checkbox defaultChecked description="只在选中的知识库里查找">
          限定范围
        </Checkbox>
        <Checkbox>包含未发表的手稿</Checkbox>
        <Checkbox indeterminate>全部章节</Checkbox>
        <Checkbox disabled>同步到云端</Checkbox>
        <Checkbox validationState="invalid" error="请先核对引用。">
          引用已核对
        </Checkbox>
      </Exhibit>
      <Exhibit title="Radio buttons">
        <RadioButtonGroup label="引用样式" defaultValue="gb">
          <RadioButton value="gb" label="GB/T 7714" description="中文期刊常用" />
          <RadioButton value="apa" label="APA" />
          <RadioButton disabled value="own" label="自定义" description="还没有样式文件" />
        </RadioButtonGroup>
      </Exhibit>
      <Exhibit title="Settings">
        <SettingsForm>
          <SettingsSection title="编辑器">
            <SettingsRow label="自动换行" description="长行在窗口边缘折回">
              <Switch defaultChecked hideLabel>
                自动换行
              </Switch>
            </SettingsRow>
            <SettingsRow label="显示终端">
              <Switch hideLabel>显示终端</Switch>
            </SettingsRow>
            <SettingsRow label="自动允许">
              <Switch disabled hideLabel>
                自动允许
              </Switch>
            </SettingsRow>
          </SettingsSection>
        </SettingsForm>
      </Exhibit>
    </>
  )
}
