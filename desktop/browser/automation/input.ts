// Sends mouse events for the agent, through the DevTools protocol. Pages can't distinguish them from those of the user.
// Key events are not sent, because they would go to the page in which the user is typing.

import { BrowserWindow, type WebContents } from "electron"
import { type Point, pointerPath } from "#desktop/browser/automation/pointer.ts"
import { browserOperation, sleep } from "#desktop/browser/automation/wait.ts"
import { withAgentInput } from "#desktop/browser/partition/permission.ts"
import { isTyping } from "#desktop/shell/window/typing.ts"
import { protocolOf } from "#desktop/workbench/view/protocol.ts"
import { stageOf } from "#desktop/workbench/view/stage.ts"

type Send = WebContents["debugger"]["sendCommand"]

const STEP_MS = 8
const POLL_MS = 50
/** A word of an input method can stay unfinished for minutes. */
const MAX_TYPING_MS = 20_000

/** Waits until the user pauses. Call this before a press, which takes the keyboard away for a moment. */
export async function waitForTypingPause(page: WebContents, signal: AbortSignal) {
  const window = BrowserWindow.fromWebContents(page)!
  for (const end = Date.now() + MAX_TYPING_MS; isTyping(window) && Date.now() < end;) await sleep(POLL_MS, signal)
}

export const clickAt = (page: WebContents, point: Point, signal: AbortSignal) =>
  withInput(page, signal, async (send) => {
    await sendMouse(send, "mouseMoved", point)
    await press(page, send, point, point)
  })

export const movePointer = (page: WebContents, from: Point, to: Point, signal: AbortSignal) =>
  withInput(page, signal, (send) => moveAlong(send, pointerPath(from, to), signal))

/**
 * Drags with pressed mouse button. A native drag of a `draggable` element would follow the user's mouse, so it is
 * intercepted, and its data dropped at the target.
 */
export const dragPointer = (page: WebContents, from: Point, to: Point, signal: AbortSignal) =>
  withInput(page, signal, async (send) => {
    let dragData: unknown
    const onMessage = (_event: unknown, method: string, params: { data?: unknown }) => {
      if (method === "Input.dragIntercepted") dragData = params.data
    }
    const sendDrag = (type: string) => send("Input.dispatchDragEvent", { type, ...to, data: dragData })
    const protocol = protocolOf(page)
    protocol.on("message", onMessage)
    const intercept = (enabled: boolean) => send("Input.setInterceptDrags", { enabled })
    try {
      await intercept(true)
      await sendMouse(send, "mouseMoved", from)
      await press(page, send, from, to, async () => {
        await moveAlong(send, pointerPath(from, to), signal, 1)
        if (dragData) for (const type of ["dragEnter", "dragOver", "drop"]) await sendDrag(type)
      })
    } finally {
      protocol.off("message", onMessage)
      // The user can drag again. Fails if the drop has closed the page.
      await intercept(false).catch(() => {})
    }
  })

/** A mouse press also moves the keyboard focus to the page, and so can what the page does at the release. */
async function press(page: WebContents, send: Send, from: Point, to: Point, whilePressed?: () => Promise<unknown>) {
  const stage = stageOf(BrowserWindow.fromWebContents(page)!)
  try {
    await stage.pressForAgent(() => sendMouse(send, "mousePressed", from))
    await whilePressed?.()
  } finally {
    await sendMouse(send, "mouseReleased", to)
  }
  stage.returnFocus()
}

async function moveAlong(send: Send, path: Point[], signal: AbortSignal, buttons = 0) {
  for (const point of path) {
    await sendMouse(send, "mouseMoved", point, buttons)
    await sleep(STEP_MS, signal)
  }
}

function sendMouse(send: Send, type: "mouseMoved" | "mousePressed" | "mouseReleased", { x, y }: Point, buttons = 0) {
  const isButton = type !== "mouseMoved"
  const button = isButton || buttons ? "left" : "none"
  return send("Input.dispatchMouseEvent", {
    type,
    x,
    y,
    button,
    buttons: type === "mousePressed" ? 1 : buttons,
    clickCount: isButton ? 1 : 0
  })
}

/**
 * Each event has a time limit, so that a slow page gets the whole input. If the page doesn't answer, the rest (such as
 * the release of the mouse button) is sent without waiting.
 */
const withInput = <Value>(page: WebContents, signal: AbortSignal, work: (send: Send) => Promise<Value>) =>
  withAgentInput(page, () => {
    let isWaiting = true
    return work(async (...command) => {
      const answer = protocolOf(page).sendCommand(...command)
      if (!isWaiting) return void answer.catch(() => {})
      return browserOperation(answer, signal).catch((error: unknown) => {
        isWaiting = false
        throw error
      })
    })
  })
