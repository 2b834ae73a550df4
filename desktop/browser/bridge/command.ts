// The commands of the agent's browser tool. They come from another process, so all values are validated.

import { isRecord } from "#common/json.ts"
import { webAddress } from "#desktop/browser/address.ts"
import { BROWSER_ACTIONS, type BrowserAction } from "#desktop/plugin/tool/browser-actions.ts"

const DIRECTIONS = ["up", "down", "left", "right"]
const COORDINATES = ["fromX", "fromY", "toX", "toY"] as const
/** The required coordinates of each action. */
const NEEDED: { [Action in BrowserAction]?: readonly (typeof COORDINATES)[number][] } = {
  drag: COORDINATES,
  move: ["toX", "toY"]
}

export interface BrowserCommand {
  id: string
  action: BrowserAction
  /** The address to open or download. For other actions, the page that the agent expects to be visible. */
  url: string
  /** The ref of an element, from the last reading of the page. */
  ref?: string
  text?: string
  /** CSS pixels in the page's viewport, like the following ones. */
  fromX?: number
  fromY?: number
  toX?: number
  toY?: number
}

export function browserCommand(value: unknown): BrowserCommand {
  if (!isRecord(value)) throw new Error("Invalid browser command")
  const { id, ref, text } = value
  if (typeof id !== "string" || !/^[\da-f-]{36}$/.test(id)) throw new Error("Invalid request ID")
  const action = BROWSER_ACTIONS.find((known) => known === value["action"])
  if (!action) throw new Error("Unsupported browser action")
  const url = String(value["url"]).length <= 8192 ? webAddress(value["url"]) : undefined
  if (!url) throw new Error("Invalid URL")
  if (!isTextOrAbsent(ref, 100)) throw new Error("Invalid ref")
  if (!isTextOrAbsent(text, 10_000)) throw new Error("Invalid text")
  if (action === "scroll" && !DIRECTIONS.includes(text ?? "")) throw new Error("Unsupported scroll direction")

  const needed = NEEDED[action] ?? []
  if (!needed.every((name) => isOnScreen(value[name])))
    throw new Error(`${action} 需要有效的 ${needed.join("/")} 坐标（CSS 视口像素，-100 ~ 10000）`)
  const coordinates = COORDINATES.filter((name) => typeof value[name] === "number")
  return {
    id,
    action,
    url,
    ...(ref !== undefined && { ref }),
    ...(text !== undefined && { text }),
    ...Object.fromEntries(coordinates.map((name) => [name, value[name]]))
  }
}

const isTextOrAbsent = (value: unknown, maxLength: number): value is string | undefined =>
  value === undefined || (typeof value === "string" && value.length <= maxLength)

const isOnScreen = (value: unknown) => typeof value === "number" && value >= -100 && value <= 10_000
