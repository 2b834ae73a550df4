// Finds out which elements of a page can be clicked or filled in, and describes them for the agent.

import { attribute, collapseWhitespace, matches, shownText, tagOf } from "#desktop/workbench/injected/research/dom.ts"
import { isVisible } from "#desktop/workbench/injected/research/visible.ts"

/** The description of elements that are clickable only according to their cursor or a click handler. */
export const CLICKABLE = "可点击"

const ROLES: Record<string, string> = {
  button: "按钮",
  checkbox: "复选框",
  combobox: "下拉框",
  link: "链接",
  menuitem: "菜单项",
  menuitemcheckbox: "菜单项",
  menuitemradio: "菜单项",
  option: "选项",
  radio: "单选框",
  searchbox: "输入框",
  slider: "滑块",
  spinbutton: "输入框",
  switch: "开关",
  tab: "标签",
  textbox: "输入框",
  treeitem: "节点"
}
const TAGS: Record<string, string> = { button: "按钮", select: "下拉框", summary: "按钮", textarea: "输入框" }
const INPUTS: Record<string, string> = {
  button: "按钮",
  checkbox: "复选框",
  file: "文件框",
  image: "按钮",
  radio: "单选框",
  range: "滑块",
  reset: "按钮",
  submit: "按钮"
}
const STATES: [selector: string, state: string][] = [
  [":checked:not(option), [aria-checked=true], [aria-pressed=true]", "已选"],
  ["[aria-selected=true], [aria-current]:not([aria-current=false])", "当前"],
  ["[aria-expanded=true]", "已展开"],
  [":disabled, [aria-disabled=true]", "不可用"],
  ["[readonly]", "只读"]
]
const OPTIONS_SHOWN = 12
const MAX_VALUE = 100

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

export const typeOf = (element: Element) => (attribute(element, "type") ?? "").toLowerCase()

/** Returns undefined for an element that can't be used. */
export function kindOf(element: Element, isPointed: boolean): string | undefined {
  const tag = tagOf(element)
  const role = ROLES[attribute(element, "role") ?? ""]
  if (tag === "input") return typeOf(element) === "hidden" ? undefined : (role ?? INPUTS[typeOf(element)] ?? "输入框")
  if (role) return role
  if (tag === "a" && attribute(element, "href") !== null) return "链接"
  if (attribute(element, "contenteditable") !== null && (element as HTMLElement).isContentEditable) return "输入框"
  // Many sites hide the real checkbox, and style its label instead.
  const box = hiddenBox(element)
  if (box) return INPUTS[typeOf(box)]
  if (tag === "label") return undefined
  return TAGS[tag] ?? (isPointed || attribute(element, "onclick") !== null ? CLICKABLE : undefined)
}

function hiddenBox(element: Element) {
  const box = tagOf(element) === "label" ? (element as HTMLLabelElement).control : null
  return box && /^(checkbox|radio)$/.test(typeOf(box)) && !isVisible(box) ? box : undefined
}

export const isField = (element: Element): element is Field => /^(input|textarea|select)$/.test(tagOf(element))

/** Returns the value and the states of an element. */
export function stateOf(element: Element) {
  const states = STATES.filter(([selector]) => matches(hiddenBox(element) ?? element, selector)).map(
    ([, state]) => state
  )
  return isField(element) && !/^(checkbox|radio|submit|button|reset|image)$/.test(typeOf(element))
    ? [...(valueOf(element) ? [`值="${valueOf(element)}"`] : []), ...states, ...optionsOf(element)]
    : states
}

/** Returns the value of a field, but never a password. */
export function valueOf(field: Field) {
  if (tagOf(field) === "select") {
    const chosen = [...(field as HTMLSelectElement).selectedOptions]
    return chosen.map(({ text }) => collapseWhitespace(text)).join("、")
  }
  return typeOf(field) === "password" ? "•".repeat(field.value.length && 6) : shorten(field.value)
}

function optionsOf(field: Field) {
  if (tagOf(field) !== "select") return []
  const names = [...(field as HTMLSelectElement).options].map(({ text }) => collapseWhitespace(text))
  const more = names.length > OPTIONS_SHOWN ? ` 等 ${names.length} 项` : ""
  return [`可选：${names.slice(0, OPTIONS_SHOWN).join(" | ")}${more}`]
}

/** Returns the name of an element from its attributes, for elements without text. */
export function nameOf(element: Element) {
  const names = ["aria-label", "title", "placeholder", "alt"].map((name) => attribute(element, name)?.trim())
  const button = /^(submit|button|reset)$/.test(typeOf(element)) ? (element as HTMLInputElement).value : ""
  return shorten([button, ...names].find(Boolean) ?? "")
}

/** Describes an icon without a name by its id and CSS classes. */
export function hintOf(element: Element) {
  const parts = [element, ...Element.prototype.querySelectorAll.call(element, "[class]")].slice(0, 3)
  const names = parts.flatMap((part) => [attribute(part, "name"), attribute(part, "id"), attribute(part, "class")])
  return isField(element) ? "" : `（图标 ${shorten(names.filter(Boolean).join(" "), 40)}）`
}

/** Returns the text of a field's labels. */
export const labelsOf = (element: Element) =>
  isField(element) ? shorten([...(element.labels ?? [])].map(shownText).join(" ")) : ""

export function shorten(text: string, length = MAX_VALUE) {
  const short = collapseWhitespace(text)
  return short.length > length ? `${short.slice(0, length)}…` : short
}
