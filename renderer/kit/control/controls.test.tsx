import { createSignal, For, type JSX } from "solid-js"
import { render } from "solid-js/web"
import { expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { Button } from "#renderer/kit/control/button.tsx"
import { Checkbox } from "#renderer/kit/control/checkbox.tsx"
import { TextField } from "#renderer/kit/control/field/text-field.tsx"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import {
  SegmentedControl,
  SegmentedControlItem,
  type SegmentedControlProps
} from "#renderer/kit/control/segmented-control.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { useContrastTheme } from "#renderer/test/contrast-theme.ts"
import "#renderer/style.css"

const show = (view: () => JSX.Element) => onTestFinished(render(view, document.body))
const button = (name: string) => page.getByRole("button", { name, exact: true })

test("only a button that asks for it submits its form, and a long label shortens", async () => {
  const submit = vi.fn((event: Event) => event.preventDefault())
  const long = "城市绿地的降温效应".repeat(5)
  show(() => (
    <form onSubmit={submit} style={{ width: "200px" }}>
      <Button icon="latex" label={long} />
      <Button type="submit">保存</Button>
    </form>
  ))
  await button(long).click()
  await button("保存").click()
  expect(submit).toHaveBeenCalledOnce()
  expect(button(long).element().textContent).toBe(long)
  expect(button(long).element().scrollWidth).toBe(200)
})

test("clearing a field keeps the focus in it, and copies nothing", async () => {
  const [value, setValue] = createSignal("空间计量")
  const copy = vi.fn()
  show(() => (
    <TextInput value={value()} showClearButton showCopyButton onClearClick={() => setValue("")} onCopyClick={copy} />
  ))
  await page.getByRole("textbox").click()
  await userEvent.keyboard("{Tab}{Enter}")
  await expect.element(page.getByRole("textbox")).toHaveValue("")
  await expect.element(page.getByRole("textbox")).toHaveFocus()
  expect(copy).not.toHaveBeenCalled()
})

test("a field says that it has copied only when it has", async () => {
  const command = vi.spyOn(document, "execCommand").mockReturnValue(false)
  onTestFinished(() => command.mockRestore())
  const write = vi
    .spyOn(navigator.clipboard, "writeText")
    .mockRejectedValueOnce(new Error("denied"))
    .mockResolvedValue()
  onTestFinished(() => write.mockRestore())
  show(() => <TextField label="链接" value="https://example.org/论文" readOnly copyable copyKind="link" />)
  await page.getByRole("textbox", { name: "链接" }).click()
  await button("Copy link").click()
  await expect.element(button("Copied")).toBeVisible()
  expect(write.mock.calls).toEqual([["https://example.org/论文"], ["https://example.org/论文"]])
})

test("browsers never fill in a saved password where a key is asked for", () => {
  show(() => <TextField type="password" autocomplete="off" label="密钥" />)
  expect(document.querySelector("input")!.autocomplete).toBe("new-password")
})

test("a field of several lines grows with its text, and shows its error only while invalid", async () => {
  const [text, setText] = createSignal("")
  show(() => (
    <TextField
      multiline
      value={text()}
      onChange={setText}
      validationState={text() ? "valid" : "invalid"}
      error="请填写摘要。"
    />
  ))
  const field = page.getByRole("textbox")
  await expect.element(field).toHaveAccessibleDescription("请填写摘要。")
  await field.fill("一\n二\n三")
  await expect.element(page.getByText("请填写摘要。")).not.toBeInTheDocument()
  expect(field.element().clientHeight).toBe(72)
})

test.for([
  ["checkbox", Checkbox],
  ["switch", Switch]
] as const)("a %s with a hidden label has a name, a focus ring and a key", async ([role, Control]) => {
  show(() => <Control hideLabel>自动换行</Control>)
  const input = page.getByRole(role, { name: "自动换行" })
  input.element().focus()
  await userEvent.keyboard(" ")
  await expect.element(input).toBeChecked()
  expect(getComputedStyle(document.querySelector("[data-slot$=-control]")!).boxShadow).toContain("3px")
})

test("a contrast theme shows which controls are on, and where a button ends", async () => {
  await useContrastTheme()
  show(() => (
    <>
      <Switch defaultChecked />
      <Switch />
      <Checkbox defaultChecked />
      <Checkbox />
      <Segments defaultValue="a" />
      <Button>保存</Button>
    </>
  ))
  const fills = [...document.querySelectorAll("[data-slot$=-control], [data-slot$=v2-item]")].map(
    (control) => getComputedStyle(control).backgroundColor
  )
  const [on, off] = fills
  expect(on).not.toBe(off)
  expect(fills).toEqual([on, off, on, off, on, off, off, off])
  expect(getComputedStyle(button("保存").element()).outlineStyle).toBe("solid")
})

const Segments = (props: SegmentedControlProps<string>) => (
  <SegmentedControl {...props}>
    <For each={["a", "b", "c", "vetoed"]}>
      {(value) => (
        <SegmentedControlItem
          value={value}
          disabled={value === "b"}
          onClick={(event) => value === "vetoed" && event.preventDefault()}
        >
          {value}
        </SegmentedControlItem>
      )}
    </For>
  </SegmentedControl>
)
const pressed = () => document.querySelector("[aria-pressed=true]")?.textContent

test.for([
  { props: { defaultValue: "a" }, changes: ["c"], last: "c" },
  { props: { defaultValue: "a", allowDeselect: true }, changes: ["c", null], last: undefined },
  { props: { value: "a" }, changes: ["c", "c"], last: "a" },
  { props: { value: undefined }, changes: ["c", "c"], last: undefined }
])("segments with $props report $changes for two clicks", async ({ props, changes, last }) => {
  const reported: unknown[] = []
  show(() => <Segments {...props} onChange={(value) => reported.push(value)} />)
  for (const name of ["c", "c", "vetoed"]) await button(name).click()
  expect([reported, pressed()]).toEqual([changes, last])
})

test("keys move among the enabled segments without selecting or wrapping", async () => {
  show(() => <Segments defaultValue="a" />)
  await button("a").click()
  const visited = []
  for (const key of ["ArrowLeft", "ArrowRight", "End", "ArrowRight", "Home", "ArrowRight"]) {
    await userEvent.keyboard(`{${key}}`)
    visited.push(document.activeElement?.textContent)
  }
  expect([visited, pressed()]).toEqual([["a", "c", "vetoed", "vetoed", "a", "c"], "a"])
})
