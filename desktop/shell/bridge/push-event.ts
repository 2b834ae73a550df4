import type { BrowserWindow } from "electron"
import { type EventName, EVENTS, type EventValue } from "#common/bridge/bridge.ts"

export function pushEvent<Name extends EventName>(window: BrowserWindow, name: Name, value: EventValue<Name>) {
  if (!window.isDestroyed() && !window.webContents.isDestroyed()) window.webContents.send(EVENTS[name].channel, value)
}
