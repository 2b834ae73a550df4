// The agent's actions on an element or a point of the page. Each returns what it has done, or throws if nothing was
// done.

import type { WebContents } from "electron"
import { clickAt, dragPointer, movePointer, waitForTypingPause } from "#desktop/browser/automation/input.ts"
import type { Point } from "#desktop/browser/automation/pointer.ts"
import { STALE_REF } from "#desktop/browser/automation/reading.ts"
import { readVerification } from "#desktop/browser/automation/verification.ts"
import { browserOperation } from "#desktop/browser/automation/wait.ts"
import type { BrowserCommand } from "#desktop/browser/bridge/command.ts"
import type { Fault, Filled } from "#desktop/workbench/injected/research/contract.ts"
import { runInWorld } from "#desktop/workbench/view/inject.ts"

/** Resolves with a sentence for the agent that says what was done. */
export type Act = (page: WebContents, command: BrowserCommand, signal: AbortSignal) => Promise<string>

/**
 * "covered" ends without a full stop because throwIfFault can append "：" and the covering element.
 * The Record type makes a new kind of fault fail to compile until it has a sentence here.
 */
const FAULTS: Record<Fault["fault"], string> = {
  gone: STALE_REF,
  disabled: "这个元素现在不可用，没有执行操作。",
  hidden: "这个元素现在看不见，没有执行操作。请重新 snapshot。",
  covered: "这个元素被其他内容挡住，没有点击。请先关闭或处理挡住它的内容",
  file: "选择要上传的文件由用户完成，没有点击。",
  "no field": "这个元素不能输入文字。请 snapshot 后选择输入框，或用 click。",
  "no select": "这不是原生下拉框。请用 click 打开它，再点击出现的选项。",
  "no option": "没有这个选项，没有更改。"
}

/**
 * The pause comes before the point is measured: waiting can take seconds, in which the layout may
 * shift and an earlier point would miss the element.
 */
export const click: Act = async (page, command, signal) => {
  await waitForTypingPause(page, signal)
  const point = throwIfFault(
    await browserOperation(runInWorld(page, "research", "research-point", refOf(command)), signal)
  )
  // An abort up to here ends the click before any mouse event is sent.
  signal.throwIfAborted()
  await clickAt(page, point, signal)
  return "已点击。"
}

/**
 * Only a missing text is refused, so an empty string reaches the page. The answer quotes the value
 * that the page reports back, not the text of the command, so the agent sees what the field really
 * holds.
 */
export const fill: Act = async (page, command, signal) => {
  const { text } = command
  if (text === undefined) throw new Error("fill 需要 text")
  const filling = runInWorld(page, "research", "research-fill", refOf(command), text)
  const { value, isTaken, isSubmitted } = throwIfFault(await browserOperation(filling, signal))
  if (!isTaken) throw new Error(`网页没有接受这段文字，输入框里现在是：${JSON.stringify(value)}`)
  return isSubmitted
    ? `已填写 ${JSON.stringify(value)} 并按下回车。`
    : `已填写，输入框里现在是 ${JSON.stringify(value)}。`
}

/**
 * Unlike in fill, an empty text is refused too, because it has to name an option.
 */
export const select: Act = async (page, command, signal) => {
  if (!command.text) throw new Error("select 需要 text：选项的文字")
  const choosing = runInWorld(page, "research", "research-select", refOf(command), command.text)
  const { value } = throwIfFault<Filled>(await browserOperation(choosing, signal))
  return `已选择 ${JSON.stringify(value)}。`
}

/**
 * Missing coordinates count as 0. Candidates are read after the typing pause, so that they match
 * the page as it is just before the press.
 */
export const drag: Act = async (page, { fromX = 0, fromY = 0, toX = 0, toY = 0 }, signal) => {
  await waitForTypingPause(page, signal)
  const from = { x: fromX, y: fromY }
  const { candidates } = await readVerification(page, signal)
  // The start point decides. A drag that begins within a candidate's bounds is refused before the
  // mouse button goes down.
  if (candidates.some(({ bounds }) => isWithin(from, bounds)))
    throw new Error("这里看起来是人机验证，只能由用户完成。请告诉用户，再用 wait_verification 等待。")
  await dragPointer(page, from, { x: toX, y: toY }, signal)
  return "已拖动。"
}

/**
 * Without a start, the path begins at the target. The defaults work because toX and toY are
 * destructured before fromX and fromY.
 */
export const move: Act = async (page, { toX = 0, toY = 0, fromX = toX, fromY = toY }, signal) => {
  await movePointer(page, { x: fromX, y: fromY }, { x: toX, y: toY }, signal)
  return "指针已移动。"
}

/**
 * Without a ref, the argument is left out altogether instead of being passed as undefined.
 */
export const scroll: Act = async (page, { text, ref }, signal) => {
  const direction = text as "up" | "down" | "left" | "right"
  const scrolling = runInWorld(page, "research", "research-scroll", direction, ...(ref === undefined ? [] : [ref]))
  const { moved, percent } = throwIfFault(await browserOperation(scrolling, signal))
  return moved ? `已滚动，现在到 ${percent}%。` : "已经到头，没有滚动。"
}

/**
 * Runs while the arguments of runInWorld are evaluated, so a command without ref fails before the
 * page is touched.
 */
function refOf({ action, ref }: BrowserCommand) {
  if (ref === undefined) throw new Error(`${action} 需要 ref：先 snapshot，再使用其中的 ref`)
  return ref
}

/**
 * Tells the two kinds of answer apart by the "fault" key alone, so a successful answer must never
 * have a key of that name.
 */
function throwIfFault<Done extends object>(answer: Done | Fault) {
  if (!("fault" in answer)) return answer
  const { fault, by, options } = answer as Fault
  // Absent details are dropped by the filter. For "no option" with options A and B, the message
  // ends in "可选：A | B".
  const more = [by && `：${by}`, options && `可选：${options.join(" | ")}`]
  throw new Error(FAULTS[fault] + more.filter(Boolean).join(""))
}

/**
 * The edges count as inside: with x 10 and width 20, both 10 and 30 match.
 */
const isWithin = ({ x, y }: Point, bounds: { x: number; y: number; width: number; height: number }) =>
  x >= bounds.x && x <= bounds.x + bounds.width && y >= bounds.y && y <= bounds.y + bounds.height
